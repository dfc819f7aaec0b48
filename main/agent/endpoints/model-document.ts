/*
 * Checks the decrypted model document strictly and derives the next one when a profile is added,
 * replaced or removed. Version 1 content is reshaped first and then meets the same checks as
 * current content. The edits return new documents and leave the revision to their caller.
 */
import { isModelId } from '../../../common/account/index.ts'
import { fieldsOf, isIntegerBetween } from '../../../lib/pure/records.ts'
import {
  type EnterpriseModelDocument,
  type EnterpriseModelProfile,
  maxProfiles,
  validateProfileFields,
} from './profile-rules.ts'

/**
 * One shared object stands for a missing file, so edits must copy it and not change it in place.
 */
export const emptyModelDocument: EnterpriseModelDocument = { version: 2, revision: 0, defaultId: null, profiles: [] }

/** Throws for whatever we wouldn't have written. */
export function parseModelDocument(stored: unknown): EnterpriseModelDocument {
  const { version, revision, defaultId, profiles: entries } = upgraded(fieldsOf(stored))
  if (version !== 2 || !isIntegerBetween(revision, 1) || !Array.isArray(entries) || entries.length > maxProfiles) {
    throw new Error('Invalid model document')
  }
  const profiles = entries.map(parseProfile)
  // Lookups and edits go by id, so a second profile with the same id could not be reached.
  if (new Set(profiles.map(({ id }) => id)).size < profiles.length) throw new Error('Repeated profile id')
  const chosen = profiles.find(({ id }) => id === defaultId)
  if (profiles.length > 0 ? !chosen : defaultId !== null) throw new Error('Invalid default profile')
  return { version, revision, defaultId: chosen?.id ?? null, profiles }
}

export function withProfile(document: EnterpriseModelDocument, profile: EnterpriseModelProfile) {
  const index = document.profiles.findIndex(({ id }) => id === profile.id)
  // Replacing at the same index keeps the order of creation. A first profile also becomes the
  // default, since there is none yet.
  const profiles = index < 0 ? [...document.profiles, profile] : document.profiles.with(index, profile)
  return { ...document, profiles, defaultId: document.defaultId ?? profile.id }
}

export function withoutProfile(document: EnterpriseModelDocument, removedId: string) {
  const profiles = document.profiles.filter(({ id }) => id !== removedId)
  // The oldest remaining profile inherits the default: with a, b and c stored and b the default,
  // removing b makes it a.
  const defaultId = document.defaultId === removedId ? (profiles[0]?.id ?? null) : document.defaultId
  return { ...document, profiles, defaultId }
}

/** Version 1 held one endpoint. Sessions remember it by its model's id, so that stays its id. */
function upgraded(stored: Record<string, unknown>): Record<string, unknown> {
  if (stored.version !== 1) return stored
  const { revision, model, endpoint, apiKey } = stored
  const profile = { id: model, model, endpoint, apiKey, protocol: 'responses' }
  return { version: 2, revision, defaultId: model, profiles: [profile] }
}

function parseProfile(stored: unknown): EnterpriseModelProfile {
  const { id } = fieldsOf(stored)
  // A form may leave the key out to keep the stored one, but a stored profile must carry it, even
  // if empty.
  const { apiKey, ...fields } = validateProfileFields(fieldsOf(stored))
  if (!isModelId(id) || apiKey === undefined) throw new Error('Invalid profile')
  return { id, ...fields, apiKey }
}
