/*
 * Hands over, once, the association that another page left in the session storage, rebuilt field
 * by field with a new id.
 */
import { associationKinds, associationRoles, type CloudPlanAssociation } from '../../../common/plans/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf, oneOf, parseJson } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const storageKey = 'vrd-plan-pending-association'

/** What the user has chosen on another page to add to a plan. */
export function takePendingAssociation(): CloudPlanAssociation | undefined {
  const stored = fieldsOf(parseJson(sessionStorage.getItem(storageKey) ?? ''))
  // Removed before the checks, so that an unusable record is dropped too and doesn't come back at
  // the next call.
  sessionStorage.removeItem(storageKey)
  const { ref, label, versionId } = stored
  const kind = oneOf(stored.kind, associationKinds)
  // Only `kind` and `ref` are required; an unknown role becomes `context`, and an empty label the
  // `ref`.
  if (!kind || !ref || typeof ref !== 'string') return undefined
  return {
    id: newId(),
    kind,
    role: oneOf(stored.role, associationRoles) ?? 'context',
    label: cutText(String(label || ref), 255),
    ref: cutText(ref, 2048),
    ...(typeof versionId === 'string' && versionId ? { version_id: versionId } : {}),
  }
}
