/*
 * Brings policies and announcements, from the service or from the cache, into the shapes that the
 * application uses. A policy answer is compared with its own hash before it is normalized. Fields
 * of the wrong type fall back to a default or `undefined`, and an announcement that lacks a usable
 * id, revision or presentation is dropped without harm to the others.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  type Announcement,
  defaultReleasePolicy,
  presentations,
  type ReleasePolicy,
} from '../../../common/updates/index.ts'
import { fieldsOf, isIntegerBetween, isRecord, oneOf } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'
import { sha256Hex } from '../../../lib/sha256.ts'

/** It blocks nothing: a service that is away must not lock anybody out. */
export const unknownReleasePolicy: ReleasePolicy = { ...defaultReleasePolicy, state: 'unknown' }

export function readPolicyAnswer(answer: unknown): ReleasePolicy {
  const { policy_hash: hash, ...hashed } = fieldsOf(answer)
  // The hash covers the whole answer but itself, so it is computed before normalizing drops the
  // fields that aren't known here.
  if (typeof hash === 'string' && sha256Hex(canonicalJson(hashed)) !== hash) {
    throw new DesktopError('NOTICE_CONTRACT', '版本策略校验失败。')
  }
  const policy = normalizeReleasePolicy(hashed.policy)
  // The policy's own expiry goes before the one around it, but for the hash it is the other way
  // round.
  return {
    ...policy,
    expires_at: policy.expires_at || (textOf(hashed.expires_at) ?? null),
    payload_hash: textOf(hash) ?? policy.payload_hash,
  }
}

export function normalizeReleasePolicy(policy: unknown): ReleasePolicy {
  if (!isRecord(policy)) return unknownReleasePolicy
  const state = oneOf(policy.state, ['allowed', 'warning', 'blocked']) ?? 'unknown'
  // A text such as "7" becomes 7, while a missing revision becomes NaN and ends as `undefined`.
  const revision = Number(policy.policy_revision)
  // A block implies a required update even if the service says `false`. Otherwise just a literal
  // `true` counts.
  return {
    state,
    update_required: policy.update_required === true || state === 'blocked',
    min_supported_version: textOf(policy.min_supported_version),
    target_version: textOf(policy.target_version),
    latest_version: textOf(policy.latest_version),
    manifest_channel: textOf(policy.manifest_channel),
    reason: textOf(policy.reason, 500),
    expires_at: textOf(policy.expires_at) ?? null,
    policy_revision: Number.isSafeInteger(revision) ? revision : undefined,
    payload_hash: textOf(policy.payload_hash, 128),
  }
}

export function normalizeAnnouncements(items: unknown): Announcement[] {
  return Array.isArray(items) ? items.flatMap(item => normalizeAnnouncement(fieldsOf(item)) ?? []) : []
}

function normalizeAnnouncement(item: Record<string, unknown>): Announcement | undefined {
  const id = Number(item.id)
  // A missing revision, or 0, counts as the first.
  const revision = Number(item.revision || 1)
  // A missing presentation means the quiet inbox, but one that is unknown here drops the item
  // below.
  const presentation = oneOf(item.presentation ?? 'inbox_only', presentations)
  if (!isIntegerBetween(id, 1) || !isIntegerBetween(revision, 1) || !presentation) return undefined
  const cta = fieldsOf(item.cta)
  return {
    id,
    revision,
    presentation,
    kind: textOf(item.kind) ?? 'notice',
    locale: textOf(item.locale) ?? '',
    title: textOf(item.title, 255) ?? '',
    summary: textOf(item.summary, 1000) ?? '',
    content_markdown: textOf(item.content_markdown, 100_000) ?? '',
    cta: {
      kind: oneOf(cta.kind, ['deep_link', 'url']),
      label: textOf(cta.label, 80),
      value: textOf(cta.value, 2000),
    },
    published_at: textOf(item.published_at) ?? null,
    expire_at: textOf(item.expire_at) ?? null,
    receipt_state: textOf(item.receipt_state) ?? 'unseen',
  }
}

/** Written by hand, since an object would put keys that look like numbers first. */
function canonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join(',')}]`
  if (!isRecord(value)) return JSON.stringify(value)
  // Keys are sorted as text at every depth: `{ b: 1, a: [2] }` gives `{"a":[2],"b":1}`, and "10"
  // comes before "9". Both sides must write the same bytes, or the hashes differ.
  const members = Object.keys(value)
    .sort()
    .map(key => `${JSON.stringify(key)}:${canonicalJson(value[key])}`)
  return `{${members.join(',')}}`
}

/**
 * Other types aren't converted, so a number in a text field counts as missing.
 */
function textOf(value: unknown, maxLength = Number.POSITIVE_INFINITY): string | undefined {
  return typeof value === 'string' ? cutText(value, maxLength) : undefined
}
