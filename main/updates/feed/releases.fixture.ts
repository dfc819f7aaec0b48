/*
 * Builds the readers, files, feeds and releases that update tests start from, each with defaults
 * that a test overrides field by field. The defaults fit together: a stable linux x64 reader runs
 * 1.0.0 and the feed offers 2.0.0. Signing happens after the overrides are merged, so a changed
 * field still carries a valid signature.
 */
import { createHash } from 'node:crypto'
import { stringify } from 'yaml'
import { ReleaseKey } from '../../../services/downloads/release-key.ts'
import { readSettings } from '../../../services/settings.ts'
import { readTrustedKeys } from '../../../tools/signing-key.mjs'
import type { FeedReader, UpdateRelease } from './update-release.ts'

export const dayMs = 24 * 60 * 60_000
export const inMs = (ms: number) => new Date(Date.now() + ms).toISOString()

const releaseKey = new ReleaseKey(readSettings([], {}).releaseKeyFile)

export function aReader(given: Partial<FeedReader> = {}): FeedReader {
  const target = { platform: 'linux', arch: 'x64', updateHost: 'https://updates.example' }
  return { ...target, channel: 'stable', switching: false, runningVersion: '1.0.0', keys: readTrustedKeys(), ...given }
}

/**
 * Digest and size come from the same bytes, so the default has size 9; `given` wins, which lets a
 * test break either one.
 */
export function aFile(given: object = {}, bytes: Buffer = Buffer.from('installer')) {
  return {
    url: 'virelo.tar.gz',
    sha512: createHash('sha512').update(bytes).digest('base64'),
    size: bytes.length,
    ...given,
  }
}

/** Signed with this clone's key, whatever it says. */
export function aFeed(signedFields: object = {}) {
  const payload = {
    schema: 1,
    appId: 'bio.morvane.virelo.desktop',
    channel: 'stable',
    platform: 'linux',
    arch: 'x64',
    version: '2.0.0',
    minimumVersion: '0.0.0',
    notes: '更快了',
    files: [aFile()],
    publishedAt: inMs(-dayMs),
    expiresAt: inMs(dayMs),
    ...signedFields,
  }
  // The plain fields repeat the signed ones, as `parseReleaseFeed` demands.
  return { version: payload.version, files: payload.files, signed: releaseKey.sign(payload) }
}

/**
 * `plainFields` is merged after signing, so it can contradict the envelope.
 */
export const aFeedText = (signedFields?: object, plainFields: object = {}) =>
  stringify({ ...aFeed(signedFields), ...plainFields })

export function aRelease(installer?: Buffer, version = '2.0.0'): UpdateRelease {
  const file = aFile({}, installer)
  return { ...file, channel: 'stable', version, notes: '', envelope: aFeed({ version, files: [file] }).signed }
}
