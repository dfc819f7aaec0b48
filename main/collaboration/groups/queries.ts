/*
 * Turns queries about research groups into requests to the service and its replies into smaller
 * objects. Each handler builds a path, checking what the caller gave for it, and passes that path
 * with a schema to the injected `read`. The schemas check and reshape in one go: one wrong field
 * refuses the whole reply, and fields that a schema doesn't name are dropped.
 */
import * as v from 'valibot'
import type { ResearchGroupAnswers } from '../../../common/collaboration/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import type { KindHandlers } from '../../core/index.ts'
import { conforming, prefixedId, text } from './contract.ts'

const count = integerFrom(0)
const role = v.picklist(['owner', 'member'])
const cursorSchema = text(2048)
/**
 * Only null gets the substitute name. A missing name is refused, and an empty one stays empty.
 */
const groupName = v.nullable(text(120), '未命名研究群')

/** Checks a record of the service, and keeps of it what `reduce` returns. */
function reduced<Entries extends v.ObjectEntries, Reduced>(
  entries: Entries,
  reduce: (checked: v.InferOutput<v.ObjectSchema<Entries, undefined>>) => Reduced,
) {
  return v.pipe(v.object(entries), v.transform(reduce))
}

/**
 * `kind` fixes the one `schema_version` that is accepted, so a page of messages can't pass for a
 * page of groups. `next_cursor` has to be present even when it is null, and `has_more` needs one
 * that isn't empty, or the caller could not ask for the rest.
 */
function pageOf<Item extends v.GenericSchema>(kind: string, item: Item) {
  return v.pipe(
    v.object({
      schema_version: v.literal(`virelo.collaboration-${kind}-page/v1`),
      items: v.pipe(v.array(item), v.maxLength(100)),
      has_more: v.boolean(),
      next_cursor: v.nullable(cursorSchema),
    }),
    v.check(page => !page.has_more || Boolean(page.next_cursor)),
    v.transform(page => ({ items: page.items, hasMore: page.has_more, cursor: page.next_cursor })),
  )
}

const bootstrap = reduced(
  { principal: v.object({ id: prefixedId('principal') }), groups_enabled: v.boolean() },
  answer => ({ principalId: answer.principal.id, groupsEnabled: answer.groups_enabled }),
)

const group = reduced({ group_id: prefixedId('group'), name: groupName, role, unread_count: count }, item => ({
  id: item.group_id,
  name: item.name,
  role: item.role,
  unread: item.unread_count,
}))

const candidate = reduced({ friendship_id: prefixedId('friendship'), display_name: text(500) }, item => ({
  id: item.friendship_id,
  name: item.display_name,
}))

const member = reduced({ principal_id: prefixedId('principal'), display_name: text(500), role }, item => ({
  id: item.principal_id,
  name: item.display_name,
  role: item.role,
}))

/**
 * The requested id is part of the schema, so an answer about another group is refused.
 * `member_count` is not compared with the list.
 */
const detailOf = (id: string) =>
  reduced(
    {
      group_id: v.literal(id),
      name: groupName,
      member_count: count,
      members_truncated: v.boolean(),
      members: v.pipe(v.array(member), v.maxLength(100)),
    },
    ({ name, member_count, members_truncated, members }) => ({
      id,
      name,
      memberCount: member_count,
      membersTruncated: members_truncated,
      members,
    }),
  )

/**
 * A null body becomes an empty text here, whereas a null body in a comment refuses the page.
 */
const message = reduced(
  {
    message_id: prefixedId('message'),
    sender_principal_id: prefixedId('principal'),
    body: v.nullable(text(), ''),
    message_type: text(64),
    sequence_no: count,
    created_at: text(64),
  },
  item => ({
    id: item.message_id,
    sender: item.sender_principal_id,
    body: item.body,
    kind: item.message_type,
    sequence: item.sequence_no,
    createdAt: item.created_at,
  }),
)

/**
 * A single comment that names another message refuses the whole page.
 */
const commentOn = (messageId: string) =>
  reduced(
    {
      comment_id: prefixedId('comment'),
      message_id: v.literal(messageId),
      author_principal_id: prefixedId('principal'),
      body: text(),
      created_at: text(64),
    },
    item => ({ id: item.comment_id, sender: item.author_principal_id, body: item.body, createdAt: item.created_at }),
  )

/** Reads what lies at a path of the service, checked and reduced by the schema. */
type ReadReply = <Schema extends v.GenericSchema>(path: string, schema: Schema) => Promise<v.InferOutput<Schema>>

export function groupQueries(read: ReadReply): KindHandlers<ResearchGroupAnswers> {
  return {
    bootstrap: () => read('/bootstrap', bootstrap),
    groups: ({ cursor }) => read(paged('/research-groups', cursor), pageOf('research-group', group)),
    candidates: ({ cursor }) =>
      read(paged('/research-group-member-candidates', cursor), pageOf('research-group-member-candidate', candidate)),
    detail({ id }) {
      const groupId = conforming(prefixedId('group'), id)
      return read(`/research-groups/${groupId}`, detailOf(groupId))
    },
    messages({ id, cursor }) {
      // The pattern admits only the prefix and 32 hex digits, so an id such as `../bootstrap`
      // can't lead to another path. It throws before anything is requested.
      const path = `/research-groups/${conforming(prefixedId('group'), id)}/messages`
      return read(paged(path, cursor), pageOf('research-message', message))
    },
    comments({ id, cursor }) {
      const messageId = conforming(prefixedId('message'), id)
      const path = `/research-messages/${messageId}/comments`
      return read(paged(path, cursor), pageOf('research-comment', commentOn(messageId)))
    },
  }
}

function paged(path: string, given: unknown): string {
  const cursor = conforming(v.nullish(cursorSchema), given)
  // Null, an absent cursor and an empty one all ask for the first page. Encoding keeps a cursor in
  // one piece: `a+b` is sent as `&cursor=a%2Bb`.
  return `${path}?page_size=50${cursor ? `&cursor=${encodeURIComponent(cursor)}` : ''}`
}
