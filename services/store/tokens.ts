import { createHash, randomBytes } from 'node:crypto'

export function sha256(...parts: (string | Uint8Array)[]): string {
  const hash = createHash('sha256')
  for (const part of parts) hash.update(part)
  return hash.digest('hex')
}

/** An id of the form `<kind>_<32 hex digits>`. */
export function newId(kind: string): string {
  return `${kind}_${newHexId()}`
}

export function newHexId(): string {
  return randomBytes(16).toString('hex')
}

export function newSecret(): string {
  return randomBytes(32).toString('base64url')
}
