/*
 * Checks the manifest verification from outside, with a key pair made for the run. A valid
 * manifest is changed in one respect, signed again and verified, so a refusal comes from that
 * change and not from a broken signature. Other cases damage the envelope itself. The expected
 * message is the same throughout.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { expect, test } from 'vitest'
import type { Target } from '../target.ts'
import { verifyScienceManifest } from './science-manifest.ts'

const { publicKey, privateKey } = generateKeyPairSync('ed25519')
const keys = { 'vrd-test': String(publicKey.export({ type: 'spki', format: 'pem' })) }
const base = 'https://downloads.example/updates/vrd/environments/science-base/'
const linux = { platform: 'linux', arch: 'x64' }
const windows = { platform: 'win32', arch: 'x64', python: 'env/python.exe', rscript: 'env/lib/R/bin/x64/Rscript.exe' }

/**
 * The odd package name guarantees a "/" and a "+" in the base64 text, whatever its position.
 * Without them the URL-safe alphabet could give the same text, and that case would test nothing.
 */
const manifest = {
  schema: 1,
  id: 'science-base',
  ...linux,
  version: '1.0.0',
  appRange: '>=1.0.0',
  bytes: 10,
  installedBytes: 20,
  sha256: 'a'.repeat(64),
  file: 'base.tar',
  packages: ['???>>>'],
  url: `${base}base.tar`,
  python: 'env/bin/python',
  rscript: 'env/bin/Rscript',
}

/**
 * Another `key` gives a well-formed signature under a `keyId` that belongs to a different key.
 */
function signed(changes: object = {}, key = privateKey) {
  const bytes = Buffer.from(JSON.stringify({ ...manifest, ...changes }))
  return { keyId: 'vrd-test', payload: bytes.toString('base64'), signature: sign(null, bytes, key).toString('base64') }
}

const verify = (envelope: unknown, target: Target = linux) =>
  verifyScienceManifest(envelope, '1.2.0-beta.1', { ...target, keys, downloadHost: 'https://downloads.example' })

test.each([linux, windows, { platform: 'darwin', arch: 'arm64' }])('takes a manifest for $platform', target => {
  // URL parsing lowers the case of a host, so this address is accepted, yet it is returned as it
  // was signed.
  const changes = { ...target, url: `${base.replace('downloads', 'DOWNLOADS')}base.tar` }
  expect(verify(signed(changes), target)).toEqual({ ...manifest, ...changes })
})

// Without a third entry the target is Linux. `toString` is a name that a plain object of keys
// inherits, so a bare lookup would find something. The 1,500,000 characters stay below the limit
// as bytes but pass 2,000,000 as base64. In the case without builds, manifest and target agree, so
// only the support check can refuse.
test.each<[string, unknown, Target?]>([
  ['no envelope', []],
  ['an unknown key', { ...signed(), keyId: 'toString' }],
  ["another key's signature", signed({}, generateKeyPairSync('ed25519').privateKey)],
  ['a short signature', { ...signed(), signature: 'AAAA' }],
  ['another payload', { ...signed(), payload: signed({ bytes: 11 }).payload }],
  ['the URL-safe alphabet', { ...signed(), payload: Buffer.from(signed().payload, 'base64').toString('base64url') }],
  ['a payload over the limit', signed({ packages: ['x'.repeat(1_500_000)] })],
  ['another system', signed(windows)],
  ['a system without builds', signed({ platform: 'darwin' }), { platform: 'darwin', arch: 'x64' }],
  ...[
    { schema: 2 },
    { id: 'other' },
    { version: 'v1.0.0' },
    { version: '1.0' },
    { appRange: '<1.0.0' },
    { appRange: 'any' },
    { bytes: 0 },
    { bytes: 1.5 },
    { installedBytes: 9 },
    { sha256: 'A'.repeat(64) },
    { packages: [] },
    { python: '../python' },
    { file: 'other.tar' },
    ...['base.tar?', 'base.tar#a', '../base.tar', '..%2Fx/base.tar', '%E0/base.tar'].map(end => ({ url: base + end })),
    { url: `${base.replace('//', '//user@')}base.tar` },
  ].map((changes): [string, unknown] => [JSON.stringify(changes), signed(changes)]),
])('refuses %s', (_, envelope, target) => {
  expect(() => verify(envelope, target)).toThrow('计算环境清单无效或与当前应用不兼容。')
})
