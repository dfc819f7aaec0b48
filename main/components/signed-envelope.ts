import { verify } from 'node:crypto'
import type { TrustedKeys } from '../../common/build.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { fieldsOf, isTextBetween, lookUp, parseJson } from '../../lib/pure/records.ts'

/** What one kind of signed document allows, and how it is refused. The refusal never says which rule failed. */
export interface EnvelopeUse {
  payloadLimit: number
  checksShape: boolean
  code: string
  message: string
}

export function refusalFor({ code, message }: EnvelopeUse): DesktopError {
  return new DesktopError(code, message)
}

/** Returns the payload, if one of the trusted keys has signed it. */
export function verifyEnvelope(envelope: unknown, keys: TrustedKeys, use: EnvelopeUse): unknown {
  const bytes = signedBytes(fieldsOf(envelope), keys, use)
  const payload = bytes && parseJson(bytes.toString())
  if (payload === undefined) throw refusalFor(use)
  return payload
}

function signedBytes({ keyId, payload, signature }: Record<string, unknown>, keys: TrustedKeys, use: EnvelopeUse) {
  const key = lookUp(keys, keyId)
  if (!key || !isTextBetween(payload, 0, use.payloadLimit) || typeof signature !== 'string') return undefined
  if (use.checksShape && !/^[A-Za-z0-9+/]{86}==$/.test(signature)) return undefined
  const bytes = Buffer.from(payload, 'base64')
  // Node's decoder forgives much. Only the one canonical form is taken, which also settles the payload's shape.
  if (bytes.toString('base64') !== payload) return undefined
  return verify(null, bytes, key, Buffer.from(signature, 'base64')) ? bytes : undefined
}
