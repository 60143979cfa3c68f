import { stat } from 'node:fs/promises'

/**
 * Settles when the disk of a path has said something, which a network folder may never do. What looks there at once, and
 * so holds all windows, waits for it.
 */
export const diskAnswers = (path: string): Promise<unknown> => stat(path).catch(() => {})
