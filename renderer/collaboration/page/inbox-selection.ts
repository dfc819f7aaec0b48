import * as v from 'valibot'
import { type CollaborationFriend, friendSchema } from '../../../common/collaboration/index.ts'
import { forgetPlanJump, readPlanJump } from '../../base/index.ts'

export const selectionKey = 'collaboration-inbox-selection'

export type Workspace = 'direct' | 'groups' | 'notifications'

/** Each workspace keeps its choice while another is shown. */
export interface Selection {
  workspace: Workspace
  friend?: CollaborationFriend
  /** Empty until the friend has been written to. */
  threadId: string
  groupId: string
}

const idOf = (prefix: string) => v.pipe(v.string(), v.regex(new RegExp(`^${prefix}_[a-f0-9]{32}$`)))

const storedSchema = v.variant('kind', [
  v.object({
    kind: v.literal('direct'),
    threadId: idOf('direct_thread'),
    friend: v.object({ ...friendSchema.entries, friendship_id: idOf('friendship') }),
  }),
  v.object({ kind: v.literal('group'), id: idOf('group') }),
  v.object({ kind: v.literal('notifications') }),
])

type InboxSelection = v.InferOutput<typeof storedSchema>

/** Null forgets the stored one. A friend who has no conversation yet leaves it as it is. */
export function toStored({ workspace, friend, threadId, groupId }: Selection): InboxSelection | null | undefined {
  if (workspace === 'groups') return { kind: 'group', id: groupId }
  if (workspace === 'notifications') return { kind: 'notifications' }
  if (!friend) return null
  return threadId ? { kind: 'direct', threadId, friend } : undefined
}

export function fromStored(stored: unknown): Partial<Selection> {
  if (!v.is(storedSchema, stored)) return {}
  if (stored.kind === 'direct') return { workspace: 'direct', friend: stored.friend, threadId: stored.threadId }
  return stored.kind === 'group' ? { workspace: 'groups', groupId: stored.id } : { workspace: 'notifications' }
}

/** What a plan has asked to open. A contact who isn't among the friends yet stays asked for. */
export function takePlanJump(
  friends: CollaborationFriend[],
): { groupId: string } | { friend: CollaborationFriend } | undefined {
  const { kind, ref } = readPlanJump()
  const friend = kind === 'contact' ? friends.find(({ principal_id }) => principal_id === ref) : undefined
  const jump = kind === 'group' && typeof ref === 'string' ? { groupId: ref } : friend && { friend }
  if (jump) forgetPlanJump()
  return jump
}
