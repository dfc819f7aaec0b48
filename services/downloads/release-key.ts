import { sign } from 'node:crypto'
import { readFileSync } from 'node:fs'

/** Signs what the application must be able to trust. `tools/signing-key.mjs` makes the key's file. */
export class ReleaseKey {
  constructor(private readonly file: string) {}

  sign(payload: unknown): { keyId: string; payload: string; signature: string } {
    const { keyId, privateKey } = JSON.parse(readFileSync(this.file, 'utf8'))
    const bytes = Buffer.from(JSON.stringify(payload))
    return { keyId, payload: bytes.toString('base64'), signature: sign(null, bytes, privateKey).toString('base64') }
  }
}
