// Texts that are shown in English in every language.

export const englishOnly = {
  'menu.file.textEncoding': 'Text Encoding',
  'menu.tools.scripts': 'Scripts',
  'menu.view.sidePanel': 'Side Panel',
  'menu.view.bottomPanel': 'Bottom Panel',
  'menu.file.clone': 'Clone Bibliography…',
  'menu.file.convertUtf8': 'Convert to UTF-8',
  'menu.publication.fromClipboard': 'New Publications from Clipboard',
  'menu.publication.findOpenAccessPdf': 'Find Open-Access PDFs…',
  'menu.publication.ocrScannedPdfs': 'OCR Scanned PDFs…',
  'menu.tools.scriptConsole': 'Script Console…',
  'menu.tools.texPreview': 'LaTeX Preview',

  'save.lossyTitle': 'Some characters can’t be saved as {encoding}',
  'save.lossyDetail':
    'These characters have no representation in {encoding}:  {chars}\n\nConvert the file to UTF-8 to keep them, or save anyway to replace them with “?”.',
  'save.convertUtf8': 'Convert to UTF-8',
  'save.saveAnyway': 'Save Anyway',
  'save.doubtTitle': 'Are these words right?',
  'save.doubtDetail':
    '“{name}” doesn’t say which text encoding it is in. As it was read, it has these words:\n\n{words}\n\nIf they look wrong, cancel and choose another encoding in File > Text Encoding. Once saved, wrong letters can’t be brought back.',
  'save.wordsAreRight': 'Save, They Are Right',
  'save.conflictTitle': 'This file has changed on disk',
  'save.conflictDetail':
    '“{name}” was modified outside the app since you opened it. Overwriting replaces those external changes with your in-app version; reloading discards your unsaved edits and shows the version on disk.',
  'save.conflictDetailClose':
    '“{name}” was modified outside the app since you opened it. Overwriting replaces those external changes with your in-app version.',
  'save.conflictDetailStart':
    '“{name}” was modified outside the app after you had changed it here. The window shows your unsaved changes, without those in the file. When you save, you can choose which to keep.',
  'save.overwrite': 'Overwrite',
  'save.reloadFromDisk': 'Reload from Disk',

  'encoding.rereadTitle': 'Re-read the file with a different encoding?',
  'encoding.rereadDetail': 'This re-reads the file from disk as {encoding} and discards your unsaved changes.',
  'encoding.reread': 'Re-read',

  'scripts.none': '(No saved scripts)',
  'scripts.new': 'New Script…',
  'scripts.openFolder': 'Open Scripts Folder',

  'script.runButton': 'Run',
  'script.trustTitle': 'Run “{name}”?',
  'script.trustDetail':
    'Saved scripts run with the app’s full access — they can read and change everything in this library. Only run scripts you trust.',
  'script.readFailed': 'Could not read “{name}”',
  'script.failed': '“{name}” failed',
  'script.ran': 'Ran “{name}”',
  'script.allow': 'Allow',
  'script.hooksLost': 'A script no longer follows the changes of “{name}”',
  'script.networkTitle': 'Allow network access?',
  'script.networkDetail':
    'This script is making a network request to {url}. A script can read your whole library, so only allow this for scripts you trust.',

  'window.texPreview': 'LaTeX Preview',
  'window.partFailed': 'This part of the window can’t be shown.',
  'window.loadAgain': 'Load the Window Again',

  'texPreview.failed': 'LaTeX preview failed',

  'citation.failed': 'The citation could not be made: {reason}',
  'citation.nothingToCite': 'There is nothing to cite yet: the entry has no author, title or year.',

  'dialog.allow': 'Allow',
  'dialog.autoFile': 'AutoFile',
  'dialog.autoFileConfirm': 'AutoFile linked files?',
  'dialog.autoFileDetail':
    'Move the linked files of the {count} selected entries into your Rezazu folder? The files are moved on disk.',
  'dialog.allEntries': 'This is about all entries of the library: {count}.',
  'dialog.notesReplaced': 'This field holds the notes. What is written there now will be replaced.',
  'dialog.linksRefreshed': 'Updated {count} attachment {fileNoun} with macOS bookmarks (no files moved).',
  'dialog.urlActionDetail':
    'This request came from outside Quireworks (an x-tomarel:// link, which any app or web page can send). Only allow it if you just started this action yourself.',
  'dialog.urlOpenConfirm': 'Open the bibliography “{name}”?',
  'dialog.urlImportConfirm': 'Add entries to “{name}” from an external link?',
  'dialog.urlNewConfirm': 'Create a new entry in “{name}” from an external link?',
  'dialog.programConfirm': 'Start “{name}”?',
  'dialog.programDetail':
    'This attached file is a program. It could change or send away your files, so only start it if you know where it comes from.',
  'dialog.programStart': 'Start',
  'dialog.couldNotClone': 'Could not clone the bibliography',
  'dialog.cloneTitle': 'Clone Bibliography',
  'dialog.cloneDone': 'Cloned {count} {entryNoun} to “{name}”',
  'dialog.cloneFilesCopied': 'Copied {count} attachment {fileNoun} to {dir}',
  'dialog.cloneNoFiles': 'This bibliography links no files, so nothing was copied.',
  'dialog.cloneNoRezazuFolder':
    'No AutoFile folder is set in Preferences, so the copies went into a folder beside the clone.',
  'dialog.cloneNotCopied':
    '{count} attachment(s) could not be copied. The clone still links the ORIGINAL files for these, so editing them there WILL affect your original library:',

  'column.annotation': 'Annotation',

  'table.hasAnnotation': 'Has an annotation',

  'prefs.contactEmail': 'Contact email',
  'prefs.abstractStorage': 'Abstract storage',
  'prefs.forkDefault': 'Fork default',
  'prefs.defaultStyleHint': 'Used for the Citation block in the detail pane, printing, and Copy as Citation (RTF).',
  'prefs.inlineStyle': 'Inline citation style',
  'prefs.inlineStyleSameAsDefault': 'Same as default style',
  'prefs.inlineStyleHint':
    'Used to render \\cite{…} commands and the @references bibliography inside notes. Leave on “Same as default style” to follow the default.',
  'prefs.citationAutolink': 'Link URLs & DOIs',
  'prefs.citationAutolinkHint': 'Web addresses and DOIs in formatted citations become links that open in your browser.',
  'prefs.contactEmailPlaceholder': 'you@example.org',
  'prefs.contactEmailHint':
    'Used by Find Open-Access PDFs: sent to Unpaywall (required) and Crossref to look entries up politely. Stays on your machine otherwise.',
  'prefs.manageStyles': 'Citation styles',
  'prefs.noCustomStyles': 'No styles installed yet — install a .csl file to add your own.',
  'prefs.installStyle': 'Install CSL file…',
  'prefs.removeStyle': 'Remove',
  'prefs.installStyleTitle': 'Install a CSL style',
  'prefs.installStyleHint':
    'Install any Citation Style Language (.csl) file, for example from the public CSL style repository, then pick it from the style menus above; ★ marks an installed style.',
  'prefs.texPreview': 'LaTeX preview',
  'prefs.texBibStyle': 'BibTeX style (.bst)',
  'prefs.texBinDir': 'TeX bin directory',
  'prefs.texPreviewHint':
    'Tools → LaTeX Preview typesets the bibliography with your local pdflatex + bibtex using this .bst style (e.g. plain, abbrv, ieeetr). Leave the bin directory blank to search your PATH.',
  'prefs.writeAbstractAs': 'Write abstracts as',
  'prefs.abstract.plain': 'Plain text (default, portable)',
  'prefs.abstract.readable': 'Readable (brace-safe)',
  'prefs.abstract.compressed': 'Compressed (safe, compact)',
  'prefs.autoFileOnAdd': 'AutoFile attachments when added',
  'prefs.fullText': 'Full-text search',
  'prefs.ftsPageLimit': 'PDF pages to index',
  'prefs.ftsAtMost': 'At most',
  'prefs.ftsPages': 'pages',
  'prefs.ftsAll': 'All',
  'prefs.activeTemplate': 'Active',
  'prefs.builtinDefault': 'Built-in default',
  'prefs.forkDefaultTitle': 'Create an editable copy of the built-in default template',
  'prefs.forkBaseName': 'Custom',
  'prefs.newForkFromPreset': 'New from preset…',
  'prefs.noForks': 'No saved templates — the built-in default is in use.',

  'footer.importing': 'Looking up references…',
  'footer.imported': 'Imported: {parts}',
  'footer.importCreated': '{count} from identifier',
  'footer.importLinked': '{count} linked to existing',
  'footer.importReview': '{count} to review',

  'pdfReview.title': 'Review dropped PDFs',
  'pdfReview.heading': 'Review dropped PDFs ({count})',
  'pdfReview.hint':
    'These PDFs had no DOI or arXiv id, so no metadata could be fetched. Edit each entry on the right, then Accept to create it and attach the PDF — or Discard to skip it. Nothing is added to your library until you Accept.',
  'pdfReview.remaining': '{count} remaining',
  'pdfReview.discard': 'Discard',
  'pdfReview.accept': 'Accept',
  'pdfReview.confirmDiscard': 'Discard {count} remaining PDF(s)?',
  'pdfReview.confirmDiscardDetail':
    'Any metadata you typed into the remaining drafts will be lost. This can’t be undone.',
  'pdfReview.keepEditing': 'Keep Editing',
  'pdfReview.discardRemaining': 'Discard Remaining',

  'app.clipboardEmpty': 'The clipboard has no text to paste.',

  'context.delete': 'Delete entry',
  'context.deleteEntries': 'Delete {count} entries',
  'context.editAnnotation': 'Edit Annotation…',
  'context.findOaPdf': 'Find Open-Access PDF…',

  'index.title': 'Indexing PDFs',
  'index.progress': '{done} of {total}',
  'index.failed': 'The text of PDFs can’t be searched: {error}',
  'index.hint': 'Building full-text search — you can keep working.',

  'oa.title': 'Find Open-Access PDFs',
  'oa.summary': '— {attached} of {total} attached',
  'oa.progress': 'Searching… {done} of {total}',
  'oa.searching': '{count} to go…',
  'oa.review': 'Review…',
  'oa.status.attached': 'Attached',
  'oa.status.candidate': 'Possible match',
  'oa.status.none': 'No OA copy',
  'oa.status.skipped': 'Skipped',
  'oa.status.error': 'Error',

  'ocr.title': 'OCR Scanned PDFs',
  'ocr.summary': '— {ocred} of {total} OCR’d',
  'ocr.progress': 'OCR’ing… {done} of {total}',
  'ocr.page': '{citeKey} — page {page} of {pages}',
  'ocr.status.ocred': 'Text added',
  'ocr.status.skipped': 'Skipped',
  'ocr.status.error': 'Error',

  'oareview.title': 'Review open-access PDF',
  'oareview.loading': 'Downloading the PDF…',
  'oareview.error': 'Could not load this PDF.',
  'oareview.hint': 'Is this the right paper?',
  'oareview.discard': 'Discard',
  'oareview.attach': 'Attach',
  'oareview.attaching': 'Attaching…',

  'panel.tabbed': 'Tabbed',
  'panel.texPreview': 'LaTeX Preview',
  'panel.content': 'Panel content',
  'panel.texPreviewHint': 'Select one or more publications to preview their LaTeX bibliography.',
  'panel.texPreviewLoading': 'Running LaTeX…',

  'detail.addKeyword': 'Add a keyword…',
  'detail.removeKeyword': 'Remove keyword {keyword}',
  'detail.citeKeyEmpty': 'Cite key is empty',
  'detail.citeKeyDuplicate': 'Another entry already uses this cite key',
  'detail.citeKeyUnreadable': 'BibTeX or Biber can’t read a cite key with a blank or one of " # % \' ( ) , = \\ { } ~',
  'detail.citeKeyFragile': 'Contains fragile TeX characters (& $ ^)',

  'editor.libraryClosed': 'The library of this entry has been closed: what you type here can no longer be saved.',
  'editor.entryGone': 'This entry is no longer in the library: what you type here can no longer be saved.',

  'annotation.windowTitle': 'Annotation · {key} — Quireworks',
  'annotation.windowTitleEmpty': 'Annotation — Quireworks',
  'annotation.editing': 'Annotation',
  'annotation.saving': 'Saving…',
  'annotation.saved': 'Saved',

  'scripting.title': 'Script Console',
  'scripting.hint':
    'Write JavaScript to automate this library — the quireworks API is available. Scripts run with the app’s full access; one run is a single Undo. Only run scripts you trust.',
  'scripting.code': 'Script',
  'scripting.run': 'Run',
  'scripting.running': 'Running…',
  'scripting.runHint': 'Run with ⌘↵ / Ctrl+↵',
  'scripting.output': 'Output',
  'scripting.outputEmpty': 'Run a script to see its output here.',
  'scripting.ranNoOutput': 'Script ran (no output).',
  'scripting.errorAt': 'Error (line {line}): {error}',

  'fr.filteredScope': ' (search filter active — {count} shown)',
  'fr.opError': 'Find & Replace failed: {error}',
} as const
