// What the parts of the main process share, and the boxes they all show.

import { messageOf } from '#core/shared/messageOf.ts'
import type { Desktop, DesktopWindow, MessageBox } from '../desktop/desktop.ts'
import type { ScriptRuns } from './automation/scriptRuns.ts'
import { t } from './texts.ts'
import type { PdfIndexing } from './services/pdf/indexing.ts'
import type { DocumentStore } from './store/documentStore.ts'
import type { Windows } from './windows.ts'

export interface Shell {
  readonly desktop: Desktop
  readonly store: DocumentStore
  readonly windows: Windows
  readonly indexing: PdfIndexing
  readonly scripts: ScriptRuns
  /** Builds the application menu anew from the state as it is now. */
  readonly buildMenu: () => void
}

type Box = Pick<MessageBox, 'message' | 'detail' | 'parent' | 'unasked'>

/** Tells something with one button; nothing waits for it. */
export function report({ desktop }: Shell, kind: 'info' | 'warning' | 'error', box: Box): void {
  void desktop.message({ kind, ...box, buttons: [t('dialog.ok')], default: 0, cancel: 0 })
}

export const reportFailure = (shell: Shell, message: string, failure: unknown, parent?: DesktopWindow): void =>
  report(shell, 'error', { message, detail: messageOf(failure), parent: parent ?? shell.windows.dialogParent() })

/** Asks a question; answers the index of the chosen button. */
export const ask = (
  { desktop }: Shell,
  box: Box & Pick<MessageBox, 'buttons' | 'default' | 'cancel'>,
): Promise<number> => desktop.message({ kind: 'warning', ...box })

/** Signs that nobody sees, but that break lines or turn the direction of writing: one would read another text. */
const UNSEEN = /(?![\u200c\u200d])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu
const escaped = (sign: string): string =>
  sign.replace(/[^]/g, unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)

/** What somebody else has written, such as the name of a file, as it can stand in a question to the user: in one line. */
export const legible = (text: string): string => text.replace(UNSEEN, escaped)

const PROBLEMS_SHOWN = 12

/** The first problems, one a line. */
export const firstProblems = (problems: string[]): string =>
  [...problems.slice(0, PROBLEMS_SHOWN), ...(problems.length > PROBLEMS_SHOWN ? ['…'] : [])].join('\n')

/** The count of the problems and the first of them; nothing when there are none. */
export function problemList(problems: string[]): string | undefined {
  const { length: count } = problems
  if (!count) return undefined
  return t(count === 1 ? 'dialog.problems' : 'dialog.problemsPlural', { count, list: firstProblems(problems) })
}
