/*
 * Defines and checks the data that enters the image reference cache. A request's shape is checked
 * on arrival, and the provider's upload record only when it is committed. Either failure gives the
 * same error code, without naming the broken rule.
 */
import * as v from 'valibot'
import { imageReferenceLimits } from '../../../common/image-reference-limits.ts'
import { MiB } from '../../../lib/pure/sizes.ts'

const clockSkewSeconds = 60

const whole = (least: number, most = Number.MAX_SAFE_INTEGER) =>
  v.pipe(v.number(), v.safeInteger(), v.minValue(least), v.maxValue(most))

const descriptorSchema = v.strictObject({
  sha256: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
  bytes: whole(1, 64 * MiB),
  mime: v.picklist(['image/png', 'image/jpeg', 'image/webp', 'image/gif']),
  width: whole(1, 8192),
  height: whole(1, 8192),
  preparationVersion: v.literal('v1'),
})

const uploadSchema = v.strictObject({
  fileId: v.pipe(v.string(), v.regex(/^file-api-[A-Za-z0-9_-]{1,180}$/)),
  createdAt: whole(0),
  expiresAt: whole(0),
})

/**
 * The last three fields stay unknown at this stage. The cache compares the lease and file id with
 * what it holds, and the reference gets its own validation. Any other field is refused.
 */
const requestSchema = v.strictObject({
  operation: v.picklist(['acquire', 'commit', 'invalidate', 'release']),
  image: descriptorSchema,
  lease: v.optional(v.unknown()),
  reference: v.optional(v.unknown()),
  fileId: v.optional(v.unknown()),
})

export type ImageDescriptor = v.InferOutput<typeof descriptorSchema>
export type ImageReferenceRequest = v.InferOutput<typeof requestSchema>

/** An image that a provider holds. Times are seconds since the epoch. */
export type ProviderImageReference = v.InferOutput<typeof uploadSchema> & ImageDescriptor

export function parseImageReferenceRequest(value: unknown): ImageReferenceRequest {
  if (!v.is(requestSchema, value)) throw new Error('IMAGE_REF_INVALID')
  return value
}

export function validateImageReference(upload: unknown, image: ImageDescriptor, nowMs: number): ProviderImageReference {
  // Allows for clocks that differ by a minute. At second 1000 the bound is 1060: a creation time
  // of 1060 still passes, while an expiry of 1060 is already too early.
  const soon = nowMs / 1000 + clockSkewSeconds
  const isValid =
    v.is(uploadSchema, upload) &&
    upload.createdAt <= soon &&
    upload.expiresAt > soon &&
    upload.expiresAt - upload.createdAt <= imageReferenceLimits.maxLifetimeSeconds
  if (!isValid) throw new Error('IMAGE_REF_INVALID')
  return { ...upload, ...image }
}
