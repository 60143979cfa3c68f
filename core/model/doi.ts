/** A DOI without what people store before it: `https://doi.org/10.1000/x` and `doi:10.1000/x` → `10.1000/x` */
export const withoutResolver = (doi: string): string =>
  doi.trim().replace(/^((https?:\/\/)?((dx|www)\.)?doi\.org\/|doi[:\s]\s*)/i, '')
