import { fieldsOf, parseJson } from '../../../lib/pure/records.ts'

const storageKey = 'vrd-plan-jump'

/** The id of the drive node that a plan wants shown. What a plan left for another page stays. */
export function takePlanJump(): string | undefined {
  try {
    const record = parseJson(sessionStorage.getItem(storageKey) ?? '')
    const { kind, cloudNodeId, ref } = fieldsOf(record)
    const id = kind === 'cloud-file' && (cloudNodeId || ref)
    if (id || record === undefined) sessionStorage.removeItem(storageKey)
    return typeof id === 'string' && id ? id : undefined
  } catch {
    return undefined
  }
}
