/*
 * Holds the rules for research group drafts, without touching a file or sending anything. A
 * caller's target has to pass `parseTarget` first, because naming a draft and planning its request
 * put the id into a string unchecked. Every accepted edit gives the draft a new key, and a pending
 * draft takes no edit, so a key that was sent keeps standing for the same words.
 */
import * as v from 'valibot'
import type { ResearchGroupDraft, ResearchGroupTarget } from '../../../common/collaboration/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { conforming, prefixedId, record, text } from './contract.ts'

export const maxDrafts = 128
const maxMembers = 99

const memberIdsSchema = v.pipe(v.array(prefixedId('friendship')), v.maxLength(maxMembers))

const draftSchema = v.object({
  body: text(),
  memberIds: memberIdsSchema,
  key: v.pipe(v.string(), v.regex(/^vrd-[a-f0-9-]{36}$/)),
  pending: v.boolean(),
})

/** By the kind and the id of their targets. */
export type ResearchGroupDrafts = Record<string, ResearchGroupDraft>

export function parseDrafts(stored: unknown): ResearchGroupDrafts {
  // `record` comes first because `v.record` alone would take a stored `[]` for a file without
  // drafts.
  return conforming(v.pipe(record, v.record(v.string(), draftSchema), v.maxEntries(maxDrafts)), stored)
}

export function parseTarget(target: unknown): ResearchGroupTarget {
  const { kind, id } = fieldsOf(target)
  if (kind === 'create' && id === 'new') return { kind, id }
  if (kind === 'group' && v.is(prefixedId('group'), id)) return { kind, id }
  if (kind === 'comment' && v.is(prefixedId('message'), id)) return { kind, id }
  throw invalidInput('无效的协作目标。')
}

export const draftNameOf = ({ kind, id }: ResearchGroupTarget) => `${kind}:${id}`

export function emptyDraft(): ResearchGroupDraft {
  return { body: '', memberIds: [], key: `vrd-${newId()}`, pending: false }
}

/** A pending draft may have arrived: with other words it would need another key, and could arrive twice. */
export function editedDraft(
  target: ResearchGroupTarget,
  current: ResearchGroupDraft,
  save: unknown,
): ResearchGroupDraft {
  if (current.pending) throw new DesktopError('SEND_UNCERTAIN', '上次提交尚未确认，请保持原文并重试确认。')
  const { body: givenBody, memberIds: members = [] } = conforming(record, save)
  const body = conforming(target.kind === 'create' ? text(120) : text(), givenBody)
  // Repeated members show in the size of the set: two equal ids make a set of 1 against a length
  // of 2. Leaving out `memberIds` means no members, but null is refused here.
  if (!Array.isArray(members) || members.length > maxMembers || new Set(members).size < members.length) {
    throw invalidInput('请选择有效成员。')
  }
  const memberIds = conforming(memberIdsSchema, members)
  if (target.kind !== 'create' && memberIds.length > 0) throw invalidInput('文本草稿不支持更改成员。')
  // Even a save with unchanged words gets a new key, so a key handed out before it can no longer
  // send.
  return { ...emptyDraft(), body, memberIds }
}

/** The request that a draft is sent as, and what its reply names the result by. */
export function planSend({ kind, id }: ResearchGroupTarget, { body, memberIds }: ResearchGroupDraft) {
  const unmentioned = { body, mentioned_principal_ids: [] }
  const plans = {
    create: { path: '/research-groups', body: { name: body, member_friendship_ids: memberIds }, makes: 'group' },
    group: {
      path: `/research-groups/${id}/messages`,
      body: { message_type: 'text', object_refs: [], ...unmentioned },
      makes: 'message',
    },
    comment: {
      path: `/research-messages/${id}/comments`,
      body: { parent_comment_id: null, ...unmentioned },
      makes: 'comment',
    },
  } as const
  return plans[kind]
}
