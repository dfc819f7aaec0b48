import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'

const storageKey = 'vrd-plan-jump'

/** What a plan refers to, left for whichever page can show it. That page forgets it then. */
export function readPlanJump(): Record<string, unknown> {
  const association = parseJson(sessionStorage.getItem(storageKey) ?? 'null')
  if (association === undefined) forgetPlanJump()
  return fieldsOf(association)
}

export function forgetPlanJump(): void {
  sessionStorage.removeItem(storageKey)
}
