// Entries as references, in the styles that there are.

import { htmlToPlain } from './exportCommands.ts'
import { orError, type Handlers } from './handlers.ts'
import { htmlToRtf, wrapRtf } from './render/rtf.ts'
import { citeEntry } from './services/citation.ts'
import { installCslFile, listStyles, removeCslStyle } from './services/userStyles.ts'
import { getSettings } from './settings.ts'
import type { Shell } from './shell.ts'
import { t } from './texts.ts'

export function citationRequests({ desktop, store, windows }: Shell) {
  const citation = (documentId: string, itemId: string, styleId: string, autolink: boolean) =>
    citeEntry(store.cslItemFor(documentId, itemId), styleId, autolink)

  return {
    formatCitation: ({ documentId, itemId, styleId }) =>
      orError({ styleId, html: '' }, async () => ({
        styleId,
        html: await citation(documentId, itemId, styleId, getSettings().citationAutolink),
      })),
    copyRtf: ({ documentId, itemId, styleId }) =>
      orError({ ok: false }, async () => {
        const html = await citation(documentId, itemId, styleId, false)
        await desktop.copy({ text: htmlToPlain(html), rtf: wrapRtf([htmlToRtf(html)]) })
        return { ok: true }
      }),
    listCitationStyles: () => ({ styles: listStyles() }),
    installCitationStyle: () =>
      orError({}, async () => {
        const [path] = await desktop.openDialog({
          parent: windows.dialogParent(),
          title: t('prefs.installStyleTitle'),
          filters: [
            { name: 'CSL style', extensions: ['csl'] },
            { name: 'All Files', extensions: ['*'] },
          ],
        })
        return path ? { style: installCslFile(path) } : {}
      }),
    removeCitationStyle: ({ id }) => ({ ok: removeCslStyle(id) }),
  } satisfies Partial<Handlers>
}
