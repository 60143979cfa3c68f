/** The message of whatever was thrown. */
export const messageOf = (failure: unknown): string => (failure instanceof Error ? failure.message : String(failure))

/** Why a request came to nothing: `fetch failed` is all that its failure itself says. */
export function reasonOf(failure: unknown): string {
  const { cause } = failure as Error
  return (cause instanceof Error && cause.message) || messageOf(failure)
}
