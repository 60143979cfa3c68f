// What a user can have done in the library window from the menu, the toolbar or a key, once: menu bar, toolbar and page
// all read this table. The page's `library/menuCommands.ts` holds the deed of each, but for those that open a dialog.

import type { TextKey } from './i18n.ts'

interface Command {
  /** The text of its menu item. */
  label: TextKey
  /** "Mod" is the Command key on a Mac, Control elsewhere. */
  shortcut?: string
  /** Works in a window without a library too. */
  always?: true
  /** Opens the dialog that is called like the command. */
  dialog?: true
  /** Gives the keyboard to something else: what is typed at once is meant for that. A dialog does so by itself. */
  leads?: true | 'fileDialog'
  /**
   * Given in an entry's own window, it is about that entry: `here` this window carries it out, `selected` the library
   * does, with the entry selected. Without it the command is for the library as it stands.
   */
  forEntry?: 'here' | 'selected'
}

const define = <Name extends string>(commands: Record<Name, Command>) => commands

const DIALOG_COMMANDS = define({
  online: { label: 'menu.file.searchOnline', shortcut: 'Mod+Shift+O', dialog: true },
  findReplace: { label: 'menu.edit.findReplace', shortcut: 'Mod+Alt+F', dialog: true },
  findDuplicates: { label: 'menu.publication.findDuplicates', dialog: true },
  findBrokenLinks: { label: 'menu.publication.findBrokenLinks', dialog: true },
  editMacros: { label: 'menu.publication.macros', dialog: true },
  scriptConsole: { label: 'menu.tools.scriptConsole', shortcut: 'Mod+Alt+J', dialog: true },
})

const OTHER_COMMANDS = define({
  newPublication: { label: 'menu.publication.new', shortcut: 'Mod+N', leads: true },
  save: { label: 'menu.file.save', shortcut: 'Mod+S' },
  importFile: { label: 'menu.file.importFile', shortcut: 'Mod+Shift+I', leads: 'fileDialog' },
  exportSelected: { label: 'menu.file.exportSelected', forEntry: 'here', leads: 'fileDialog' },
  selectFromAux: { label: 'menu.file.selectFromAux', leads: 'fileDialog' },
  print: { label: 'menu.file.print', shortcut: 'Mod+P' },

  selectIncomplete: { label: 'menu.edit.selectIncomplete' },
  pastePublication: { label: 'menu.edit.pastePublication', shortcut: 'Mod+Shift+V' },
  find: { label: 'menu.edit.find', shortcut: 'Mod+F', leads: true },
  copyCiteKey: { label: 'menu.edit.copyCiteKey', shortcut: 'Mod+Alt+K', forEntry: 'here' },
  copyCitation: { label: 'menu.edit.copyCitation', forEntry: 'here' },
  copyRtf: { label: 'menu.edit.copyRtf', shortcut: 'Mod+Alt+R', forEntry: 'here' },
  copyBibtex: { label: 'menu.edit.copyBibtex', shortcut: 'Mod+Alt+B', forEntry: 'here' },
  copyCite: { label: 'menu.edit.copyCite', shortcut: 'Mod+Alt+C', forEntry: 'here' },
  copyRis: { label: 'menu.edit.copyAs.ris', forEntry: 'here' },
  copyMinimalBibtex: { label: 'menu.edit.copyAs.minimalBibtex', forEntry: 'here' },
  copyBibitem: { label: 'menu.edit.copyAs.bibitem', forEntry: 'here' },

  newWithCrossref: { label: 'menu.publication.newCrossref', forEntry: 'selected', leads: true },
  editEntry: { label: 'menu.publication.edit', shortcut: 'Mod+E', forEntry: 'here', leads: true },
  duplicate: { label: 'menu.publication.duplicate', shortcut: 'Mod+Shift+D', forEntry: 'selected' },
  delete: { label: 'menu.publication.delete', forEntry: 'here' },
  generateCiteKey: { label: 'menu.publication.generateCiteKey', shortcut: 'Mod+K', forEntry: 'here' },
  selectParent: { label: 'menu.publication.selectParent', forEntry: 'selected' },
  addAttachment: { label: 'menu.publication.addAttachment', forEntry: 'here', leads: 'fileDialog' },
  autoFile: { label: 'menu.publication.autoFile', forEntry: 'here' },
  consolidate: { label: 'menu.publication.consolidate' },
  findOpenAccessPdf: { label: 'menu.publication.findOpenAccessPdf', forEntry: 'selected' },
  ocrScannedPdfs: { label: 'menu.publication.ocrScannedPdfs', forEntry: 'selected' },

  assistant: { label: 'menu.tools.assistant', shortcut: 'Mod+J', leads: true },
  texPreview: { label: 'menu.tools.texPreview' },
  scanJournalCovers: { label: 'menu.tools.journalCovers' },

  toggleSidePanel: { label: 'menu.view.toggleSide', shortcut: 'Mod+Alt+S', always: true },
  toggleBottomPanel: { label: 'menu.view.toggleBottom', shortcut: 'Mod+Shift+B', always: true },
  sidePaneDetails: { label: 'panel.details', shortcut: 'Mod+Alt+1', always: true },
  sidePaneAssistant: { label: 'panel.claude', shortcut: 'Mod+Alt+2', always: true, leads: true },
  bottomPaneAnnotation: { label: 'panel.annotation', shortcut: 'Mod+Alt+3', always: true },
  bottomPaneTabbed: { label: 'panel.tabbed', shortcut: 'Mod+Alt+4', always: true },
  bottomPaneTexPreview: { label: 'panel.texPreview', shortcut: 'Mod+Alt+5', always: true },
  toggleTheme: { label: 'menu.view.toggleTheme', shortcut: 'Mod+Shift+L', always: true, forEntry: 'here' },
})

export const COMMANDS: Readonly<Record<MenuCommand, Command>> = { ...DIALOG_COMMANDS, ...OTHER_COMMANDS }

/** A command that opens the dialog of its name. */
export type DialogCommand = keyof typeof DIALOG_COMMANDS
export type MenuCommand = DialogCommand | keyof typeof OTHER_COMMANDS

export const opensDialog = (name: MenuCommand): name is DialogCommand => COMMANDS[name].dialog === true
