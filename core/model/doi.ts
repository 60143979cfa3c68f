import { unescapeTexReserved } from '../tex/syntax.ts'

/** A DOI without what people store before it: `https://doi.org/10.1000/x` and `doi:10.1000/x` → `10.1000/x` */
export const withoutResolver = (doi: string): string =>
  doi.trim().replace(/^((https?:\/\/)?((dx|www)\.)?doi\.org\/|doi[:\s]\s*)/i, '')

/** A DOI as its publisher has it, for looking up: `https://doi.org/10.1000/a\_b%3C1%3E` → `10.1000/a_b<1>` */
export function plainDoi(stored: string): string {
  const doi = withoutResolver(unescapeTexReserved(stored.replace(/[{}]/g, '')))
  try {
    return decodeURIComponent(doi)
  } catch {
    return doi
  }
}

/** The same text for every spelling of a DOI, letter case included. */
export const comparableDoi = (stored: string): string => plainDoi(stored).toLowerCase()
