// The page's one way to the main process: a method for every operation, a subscription for every notice. It is made
// from the tables of the contract, over the object that the desktop layer gives each page before any script runs, so
// this module is the first that a page loads.

import {
  NOTICES,
  OPERATIONS,
  type NoticeName,
  type Notices,
  type OperationName,
  type Operations,
  type PublicationList,
  type PublicationQuery,
  type RowDelivery,
} from '#core/shared/contract.ts'
import { KnownRows } from '#core/shared/rows.ts'

/** What the desktop layer gives a page. */
export interface DesktopBridge {
  call(operation: string, request: unknown): Promise<unknown>
  onNotice(name: string, listener: (payload: unknown) => void): () => void
  pathForFile(file: File): Promise<string>
}

type WithoutRequest = 'listEntryTypes' | 'openDialog' | 'newDocument' | 'chooseFolder' | 'agentKeyStatus'

type Arguments<Name extends OperationName> = Name extends 'openDocument'
  ? [path: string]
  : Name extends WithoutRequest
    ? []
    : [request: Operations[Name]['request']]

type Requests = {
  [Name in Exclude<OperationName, 'listPublications'>]: (
    ...given: Arguments<Name>
  ) => Promise<Operations[Name]['answer']>
}

/** Each returns the function that ends the subscription. */
type Subscriptions = {
  [Name in NoticeName as `on${Capitalize<Name>}`]: (listener: (payload: Notices[Name]) => void) => () => void
}

export interface Tomarel extends Requests, Subscriptions {
  listPublications(query: PublicationQuery): Promise<PublicationList>
  /** Path of a dropped file; read the drop's list of files before awaiting it. Empty for what is no file on disk. */
  pathForFile(file: File): Promise<string>
}

export function createBridge(desktop: DesktopBridge): Tomarel {
  const ask = (operation: OperationName, request: unknown) => desktop.call(operation, request)
  const rows = new KnownRows()
  let earlier: Promise<unknown> = Promise.resolve()
  async function listPublications(query: PublicationQuery): Promise<PublicationList> {
    const answer = ask('listPublications', { ...query, known: rows.count }) as Promise<RowDelivery>
    // A large answer may come after the small one to a later question, which builds on it.
    const turn = Promise.allSettled([earlier, answer])
    earlier = turn
    await turn
    return rows.unpack(await answer)
  }
  const requests = Object.keys(OPERATIONS).map(name => [
    name,
    (request: unknown) => ask(name as OperationName, request),
  ])
  const subscriptions = Object.keys(NOTICES).map(name => [
    `on${name.charAt(0).toUpperCase()}${name.slice(1)}`,
    (listener: (payload: unknown) => void) => desktop.onNotice(name, payload => listener(payload)),
  ])
  return Object.freeze({
    ...Object.fromEntries([...requests, ...subscriptions]),
    listPublications,
    openDocument: (path: string) => ask('openDocument', { path }),
    listEntryTypes: () => ask('listEntryTypes', {}),
    openDialog: () => ask('openDialog', {}),
    newDocument: () => ask('newDocument', {}),
    chooseFolder: () => ask('chooseFolder', {}),
    agentKeyStatus: () => ask('agentKeyStatus', {}),
    onShowPreferences: (listener: () => void) => desktop.onNotice('showPreferences', () => listener()),
    pathForFile: (file: File) => desktop.pathForFile(file),
  }) as Tomarel
}

declare global {
  var tomarel: Tomarel
}

interface PageDesktop extends DesktopBridge {
  /** Runs something as if the window had the focus. */
  withFocus<T>(run: () => Promise<T>): Promise<T>
}

const { desktop } = globalThis as { desktop?: PageDesktop }
if (desktop) globalThis.tomarel = createBridge(desktop)

/** The clipboard, also while another window has the focus: a command may come from the menu of an editor window. */
export const withClipboard = <T>(use: (clipboard: Clipboard) => Promise<T>): Promise<T> => {
  const run = () => use(navigator.clipboard)
  return desktop && !document.hasFocus() ? desktop.withFocus(run) : run()
}
