// Entries as references, in the styles that there are.

import { messageOf } from '#core/shared/messageOf.ts'
import { orError, type Handlers } from './handlers.ts'
import { htmlToPlain } from './render/citations.ts'
import { htmlToRtf, wrapRtf } from './render/rtf.ts'
import { citeEntry } from './services/citation.ts'
import { installCslFile, listStyles, removeCslStyle } from './services/userStyles.ts'
import { getSettings } from './settings.ts'
import type { Shell } from './shell.ts'
import { t } from './texts.ts'

export function citationRequests({ desktop, store, windows }: Shell) {
  // The reason goes into a translated message, and the first failure stays attached as `cause`, so
  // the log can still tell where it began.
  const citation = (documentId: string, itemId: string, styleId: string, autolink: boolean) =>
    citeEntry(store.cslItemFor(documentId, itemId), styleId, autolink).catch((failure: unknown) => {
      throw new Error(t('citation.failed', { reason: messageOf(failure) }), { cause: failure })
    })

  return {
    formatCitation: ({ documentId, itemId, styleId }) =>
      orError({ styleId, html: '', text: '' }, async () => {
        const html = await citation(documentId, itemId, styleId, getSettings().citationAutolink)
        // The plain text is made from the same html, so both forms show one citation and the style
        // runs once.
        return { styleId, html, text: htmlToPlain(html) }
      }),
    copyRtf: ({ documentId, itemId, styleId }) =>
      orError({ ok: false }, async () => {
        // Links are off here whatever the settings say, unlike in `formatCitation`.
        const html = await citation(documentId, itemId, styleId, false)
        // This comes before the clipboard is touched: with nothing to cite, what was copied
        // earlier stays there.
        if (!html) throw new Error(t('citation.nothingToCite'))
        // `wrapRtf` takes a list of references and makes one document of them; here the list has a
        // single one.
        await desktop.copy({ text: htmlToPlain(html), html, rtf: wrapRtf([htmlToRtf(html)]) })
        return { ok: true }
      }),
    listCitationStyles: () => ({ styles: listStyles() }),
    installCitationStyle: () =>
      orError({}, async () => {
        // Only the first chosen file counts. Where none was chosen, `path` is undefined and the
        // answer has no `style`.
        const [path] = await desktop.openDialog({
          parent: windows.dialogParent(),
          title: t('prefs.installStyleTitle'),
          filters: [
            { name: 'CSL style', extensions: ['csl'] },
            { name: 'All Files', extensions: ['*'] },
          ],
        })
        return path ? { style: await installCslFile(path) } : {}
      }),
    removeCitationStyle: ({ id }) => ({ ok: removeCslStyle(id) }),
  } satisfies Partial<Handlers>
}
