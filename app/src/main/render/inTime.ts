import { createContext, Script } from 'node:vm'

const context = createContext({ work: undefined as unknown })
const script = new Script('work()')

/**
 * Ends work of the user's that may never come to an end, such as a pattern or a template, with the given error. It may
 * stop anywhere, so it must change nothing but its own answer.
 */
export function inTime<T>(work: () => T, timeout: number, error: string): T {
  context['work'] = work
  try {
    return script.runInContext(context, { timeout }) as T
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw failure
    throw new Error(error, { cause: failure })
  } finally {
    context['work'] = undefined
  }
}
