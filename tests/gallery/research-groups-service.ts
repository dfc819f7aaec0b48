/*
 * Plays the collaboration service for the gallery, from a handful of groups held in memory. A
 * request enters through the fake desktop's bridge, is matched to a group by its path, and leaves
 * as JSON bytes with status 200. Pinning changes the group objects themselves, so later reads show
 * it, and so does a second fake served from the same module.
 */
import type { BusinessRequest } from '../../common/account/index.ts'
import type { CollaborationBootstrap, ResearchGroup } from '../../common/collaboration/index.ts'
import { aMessage } from '../../common/collaboration/records.fixture.ts'
import { DesktopError } from '../../common/errors/index.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { FakeDesktop } from '../support/window/fake-desktop.ts'

export const sampleBootstrap: CollaborationBootstrap = {
  principal: { id: 'me', display_name: '林知远' },
  friends: [],
  groups_enabled: true,
  message_pagination: true,
}

const members = [
  { membership_id: 'a', principal_id: 'anna', display_name: '周晴', role: 'owner' },
  { membership_id: 'b', principal_id: 'me', display_name: '林知远', role: 'member' },
]

/**
 * Covers a group with unread messages, a plain one, and one with neither name nor message.
 */
const groups = [
  aGroup('liver', '肝脏代谢组', 'M07 那条带我重跑了一次', { unread_count: 120 }),
  aGroup('fish', '斑马鱼成像群', '共聚焦周四下午空出来了'),
  aGroup('empty', null),
]

/**
 * `more` is spread before last_message, so it can replace the pin fields but never the message
 * made from body.
 */
function aGroup(group_id: string, name: string | null, body?: string, more?: Partial<ResearchGroup>) {
  const last_message = body ? aMessage(1, { body }) : null
  return {
    group_id,
    name,
    updated_at: last_message?.created_at ?? '',
    pinned: false,
    pin_revision: 0,
    ...more,
    last_message,
  }
}

const pinOf = ({ group_id, pinned, pin_revision }: ResearchGroup) => ({
  conversation_id: group_id,
  pinned,
  revision: pin_revision,
})

type MessagesOf = (group: ResearchGroup) => NonNullable<ResearchGroup['last_message']>[]

const onlyTheLast: MessagesOf = ({ last_message }) => (last_message ? [last_message] : [])

function answer({ method, path, body }: BusinessRequest, messagesOf: MessagesOf): unknown {
  // The path is relative and URL needs a base; the host is never read.
  const { pathname, searchParams } = new URL(path, 'http://gallery.invalid')
  // A group is found by its id as a whole path segment, so a path ending in /liver/pin gives the
  // group 'liver' with subject 'pin'.
  const group = groups.find(({ group_id }) => pathname.split('/').includes(group_id))
  const messages = group ? messagesOf(group) : []
  const subject = pathname.split('/').at(-1)
  if (group && method === 'PUT') {
    // Nothing but a literal true pins; a missing or different value unpins.
    group.pinned = fieldsOf(body).pinned === true
    // Counts up on each PUT, even when the pin stays as it was: two in a row take a new group from
    // 0 to 2.
    group.pin_revision = (group.pin_revision ?? 0) + 1
    return pinOf(group)
  }
  // Must follow the PUT branch, which is the one write accepted.
  if (method !== 'GET') throw new DesktopError('NOT_IMPLEMENTED', '示例页面只能置顶，不能写入其他内容。')
  if (subject === 'research-groups')
    return { items: groups.filter(({ name }) => (name ?? '').includes(searchParams.get('query') ?? '')) }
  if (!group) return { items: [] }
  if (subject === 'pin') return pinOf(group)
  // With onlyTheLast this is 1 for 'liver' and 0 for 'empty'.
  if (subject === 'messages') return { items: messages, next_since_sequence: messages.length }
  if (subject === 'metadata')
    return { items: messages.map(({ message_id }) => ({ message_id, discussion_count: 0, reply: null })) }
  return { ...group, owner_principal_id: 'anna', member_count: members.length, members }
}

/** Three groups that can be read and pinned. */
export function serveResearchGroups(fake: FakeDesktop, messagesOf = onlyTheLast): FakeDesktop {
  return fake
    .answer('vrd:desktop-presence', () => ({
      phase: 'running' as const,
      visible: true,
      minimized: false,
      focused: true,
    }))
    .answer('vrd:collaboration-view', () => [])
    .answer('vrd:business-request', request => {
      // A DesktopError from answer leaves the handler here, before there is a response, so it is
      // not wrapped in a 200.
      const bytes = new TextEncoder().encode(JSON.stringify(answer(request, messagesOf)))
      return { status: 200, contentType: 'application/json', bytes, requestId: 'gallery' }
    })
}
