import { generateKeyPairSync } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const folder = '.local/signing'
export const trustedKeysFile = join(folder, 'trusted-keys.json')

/** Makes this clone's release key once. The build gets its public half; only the services read the private one. */
export function ensureSigningKey() {
  if (existsSync(folder)) return
  const { publicKey, privateKey } = generateKeyPairSync('ed25519', {
    publicKeyEncoding: { type: 'spki', format: 'pem' },
    privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  })
  const keyId = `vrd-${new Date().toISOString().slice(0, 7)}`
  mkdirSync('.local', { recursive: true })
  // Both halves appear together, also when two commands start at once.
  const draft = mkdtempSync(`${folder}-`)
  writeFileSync(join(draft, 'release-key.json'), JSON.stringify({ keyId, privateKey }), { mode: 0o600 })
  writeFileSync(join(draft, 'trusted-keys.json'), JSON.stringify({ [keyId]: publicKey }))
  try {
    renameSync(draft, folder)
  } catch (error) {
    rmSync(draft, { recursive: true })
    if (!existsSync(folder)) throw error
  }
}

export function readTrustedKeys() {
  ensureSigningKey()
  return JSON.parse(readFileSync(trustedKeysFile, 'utf8'))
}
