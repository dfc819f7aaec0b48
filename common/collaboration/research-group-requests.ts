export type ResearchGroupQuery =
  | { kind: 'bootstrap' }
  | { kind: 'groups' | 'candidates'; cursor?: string }
  | { kind: 'detail'; id: string }
  | { kind: 'messages' | 'comments'; id: string; cursor?: string }

interface ResearchGroupPage<Item> {
  items: Item[]
  hasMore: boolean
  /** Of the next page. */
  cursor: string | null
}

interface ResearchGroupMember {
  id: string
  name: string
  role: 'owner' | 'member'
}

interface ResearchGroupComment {
  id: string
  /** The author's principal id. */
  sender: string
  body: string
  createdAt: string
}

export interface ResearchGroupAnswers {
  bootstrap: { principalId: string; groupsEnabled: boolean }
  groups: ResearchGroupPage<ResearchGroupMember & { unread: number }>
  /** Friends who may be invited, by friendship id. */
  candidates: ResearchGroupPage<{ id: string; name: string }>
  detail: { id: string; name: string; memberCount: number; membersTruncated: boolean; members: ResearchGroupMember[] }
  messages: ResearchGroupPage<ResearchGroupComment & { kind: string; sequence: number }>
  comments: ResearchGroupPage<ResearchGroupComment>
}

/** The group to be created, a group to write to, or a message to comment on. */
export type ResearchGroupTarget = { kind: 'create'; id: 'new' } | { kind: 'group' | 'comment'; id: string }

export interface ResearchGroupDraft {
  /** For a group to be created, its name. */
  body: string
  /** Friendship ids. Only a group to be created has any. */
  memberIds: string[]
  /** The idempotency key. Every save makes a new one. */
  key: string
  /** From the start of a send until the service confirms it. */
  pending: boolean
}

export interface ResearchGroupDraftRequest {
  target: ResearchGroupTarget
  save?: { body: string; memberIds?: string[] }
}

export interface ResearchGroupSendRequest {
  target: ResearchGroupTarget
  key: string
}

export interface ResearchGroupReceipt {
  /** Of the group, message or comment that was made. */
  id: string
  draft: ResearchGroupDraft
}
