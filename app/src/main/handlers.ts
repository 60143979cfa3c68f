// The shape of what answers the pages' requests. Each area of the main process exports the handlers of its own
// operations; requests.ts joins them.

import type { OperationName, Operations } from '#core/shared/contract.ts'
import { messageOf } from '#core/shared/messageOf.ts'
import type { DesktopWindow } from '../desktop/desktop.ts'

export type Request<Name extends OperationName> = Operations[Name]['request']
export type Answer<Name extends OperationName> = Operations[Name]['answer']

/** A handler that fails refuses the request with its message. */
export type Handlers = {
  [Name in OperationName]: (request: Request<Name>, from: DesktopWindow) => Answer<Name> | Promise<Answer<Name>>
}

/** The body's answer, or `otherwise` with its failure's message. */
export async function orError<T extends object, E extends object>(
  otherwise: E,
  body: () => T | Promise<T>,
): Promise<T | (E & { error: string })> {
  try {
    return await body()
  } catch (failure) {
    return { ...otherwise, error: messageOf(failure) }
  }
}
