/** How the texts of those failures begin that the main process reports and the windows recognise. */
export const FAILURES = {
  noDocument: 'Unknown documentId',
  noEntry: 'Unknown itemId',
  noApiKey: 'No Anthropic API key',
} as const
