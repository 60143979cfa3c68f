// The application menu. It is built whole from the state as it is; a click looks up anew which library it acts on.

import { LABEL_COLORS } from '#core/model/colors.ts'
import { COLUMNS, FIELD_COLUMNS, isBuiltinColumn } from '#core/shared/columns.ts'
import { COMMANDS, type MenuCommand } from '#core/shared/commands.ts'
import type { MenuExportTemplate, NoticeName, Notices } from '#core/shared/contract.ts'
import type { TextKey } from '#core/shared/i18n.ts'
import type { MenuItem, Role } from '../desktop/desktop.ts'
import { listScriptFiles, openNewScript, openScriptsFolder, runSavedScript } from './automation/savedScripts.ts'
import { step } from './changes.ts'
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
import { getSettings } from './settings.ts'
import { t } from './texts.ts'
import { reportFailure, type Shell } from './shell.ts'
import { SUPPORTED_ENCODINGS } from './store/encodings.ts'

/**
 * One object stands at many places in the menus, so it must not be changed after this.
 */
const SEPARATOR: MenuItem = { separator: true }
/**
 * These items carry nothing but their role. What they are called and what they do is left to the
 * desktop layer.
 */
const roles = (...names: Role[]): MenuItem[] => names.map(role => ({ role }))

/**
 * Focus, undo state, settings, saved scripts and the open libraries are read during the build. A
 * change to one of them shows in the menu after the next build, not by itself.
 */
export function menuBar(shell: Shell): MenuItem[] {
  const { desktop, store, windows } = shell
  const mac = desktop.platform === 'darwin'
  const focused = windows.focusedDocId()
  const open = focused !== undefined
  // Without a focused library there is no history to ask the store for, so both directions are off
  // and have no label.
  const undo = focused === undefined ? { canUndo: false, canRedo: false } : store.undoState(focused)

  /**
   * The page that carries out a command, once it has been sent what is being typed in front of the user. That is the
   * library's, which comes forward to show what it does; `here` the window of an entry does it itself.
   */
  const pageFor = async (here = false) => {
    // The windows are looked up before the wait below, since the focus may move while the edits
    // are being sent. The command still goes to where the user was when clicking.
    const front = desktop.focused()
    // If no library window belongs to the focus, the window in front takes its place. Both may be
    // undefined, and the calls below allow for that.
    const library = windows.focusedWindow() ?? front
    const isEntrys = here && windows.itemIdForWindow(front) !== undefined // it may close meanwhile
    // Has to finish before the page is returned: `send` gives its notice after this, so the
    // command works on the text as typed.
    await front?.commitEdits()
    if (isEntrys) return front
    // The library is raised when the click came from another window, such as that of an entry. If
    // it is in front already, nothing moves.
    if (library !== front) library?.bringForward()
    return library
  }
  // The type parameter ties the payload to the name of the notice, so a wrong pairing doesn't
  // compile. `here` is passed on to pageFor.
  const send = async <Name extends NoticeName>(name: Name, payload: Notices[Name], here?: boolean) =>
    windows.notify(await pageFor(here), name, payload)
  /** An item that a page carries out on its own state. */
  const command = (name: MenuCommand, other: { label?: TextKey; shortcut?: string } = {}): MenuItem => {
    // What the caller passes wins over the table. "newPublication" in the File menu gets another
    // label and keeps the shortcut from COMMANDS, while "pastePublication" in the Publication menu
    // replaces both.
    const { label, shortcut, always, forEntry, leads, dialog } = { ...COMMANDS[name], ...other }
    // Optional properties are added only where they apply. A command marked `always` works without
    // a library and isn't turned off in dialogs. One with `dialog` but no `leads` of its own gets
    // `leads: true`.
    return {
      label: t(label),
      ...(shortcut && { shortcut }),
      enabled: open || always === true,
      ...(!always && { offInDialogs: true }),
      ...((leads || dialog) && { leads: leads ?? true }),
      click: () => {
        // Asked at the click, because an entry's window may have come to the front since the menu
        // was built.
        const itemId = windows.itemIdForWindow(desktop.focused())
        // From an entry's window, a command marked 'selected' goes to the library together with
        // the entry's id, so that it acts on that entry and not on the selection in the table. One
        // marked 'here' is carried out by the entry's own window.
        return itemId !== undefined && forEntry === 'selected'
          ? send('menuCommand', { command: name, itemId })
          : send('menuCommand', name, forEntry === 'here')
      },
    }
  }
  /** An item that the main process carries out. */
  const action = (label: string, run: () => unknown, shortcut?: string, enabled = open): MenuItem => ({
    label,
    ...(shortcut && { shortcut }),
    enabled,
    offInDialogs: true,
    // The click returns nothing to wait for, unlike an item of the history.
    click: () => {
      // The async wrapper turns an exception thrown at once into a rejection, so that it and a
      // later failure both end in the same box, titled with the item's label.
      void (async () => run())().catch((failure: unknown) => reportFailure(shell, label, failure))
    },
  })
  /** An item that ends in a file dialog. */
  const dialog = (...item: Parameters<typeof action>): MenuItem => ({ ...action(...item), leads: 'fileDialog' })
  /** An item of the history: the keys that follow wait for its step. */
  const history = (
    name: string,
    direction: 'undo' | 'redo',
    shortcut: string,
    enabled: boolean,
    label = '',
  ): MenuItem => {
    // Returns the promise of the step, which is what the keys that follow wait for. The failure is
    // caught here, so that promise doesn't reject.
    const click = () => step(shell, direction).catch((failure: unknown) => reportFailure(shell, name, failure))
    // An undo label of "Delete" gives "Undo Delete". Without a label the name stands alone, with
    // no blank after it.
    return { label: label ? `${name} ${label}` : name, shortcut, enabled, offInDialogs: true, click }
  }

  // Made once and placed by platform: in the application's own menu on macOS, above Quit in the
  // File menu elsewhere.
  const preferences: MenuItem = {
    label: t('menu.preferences'),
    shortcut: 'Mod+,',
    enabled: open,
    offInDialogs: true,
    leads: true,
    click: () => send('showPreferences', undefined),
  }

  // The items made with `dialog` end in a file dialog and those made with `action` don't. Open
  // passes true for `enabled` because it must work with no library, while the others fall back to
  // `open`.
  const file: MenuItem[] = [
    command('newPublication', { label: 'menu.file.newPublication' }),
    SEPARATOR,
    dialog(t('menu.file.open'), () => showOpenDialog(shell), 'Mod+O', true),
    ...roles('recent'),
    SEPARATOR,
    action(t('menu.file.save'), () => saveFocused(shell), 'Mod+S'),
    dialog(t('menu.file.saveAs'), () => saveDocumentAs(shell), 'Mod+Shift+S'),
    dialog(t('menu.file.clone'), () => cloneBibliography(shell)),
    action(t('menu.file.revert'), () => revertToSaved(shell)),
    { label: t('menu.file.textEncoding'), enabled: open, items: textEncodingMenuItems(shell) },
    action(t(mac ? 'menu.file.showInFinder' : 'menu.file.showInFileManager'), () => {
      // The library is looked up at the click, and there may be none by then.
      const documentId = windows.focusedDocId()
      if (documentId) desktop.reveal(store.documentPath(documentId))
    }),
    SEPARATOR,
    {
      label: t('menu.file.import'),
      items: [command('importFile'), command('online')],
    },
    {
      label: t('menu.file.export'),
      items: [
        dialog(t('menu.file.exportBibtex'), () => exportDocumentAs(shell, 'bibtex')),
        dialog(t('menu.file.exportRis'), () => exportDocumentAs(shell, 'ris')),
        dialog(t('menu.file.exportCsv'), () => exportDocumentAs(shell, 'csv')),
        dialog(t('menu.file.exportHtml'), () => exportDocumentAs(shell, 'html')),
        dialog(t('menu.file.exportRtf'), () => exportDocumentAs(shell, 'rtf')),
        SEPARATOR,
        command('exportSelected'),
        ...templateMenuItems(open, template => send('menuExportTemplate', template, template.scope === 'selected')),
      ],
    },
    command('selectFromAux'),
    SEPARATOR,
    command('print'),
    SEPARATOR,
    ...(mac ? roles('close') : [preferences, SEPARATOR, ...roles('quit')]),
  ]

  // The history items take their enabled state and label from the undo state read above, so the
  // menu has to be rebuilt after a step to name the next one.
  const edit: MenuItem[] = [
    history('Undo', 'undo', 'Mod+Z', undo.canUndo, undo.undoLabel),
    history('Redo', 'redo', 'Mod+Shift+Z', undo.canRedo, undo.redoLabel),
    SEPARATOR,
    ...roles('cut', 'copy', 'paste', 'pastePlain', 'delete', 'selectAll'),
    command('selectIncomplete'),
    SEPARATOR,
    command('pastePublication'),
    SEPARATOR,
    command('find'),
    command('findReplace'),
    SEPARATOR,
    command('copyCiteKey'),
    command('copyCitation'),
    command('copyRtf'),
    command('copyBibtex'),
    command('copyCite'),
    {
      label: t('menu.edit.copyAs'),
      items: [command('copyRis'), command('copyMinimalBibtex'), command('copyBibitem')],
    },
  ]

  // A colour is sent as its place in LABEL_COLORS counted from 1: the first sends 1, the second 2,
  // and 0 stands for no colour. Reordering that list would change which number each colour sends.
  // The colour items pass `here`, so an entry's window handles them itself.
  const publication: MenuItem[] = [
    command('newPublication'),
    command('newWithCrossref'),
    command('pastePublication', { label: 'menu.publication.fromClipboard', shortcut: 'Mod+Alt+L' }),
    command('editEntry'),
    command('duplicate'),
    command('delete'),
    SEPARATOR,
    command('generateCiteKey'),
    command('selectParent'),
    {
      label: t('menu.publication.colorLabel'),
      enabled: open,
      items: [
        ...LABEL_COLORS.map(({ name, hex }, index) => ({
          ...action(name, () => send('menuSetColor', index + 1, true)),
          color: hex,
        })),
        SEPARATOR,
        action(t('menu.publication.colorNone'), () => send('menuSetColor', 0, true)),
      ],
    },
    command('findDuplicates'),
    SEPARATOR,
    command('addAttachment'),
    command('autoFile'),
    command('consolidate'),
    command('findBrokenLinks'),
    command('findOpenAccessPdf'),
    command('ocrScannedPdfs'),
    SEPARATOR,
    command('editMacros'),
  ]

  // The folder is read at every build, so a script added or removed outside the program shows up
  // with the next one.
  const saved = listScriptFiles(desktop.paths.userData)
  // With no saved scripts a disabled line takes their place. The two items at the end are enabled
  // without a library, as they deal with the scripts folder and not with a document.
  const scripts: MenuItem[] = [
    ...saved.map(({ name, path }) => action(name, () => runSavedScript(shell, path))),
    ...(saved.length ? [] : [{ label: t('scripts.none'), enabled: false, click: () => {} }]),
    SEPARATOR,
    action(t('scripts.new'), () => openNewScript(shell), undefined, true),
    action(t('scripts.openFolder'), () => openScriptsFolder(shell), undefined, true),
  ]

  const tools: MenuItem[] = [
    command('assistant'),
    command('scriptConsole'),
    { label: t('menu.tools.scripts'), items: scripts },
    SEPARATOR,
    command('scanJournalCovers'),
    SEPARATOR,
    command('texPreview'),
  ]

  // The column items send their key to the page, which does the switching. The check mark moves
  // when the menu is built again from the changed settings.
  const view: MenuItem[] = [
    command('toggleSidePanel'),
    command('toggleBottomPanel'),
    {
      label: t('menu.view.sidePanel'),
      items: [command('sidePaneDetails'), command('sidePaneAssistant')],
    },
    {
      label: t('menu.view.bottomPanel'),
      items: [command('bottomPaneAnnotation'), command('bottomPaneTabbed'), command('bottomPaneTexPreview')],
    },
    SEPARATOR,
    { label: t('menu.view.columns'), items: columnMenuItems(open, key => send('menuToggleColumn', key)) },
    SEPARATOR,
    command('toggleTheme'),
    SEPARATOR,
    ...roles('zoomReset', 'zoomIn', 'zoomOut'),
    SEPARATOR,
    ...roles('fullScreen', 'reload', 'inspector'),
  ]

  // The map yields a new array, so sorting in place leaves the list held by `windows` alone. Names
  // are compared by the rules of the user's language.
  const libraries = windows
    .documents()
    .map(documentId => ({ documentId, name: store.summarize(documentId).displayName }))
    .sort((a, b) => a.name.localeCompare(b.name))
  // Close stands here except on macOS, where the File menu has it. The separator before the
  // libraries is left out when there are none, so the menu doesn't end in a bare line.
  const window: MenuItem[] = [
    ...roles('minimize', 'zoom'),
    ...(mac ? [SEPARATOR, ...roles('front')] : roles('close')),
    ...(libraries.length ? [SEPARATOR] : []),
    ...libraries.map(({ documentId, name }): MenuItem => ({
      label: name,
      mark: 'check',
      on: documentId === focused,
      leads: true,
      // The window may be gone by the time of the click, and then nothing happens.
      click: () => windows.windowForDoc(documentId)?.bringForward(),
    })),
  ]

  // On macOS the first menu is the application's own and holds About, Preferences and Quit. On
  // other systems it is absent, and F1 is added as the shortcut for help.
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
      items: [{ label: t('menu.help.tomarel'), ...(!mac && { shortcut: 'F1' }), click: () => openHelp(shell) }],
    },
  ]
}

/**
 * Marks the encoding of the focused library. Without one `current` is undefined, so no item is
 * marked and all of them are off.
 */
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
      // A choice reads the file again in that encoding, whereas the last item of this menu keeps
      // the content and changes the encoding of the document.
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

/**
 * The order is that of the submenu. Each name is also the end of a text key, such as
 * menu.export.scope.shown, so a new scope needs a text as well.
 */
const SCOPES = ['library', 'shown', 'selected'] as const

/**
 * Brings its own separator, so that without templates the export menu gets neither items nor a
 * loose line. Two templates give a separator and two submenus with the same three scopes.
 */
function templateMenuItems(enabled: boolean, choose: (template: MenuExportTemplate) => void): MenuItem[] {
  const { exportTemplates } = getSettings()
  if (!exportTemplates.length) return []
  return [
    SEPARATOR,
    ...exportTemplates.map(({ name: templateName }) => ({
      label: templateName,
      items: SCOPES.map((scope): MenuItem => ({
        label: t(`menu.export.scope.${scope}`),
        enabled,
        leads: 'fileDialog',
        // Hands over the template's name and not its content. The caller sends a choice with the
        // scope 'selected' to an entry's window if one is in front.
        click: () => choose({ templateName, scope }),
      })),
    })),
  ]
}

/** The built-in columns and the usual fields, then the others that the table shows. */
function columnMenuItems(enabled: boolean, toggle: (key: string) => void): MenuItem[] {
  const { columns } = getSettings()
  // The annotation column isn't offered by itself, but it does appear in the menu if the settings
  // already show it, through the union below.
  const offered = [...Object.keys(COLUMNS).filter(key => key !== 'annotation'), ...Object.keys(FIELD_COLUMNS)]
  // The set drops repeats and keeps the first place of each key: offered a, b and shown b, c give
  // a, b, c. A key that neither table knows is labelled with the key itself.
  return [...new Set([...offered, ...columns])].map(key => ({
    label: isBuiltinColumn(key) ? t(COLUMNS[key].label) : (FIELD_COLUMNS[key] ?? key),
    mark: 'check',
    on: columns.includes(key),
    enabled,
    // Passes the key, not the new state, so the receiver decides whether the column is to be shown
    // or hidden.
    click: () => toggle(key),
  }))
}
