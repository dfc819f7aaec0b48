/*
 * Checks what the change feed answers before it is kept. The schemas test each change by itself,
 * down to whether its path fits its owner, and readAvatarChanges then holds the answer against the
 * paths that were asked.
 */
import * as v from 'valibot'
import { ownAvatarPath } from '../../../common/collaboration/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { isNormalAvatarPath } from './avatar-path.ts'

/**
 * Bounds the leases read back from disk as well as those in an answer.
 */
export const longestLeaseSeconds = 30

/** `revision` is the picture's hash, `none` or `denied`. */
export const avatarChangeSchema = v.pipe(
  v.looseObject({
    path: v.pipe(v.string(), v.check(isNormalAvatarPath)),
    owner: v.pipe(v.string(), v.regex(/^(principal|group)_[0-9a-f]{32}$/)),
    revision: v.pipe(v.string(), v.regex(/^([0-9a-f]{64}|none|denied)$/)),
    available: v.boolean(),
  }),
  v.check(({ path, owner }) => (path === ownAvatarPath ? owner.startsWith('principal_') : path.includes(`/${owner}/`))),
  v.check(({ revision, available }) => available === (revision !== 'none' && revision !== 'denied')),
)

const answerSchema = v.object({
  schema_version: v.literal('vrd.avatar-changes/v1'),
  changes: v.array(avatarChangeSchema),
  lease_seconds: v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(longestLeaseSeconds)),
})

export type AvatarChange = v.InferOutput<typeof avatarChangeSchema>

/** The service may leave out what hasn't changed, but not what the asker has never heard of. */
export function readAvatarChanges(
  answer: unknown,
  askedPaths: string[],
  isKnown: (path: string) => boolean,
): { changes: AvatarChange[]; leaseMs: number } {
  const malformed = () => new DesktopError('AVATAR_CONTRACT', '头像同步响应无效。')
  if (!v.is(answerSchema, answer)) throw malformed()
  const unanswered = new Set(askedPaths)
  // delete returns false for a path that wasn't asked and for one that came twice, so this refuses
  // both.
  if (!answer.changes.every(({ path }) => unanswered.delete(path))) throw malformed()
  // Asked for A and B and told only of A, B must have a version from before.
  if (![...unanswered].every(isKnown)) throw new DesktopError('AVATAR_CONTRACT', '头像版本缺失。')
  return { changes: answer.changes, leaseMs: answer.lease_seconds * 1000 }
}
