/*
 * Defines the QA state that is kept sealed on disk and derives new states from it. A stored record
 * passes a schema check when it is read, and the token fields are part of it, which is why it goes
 * through a sealer. The update functions return a fresh record and leave the one they are given
 * untouched, so a change lasts only once the caller stores the result. The current binding is held
 * as an id and looked up in the list, so the two have to be changed together.
 */
import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import * as v from 'valibot'
import { qaRunSchema } from '../../../common/account/index.ts'
import { SealedStore, type Sealer } from '../../../lib/files/sealed-store.ts'

const bindingSchema = v.object({
  binding_id: v.string(),
  /** As it was last seen. */
  run: qaRunSchema,
  panel_token: v.string(),
  cleanup_token: v.string(),
  revoked: v.optional(v.boolean()),
  /** Of the revocation that was carried out. */
  stopGeneration: v.optional(v.number()),
})

const recordSchema = v.object({
  installation: v.string(),
  challenge: v.string(),
  client: v.picklist(['windows', 'mac']),
  /** Oldest first. Revoked ones stay, since the service may yet destroy their runs. */
  bindings: v.array(bindingSchema),
  current: v.optional(v.string()),
})

export type QaBinding = v.InferOutput<typeof bindingSchema>
export type QaExperienceRecord = v.InferOutput<typeof recordSchema>
export type Pairing = ReturnType<typeof pairingOf>

export function openQaRecord(userData: string, sealer: Sealer): SealedStore<QaExperienceRecord> {
  // v.parse throws on a stored value of another shape, so no half-fitting record gets out under
  // the record type.
  return new SealedStore(join(userData, 'qa-experience.encrypted'), sealer, stored => v.parse(recordSchema, stored))
}

/**
 * The installation is 32 hex digits and the challenge 64, two for each random byte. Any platform
 * but win32 counts as mac.
 */
export function newQaRecord(platform: NodeJS.Platform): QaExperienceRecord {
  return {
    installation: randomBytes(16).toString('hex'),
    challenge: randomBytes(32).toString('hex'),
    client: platform === 'win32' ? 'windows' : 'mac',
    bindings: [],
  }
}

/**
 * Leaves the bindings out, so their tokens are not sent along when a ticket is exchanged.
 */
export function pairingOf({ client, installation, challenge }: QaExperienceRecord) {
  return { client, installation_id: installation, challenge }
}

/**
 * Undefined when nothing is current, and also when the current id matches no binding in the list.
 */
export function currentBinding({ bindings, current }: QaExperienceRecord): QaBinding | undefined {
  return bindings.find(({ binding_id }) => binding_id === current)
}

export function withJoined(record: QaExperienceRecord, joined: QaBinding): QaExperienceRecord {
  // Joining a known binding again replaces its entry and moves it to the end, which keeps the
  // oldest first: with a and b stored, joining a gives b, a.
  const others = record.bindings.filter(({ binding_id }) => binding_id !== joined.binding_id)
  return { ...record, bindings: [...others, joined], current: joined.binding_id }
}

/** A binding that is revoked is no longer the current one. */
export function withChanged(record: QaExperienceRecord, changed: QaBinding): QaExperienceRecord {
  // The changed binding keeps its place in the list. One with an unknown id is not added.
  const bindings = record.bindings.map(binding => (binding.binding_id === changed.binding_id ? changed : binding))
  // Revoking an older binding leaves the current one alone: with b current, a revoked a changes
  // the list only.
  const isLeft = changed.revoked && record.current === changed.binding_id
  return { ...record, bindings, current: isLeft ? undefined : record.current }
}
