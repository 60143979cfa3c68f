// Entries as references, in the styles that there are.

import { CITATION_STYLES } from '#core/shared/contract.ts'
import { htmlToPlain } from './exportCommands.ts'
import { orError, type Handlers } from './handlers.ts'
import { formatCitation } from './render/citations.ts'
import { htmlToRtf, wrapRtf } from './render/rtf.ts'
import { getSettings } from './settings.ts'
import type { Shell } from './shell.ts'

export function citationRequests({ desktop, store }: Shell) {
  const citation = (documentId: string, itemId: string, styleId: string, autolink: boolean) =>
    formatCitation(store.cslItemFor(documentId, itemId), styleId, autolink)

  return {
    formatCitation: ({ documentId, itemId, styleId }) =>
      orError({ styleId, html: '' }, () => ({
        styleId,
        html: citation(documentId, itemId, styleId, getSettings().citationAutolink),
      })),
    copyRtf: ({ documentId, itemId, styleId }) =>
      orError({ ok: false }, async () => {
        const html = citation(documentId, itemId, styleId, false)
        await desktop.copy({ text: htmlToPlain(html), rtf: wrapRtf([htmlToRtf(html)]) })
        return { ok: true }
      }),
    listCitationStyles: () => ({ styles: [...CITATION_STYLES] }),
  } satisfies Partial<Handlers>
}
