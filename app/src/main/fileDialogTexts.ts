// The texts of the desktop's file dialog in the user's language.

import type { DialogTexts } from '../desktop/drawing.ts'
import { t } from './texts.ts'

/** The menu's dots say that a dialog follows. */
const withoutDots = (label: string) => label.replace(/…$/, '')

export const fileDialogTexts = (): Partial<DialogTexts> => ({
  open: withoutDots(t('menu.file.open')),
  choose: withoutDots(t('prefs.choose')),
  save: t('common.save'),
  cancel: t('common.cancel'),
  close: t('common.close'),
  folder: t('sidebar.folder'),
  newFolder: t('sidebar.newFolderName'),
  fileName: t('prefs.fileName'),
  fileType: t('column.type'),
  exists: t('dialog.fileExists'),
  replace: t('dialog.replaceFile'),
})
