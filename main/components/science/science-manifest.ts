/*
 * Decides whether a signed manifest may be used by this application on this system. The envelope
 * is verified first, then the content is checked against the schema, and last against the
 * application's version, the platform and the download address. A failure in the last two steps
 * gives one and the same refusal, without the reason.
 */
import satisfies from 'semver/functions/satisfies.js'
import valid from 'semver/functions/valid.js'
import * as v from 'valibot'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { type EnvelopeUse, refusalFor, verifyEnvelope } from '../signed-envelope.ts'
import { isSupported, sha256Pattern, type Trust } from '../target.ts'

export const manifestLimit = 2_000_000

const scienceUse: EnvelopeUse = {
  payloadLimit: manifestLimit,
  checksShape: false,
  code: 'SCIENCE_SIGNATURE',
  message: '计算环境清单无效或与当前应用不兼容。',
}

const size = integerFrom(1)

const manifestSchema = v.object({
  schema: v.literal(1),
  id: v.literal('science-base'),
  platform: v.string(),
  arch: v.string(),
  // The library would also take a leading "v" and blanks, and the version names a folder.
  version: v.pipe(
    v.string(),
    v.regex(/^\d\S*$/),
    v.check(version => valid(version) !== null),
  ),
  appRange: v.string(),
  bytes: size,
  installedBytes: size,
  sha256: v.pipe(v.string(), v.regex(sha256Pattern)),
  file: v.pipe(v.string(), v.regex(/^[\w.-]+\.tar$/)),
  packages: v.pipe(v.array(v.unknown()), v.minLength(1)),
  python: v.string(),
  rscript: v.string(),
  url: v.string(),
})

export type ScienceManifest = v.InferOutput<typeof manifestSchema>

/**
 * The path is absolute, so it replaces any path in `downloadHost`. Its final slash matters for the
 * prefix test: a sibling such as `science-base-2/` doesn't match.
 */
export function scienceEnvironmentBaseUrl(downloadHost: string): string {
  return new URL('/updates/vrd/environments/science-base/', downloadHost).href
}

export function verifyScienceManifest(envelope: unknown, appVersion: string, trust: Trust): ScienceManifest {
  const manifest = verifyEnvelope(envelope, trust.keys, scienceUse)
  // `v.is` only tests, so the object is returned as it was signed, with any fields that the schema
  // doesn't name.
  if (v.is(manifestSchema, manifest) && fits(manifest, appVersion, trust)) return manifest
  throw refusalFor(scienceUse)
}

function fits(manifest: ScienceManifest, appVersion: string, trust: Trust): boolean {
  // These paths are later joined to the deployment's folder and run as programs, so a manifest
  // must name exactly these.
  const [python, rscript] =
    trust.platform === 'win32'
      ? ['env/python.exe', 'env/lib/R/bin/x64/Rscript.exe']
      : ['env/bin/python', 'env/bin/Rscript']
  // Without `includePrerelease`, an application at 1.2.0-beta.1 would not satisfy ">=1.0.0".
  return (
    manifest.platform === trust.platform &&
    manifest.arch === trust.arch &&
    isSupported(trust) &&
    satisfies(appVersion, manifest.appRange, { includePrerelease: true }) &&
    manifest.installedBytes >= manifest.bytes &&
    manifest.python === python &&
    manifest.rscript === rscript &&
    isArchiveAddress(manifest, scienceEnvironmentBaseUrl(trust.downloadHost))
  )
}

function isArchiveAddress({ url, file }: ScienceManifest, base: string): boolean {
  try {
    // The base holds no credentials, so neither does an address that begins with it.
    const { href, pathname } = new URL(url)
    // Parsing resolves a plain ".." but leaves "%2F" alone. "..%2Fx/base.tar" still begins with
    // the base, and only decoding shows its ".." segment. A malformed escape such as "%E0" throws
    // and is refused below.
    const climbs = decodeURIComponent(pathname).split('/').includes('..')
    return href.startsWith(base) && !/[?#]/.test(href) && !climbs && pathname.endsWith(`/${file}`)
  } catch {
    return false
  }
}
