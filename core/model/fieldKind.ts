/*
 * Asks the shared type manager about a field name, one kind after another; the first match wins,
 * so the order decides for a name that is in several sets.
 */
import type { FieldKind } from '../shared/contract.ts'
import { sharedTypeManager } from './types.ts'

/** How a field is shown and edited. */
export function fieldKindOf(name: string): FieldKind {
  if (name.toLowerCase() === 'keywords') return 'keywords'
  if (sharedTypeManager.isRatingField(name)) return 'rating'
  if (sharedTypeManager.isBooleanField(name)) return 'boolean'
  if (sharedTypeManager.isTriStateField(name)) return 'triState'
  if (sharedTypeManager.isCitationField(name)) return 'citation'
  if (sharedTypeManager.isPersonField(name)) return 'person'
  return sharedTypeManager.isURLField(name) ? 'url' : 'plain'
}
