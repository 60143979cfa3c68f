// DOIs and arXiv identifiers in running text.

/** The first DOI of the text, without what a sentence puts behind it. */
export const extractDoi = (text: string): string | undefined =>
  /\b10\.\d{4,9}\/[-\w.;()/:]+/.exec(text)?.[0].replace(/[.,;:)\]]+$/, '')

const ARXIV_ID =
  /(?:arxiv\s*:\s*|arxiv\.org\/(?:abs|pdf)\/|10\.48550\/arxiv\.)(\d{4}\.\d{4,5}(?:v\d+)?|[a-z][a-z.-]+\/\d{7}(?:v\d+)?)/i

/** The first arXiv identifier that is marked as one, as in arXiv's DOIs: plain numbers may mean anything. */
export const extractArxivId = (text: string): string | undefined => ARXIV_ID.exec(text)?.[1]

/** All versions of a preprint have the same. */
export const arxivDoi = (arxivId: string): string => `10.48550/arXiv.${arxivId.replace(/v\d+$/i, '')}`
