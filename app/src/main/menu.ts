// The application menu. It is built whole from the state as it is; a click looks up anew which library it acts on.

import { LABEL_COLORS } from '#core/model/colors.ts'
import type { MenuCommand, MenuExportTemplate, NoticeName, Notices } from '#core/shared/contract.ts'
import { isTextKey, type TextKey } from '#core/shared/i18n.ts'
import type { MenuItem, Role } from '../desktop/desktop.ts'
import { cloneBibliography, exportDocumentAs } from './exportCommands.ts'
import {
  convertEncodingToUtf8,
  reinterpretEncoding,
  revertToSaved,
  saveDocumentAs,
  saveFocused,
  showOpenDialog,
} from './libraryCommands.ts'
import { openHelp } from './help.ts'
import { getSettings, t } from './settings.ts'
import { reportFailure, type Shell } from './shell.ts'
import { SUPPORTED_ENCODINGS } from './store/encodings.ts'

/** Commands whose dialog or service the program doesn't have. */
const MISSING: ReadonlySet<MenuCommand> = new Set<MenuCommand>([
  'online',
  'findReplace',
  'findDuplicates',
  'findBrokenLinks',
  'findOpenAccessPdf',
  'ocrScannedPdfs',
  'editMacros',
  'assistant',
  'scriptConsole',
  'scanJournalCovers',
  'texPreview',
  'sidePaneAssistant',
  'bottomPaneTexPreview',
])

export const COLUMN_MENU: readonly [key: string, label: string][] = [
  ['citeKey', 'Cite Key'],
  ['type', 'Type'],
  ['authors', 'Authors'],
  ['title', 'Title'],
  ['year', 'Year'],
  ['keywords', 'Keywords'],
  ['attachments', 'Attachments'],
  ['read', 'Read'],
  ['rating', 'Rating'],
  ['Journal', 'Journal'],
  ['Booktitle', 'Booktitle'],
  ['Publisher', 'Publisher'],
  ['Doi', 'DOI'],
  ['Url', 'URL'],
  ['Month', 'Month'],
]
const COLOR_MENU_DOTS = ['🔴', '🟠', '🟡', '🟢', '🔵', '🟣', '⚪']

const SEPARATOR: MenuItem = { separator: true }
const roles = (...names: Role[]): MenuItem[] => names.map(role => ({ role }))

export function menuBar(shell: Shell): MenuItem[] {
  const { desktop, store, windows } = shell
  const mac = desktop.platform === 'darwin'
  const focused = windows.focusedDocId()
  const open = focused !== undefined
  const undo = focused === undefined ? { canUndo: false, canRedo: false } : store.undoState(focused)

  const send = <Name extends NoticeName>(name: Name, payload: Notices[Name]) =>
    windows.notify(windows.focusedWindow(), name, payload)
  /** An item that a library window carries out on its own state. */
  const command = (label: TextKey, name: MenuCommand, shortcut?: string, enabled = open): MenuItem => ({
    label: t(label),
    ...(shortcut && { shortcut }),
    enabled: enabled && !MISSING.has(name),
    click: () => send('menuCommand', name),
  })
  /** An item that the main process carries out. */
  const action = (label: string, run: () => unknown, shortcut?: string, enabled = open): MenuItem => ({
    label,
    ...(shortcut && { shortcut }),
    enabled,
    click: () => {
      void (async () => run())().catch((failure: unknown) => reportFailure(shell, label, failure))
    },
  })
  const missing = (label: TextKey, shortcut?: string) => action(t(label), () => {}, shortcut, false)

  const preferences = missing('menu.preferences', 'Mod+,')

  const file: MenuItem[] = [
    command('menu.file.newPublication', 'newPublication', 'Mod+N'),
    SEPARATOR,
    action(t('menu.file.open'), () => showOpenDialog(shell), 'Mod+O', true),
    ...roles('recent'),
    SEPARATOR,
    action(t('menu.file.save'), () => saveFocused(shell), 'Mod+S'),
    action(t('menu.file.saveAs'), () => saveDocumentAs(shell), 'Mod+Shift+S'),
    action(t('menu.file.clone'), () => cloneBibliography(shell)),
    action(t('menu.file.revert'), () => revertToSaved(shell)),
    { label: t('menu.file.textEncoding'), enabled: open, items: textEncodingMenuItems(shell) },
    action(t(mac ? 'menu.file.showInFinder' : 'menu.file.showInFileManager'), () => {
      const documentId = windows.focusedDocId()
      if (documentId) desktop.reveal(store.documentPath(documentId))
    }),
    SEPARATOR,
    {
      label: t('menu.file.import'),
      items: [
        command('menu.file.importFile', 'importFile', 'Mod+Shift+I'),
        command('menu.file.searchOnline', 'online', 'Mod+Shift+O'),
      ],
    },
    {
      label: t('menu.file.export'),
      items: [
        action(t('menu.file.exportBibtex'), () => exportDocumentAs(shell, 'bibtex')),
        action(t('menu.file.exportRis'), () => exportDocumentAs(shell, 'ris')),
        action(t('menu.file.exportCsv'), () => exportDocumentAs(shell, 'csv')),
        action(t('menu.file.exportHtml'), () => exportDocumentAs(shell, 'html')),
        action(t('menu.file.exportRtf'), () => exportDocumentAs(shell, 'rtf')),
        SEPARATOR,
        command('menu.file.exportSelected', 'exportSelected'),
        ...templateMenuItems(open, template => send('menuExportTemplate', template)),
      ],
    },
    command('menu.file.selectFromAux', 'selectFromAux'),
    SEPARATOR,
    command('menu.file.print', 'print', 'Mod+P'),
    SEPARATOR,
    ...(mac ? roles('close') : [preferences, SEPARATOR, ...roles('quit')]),
  ]

  const stepLabel = (name: string, label = '') => (label ? `${name} ${label}` : name)
  const edit: MenuItem[] = [
    action(stepLabel('Undo', undo.undoLabel), () => windows.step('undo'), 'Mod+Z', undo.canUndo),
    action(stepLabel('Redo', undo.redoLabel), () => windows.step('redo'), 'Mod+Shift+Z', undo.canRedo),
    SEPARATOR,
    ...roles('cut', 'copy', 'paste', 'pastePlain', 'delete', 'selectAll'),
    command('menu.edit.selectIncomplete', 'selectIncomplete'),
    SEPARATOR,
    command('menu.edit.pastePublication', 'pastePublication', 'Mod+Shift+V'),
    SEPARATOR,
    command('menu.edit.find', 'find', 'Mod+F'),
    command('menu.edit.findReplace', 'findReplace', 'Mod+Alt+F'),
    SEPARATOR,
    command('menu.edit.copyCiteKey', 'copyCiteKey', 'Mod+Alt+K'),
    command('menu.edit.copyCitation', 'copyCitation'),
    command('menu.edit.copyRtf', 'copyRtf', 'Mod+Alt+R'),
    command('menu.edit.copyBibtex', 'copyBibtex', 'Mod+Alt+B'),
    command('menu.edit.copyCite', 'copyCite', 'Mod+Alt+C'),
    {
      label: t('menu.edit.copyAs'),
      items: [
        command('menu.edit.copyAs.ris', 'copyRis'),
        command('menu.edit.copyAs.minimalBibtex', 'copyMinimalBibtex'),
        command('menu.edit.copyAs.bibitem', 'copyBibitem'),
      ],
    },
  ]

  const publication: MenuItem[] = [
    command('menu.publication.new', 'newPublication', 'Mod+N'),
    command('menu.publication.newCrossref', 'newWithCrossref'),
    command('menu.publication.fromClipboard', 'pastePublication', 'Mod+Alt+L'),
    command('menu.publication.edit', 'editEntry', 'Mod+E'),
    command('menu.publication.duplicate', 'duplicate', 'Mod+Shift+D'),
    command('menu.publication.delete', 'delete'),
    SEPARATOR,
    command('menu.publication.generateCiteKey', 'generateCiteKey', 'Mod+K'),
    command('menu.publication.selectParent', 'selectParent'),
    {
      label: t('menu.publication.colorLabel'),
      enabled: open,
      items: [
        ...LABEL_COLORS.map(({ name }, index) =>
          action(`${COLOR_MENU_DOTS[index]}  ${name}`, () => send('menuSetColor', index + 1)),
        ),
        SEPARATOR,
        action(t('menu.publication.colorNone'), () => send('menuSetColor', 0)),
      ],
    },
    command('menu.publication.findDuplicates', 'findDuplicates'),
    SEPARATOR,
    command('menu.publication.addAttachment', 'addAttachment'),
    command('menu.publication.autoFile', 'autoFile'),
    command('menu.publication.consolidate', 'consolidate'),
    command('menu.publication.findBrokenLinks', 'findBrokenLinks'),
    command('menu.publication.findOpenAccessPdf', 'findOpenAccessPdf'),
    command('menu.publication.ocrScannedPdfs', 'ocrScannedPdfs'),
    SEPARATOR,
    command('menu.publication.macros', 'editMacros'),
  ]

  const tools: MenuItem[] = [
    command('menu.tools.assistant', 'assistant', 'Mod+J'),
    command('menu.tools.scriptConsole', 'scriptConsole', 'Mod+Alt+J'),
    { label: t('menu.tools.scripts'), enabled: false, items: [missing('scripts.none')] },
    SEPARATOR,
    command('menu.tools.journalCovers', 'scanJournalCovers'),
    SEPARATOR,
    command('menu.tools.texPreview', 'texPreview'),
  ]

  const view: MenuItem[] = [
    command('menu.view.toggleSide', 'toggleSidePanel', 'Mod+Alt+S', true),
    command('menu.view.toggleBottom', 'toggleBottomPanel', 'Mod+Shift+B', true),
    {
      label: t('menu.view.sidePanel'),
      items: [
        command('panel.details', 'sidePaneDetails', 'Mod+Alt+1', true),
        command('panel.claude', 'sidePaneAssistant', 'Mod+Alt+2', true),
      ],
    },
    {
      label: t('menu.view.bottomPanel'),
      items: [
        command('panel.annotation', 'bottomPaneAnnotation', 'Mod+Alt+3', true),
        command('panel.tabbed', 'bottomPaneTabbed', 'Mod+Alt+4', true),
        command('panel.texPreview', 'bottomPaneTexPreview', 'Mod+Alt+5', true),
      ],
    },
    SEPARATOR,
    { label: t('menu.view.columns'), items: columnMenuItems(open, key => send('menuToggleColumn', key)) },
    SEPARATOR,
    command('menu.view.toggleTheme', 'toggleTheme', 'Mod+Shift+L', true),
    SEPARATOR,
    ...roles('zoomReset', 'zoomIn', 'zoomOut'),
    SEPARATOR,
    ...roles('fullScreen', 'reload', 'inspector'),
  ]

  const libraries = windows
    .documents()
    .map(documentId => ({ documentId, name: store.summarize(documentId).displayName }))
    .sort((a, b) => a.name.localeCompare(b.name))
  const window: MenuItem[] = [
    ...roles('minimize', 'zoom'),
    ...(mac ? [SEPARATOR, ...roles('front')] : roles('close')),
    ...(libraries.length ? [SEPARATOR] : []),
    ...libraries.map(({ documentId, name }): MenuItem => ({
      label: name,
      mark: 'check',
      on: documentId === focused,
      click: () => windows.windowForDoc(documentId)?.bringForward(),
    })),
  ]

  return [
    ...(mac
      ? [
          {
            label: desktop.name,
            items: [
              { role: 'about' as const, label: t('menu.about') },
              SEPARATOR,
              preferences,
              SEPARATOR,
              ...roles('services'),
              SEPARATOR,
              ...roles('hide', 'hideOthers', 'showAll'),
              SEPARATOR,
              ...roles('quit'),
            ],
          },
        ]
      : []),
    { label: t('menu.file'), items: file },
    { label: t('menu.edit'), items: edit },
    { label: t('menu.publication'), items: publication },
    { label: t('menu.tools'), items: tools },
    { label: t('menu.view'), items: view },
    { label: t('menu.window'), role: 'window', items: window },
    {
      label: 'Help',
      role: 'help',
      items: [action(t('menu.help.tomarel'), () => openHelp(shell), mac ? undefined : 'F1', true)],
    },
  ]
}

function textEncodingMenuItems(shell: Shell): MenuItem[] {
  const { store, windows } = shell
  const documentId = windows.focusedDocId()
  const current = documentId === undefined ? undefined : store.documentEncoding(documentId)
  return [
    ...SUPPORTED_ENCODINGS.map(({ id, label }): MenuItem => ({
      label,
      mark: 'radio',
      on: id === current,
      enabled: current !== undefined,
      click: () => void reinterpretEncoding(shell, id),
    })),
    SEPARATOR,
    {
      label: t('menu.file.convertUtf8'),
      enabled: current !== undefined && current !== 'utf8',
      click: () => convertEncodingToUtf8(shell),
    },
  ]
}

const SCOPES = ['library', 'shown', 'selected'] as const

function templateMenuItems(enabled: boolean, choose: (template: MenuExportTemplate) => void): MenuItem[] {
  const { exportTemplates } = getSettings()
  if (!exportTemplates.length) return []
  return [
    SEPARATOR,
    ...exportTemplates.map(({ name: templateName }) => ({
      label: templateName,
      items: SCOPES.map(scope => ({
        label: t(`menu.export.scope.${scope}`),
        enabled,
        click: () => choose({ templateName, scope }),
      })),
    })),
  ]
}

/** The catalog's name of a column, else the one given. */
export function columnLabel(key: string, fallback: string): string {
  const text = `column.${key}`
  return isTextKey(text) ? t(text) : fallback
}

function columnMenuItems(enabled: boolean, toggle: (key: string) => void): MenuItem[] {
  const { columns } = getSettings()
  const listed = new Set(COLUMN_MENU.map(([key]) => key))
  const others = columns.filter(key => !listed.has(key)).map(key => [key, key] as const)
  return [...COLUMN_MENU, ...others].map(([key, fallback]) => ({
    label: columnLabel(key, fallback),
    mark: 'check',
    on: columns.includes(key),
    enabled,
    click: () => toggle(key),
  }))
}
