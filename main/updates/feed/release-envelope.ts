/*
 * Decides whether a signed release may be offered to this installation. The signature is checked
 * first, and only the payload that comes out of it is read: its shape, whom it is meant for, its
 * dates and last the oldest version that may update by itself. `files` and `windowsTrust` are
 * passed on without a look at their content.
 */
import lt from 'semver/functions/lt.js'
import valid from 'semver/functions/valid.js'
import * as v from 'valibot'
import type { TrustedKeys } from '../../../common/build.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { type EnvelopeUse, refusalFor, verifyEnvelope } from '../../components/index.ts'
import type { UpdateTarget } from './feed-address.ts'

/** Who is about to install the release. */
export interface Recipient extends UpdateTarget {
  channel: string
  runningVersion: string
  keys: TrustedKeys
}

const releaseUse: EnvelopeUse = {
  payloadLimit: 200_000,
  checksShape: true,
  code: 'RELEASE_SIGNATURE',
  message: '更新发布签名无效，未下载或安装。',
}

/**
 * Allows for a local clock that is behind, and only for the publishing date; the expiry gets no
 * such grace.
 */
const clockToleranceMs = 5 * 60_000
const longestLifeMs = 90 * 24 * 60 * 60_000

export const isVersion = (value: unknown): value is string => typeof value === 'string' && valid(value) !== null

/**
 * The dates are `unknown` here so that a missing or odd one is reported as an expired release and
 * not as a bad signature.
 */
const payloadSchema = v.object({
  schema: v.literal(1),
  appId: v.literal('bio.morvane.virelo.desktop'),
  channel: v.string(),
  platform: v.string(),
  arch: v.string(),
  version: v.custom<string>(isVersion),
  minimumVersion: v.custom<string>(isVersion),
  notes: v.pipe(v.string(), v.maxLength(12_000)),
  files: v.array(v.unknown()),
  publishedAt: v.optional(v.unknown()),
  expiresAt: v.optional(v.unknown()),
  /** How a Windows installer asks to be trusted, where the release's signature isn't meant to be enough. */
  windowsTrust: v.optional(v.unknown()),
})

export type ReleasePayload = v.InferOutput<typeof payloadSchema>

export function verifyReleaseEnvelope(envelope: unknown, recipient: Recipient, now: number): ReleasePayload {
  const parsed = v.safeParse(payloadSchema, verifyEnvelope(envelope, recipient.keys, releaseUse))
  // A release for another channel, platform or processor gets the same refusal as a bad signature.
  if (!parsed.success || !isMeantFor(parsed.output, recipient)) throw refusalFor(releaseUse)
  const payload = parsed.output
  if (!isInForce(payload, now)) {
    throw new DesktopError('RELEASE_EXPIRED', '更新清单已过期或时间无效，请稍后重新检查。')
  }
  // By semver's order, in which a prerelease comes before its release: 1.0.0-beta.9 is too old for
  // a minimum of 1.0.0.
  if (lt(recipient.runningVersion, payload.minimumVersion)) {
    throw new DesktopError('MANUAL_UPGRADE_REQUIRED', '此版本需要通过下载页面手动升级。')
  }
  return payload
}

function isMeantFor(payload: ReleasePayload, recipient: Recipient): boolean {
  const shared = ['channel', 'platform', 'arch'] as const
  // `lt` throws on a text that is no version, so the running version is checked before it gets
  // there.
  return shared.every(key => payload[key] === recipient[key]) && isVersion(recipient.runningVersion)
}

/** The expiry keeps a host from serving an old release, with its old faults, for ever. */
function isInForce({ publishedAt, expiresAt }: ReleasePayload, now: number): boolean {
  // A date that is missing or can't be parsed is NaN. Every comparison with NaN is false, so such
  // a release is never in force.
  const published = instantOf(publishedAt)
  const expires = instantOf(expiresAt)
  return (
    published <= now + clockToleranceMs && expires > Math.max(now, published) && expires - published <= longestLifeMs
  )
}

const instantOf = (text: unknown) => (typeof text === 'string' ? Date.parse(text) : Number.NaN)
