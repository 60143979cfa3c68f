/** Two prices in a title would make a formula of what stands between them: `from $5 to $10`. */
export const escapePrices = (text: string): string =>
  text.replace(/\$(?=\d[\d.,]*(?:\s+(?:a\s|[a-z]{2})|[-–—]\$))/gi, '\\$&')
