/*
 * Describes the shape of the messenger's data as valibot schemas and derives the static types from
 * them, so that check and type can't drift apart. Small field groups are spread into several
 * schemas, so a change to one of them reaches each schema that uses it. Identifiers and the fields
 * that a record can't do without are required, while much else may be null or absent. Keys that a
 * schema doesn't name are dropped from the parsed output.
 */
import * as v from 'valibot'

const text = v.string()
/**
 * Accepts null as well as a missing key and keeps the two apart in the output, so readers have to
 * handle both.
 */
const maybeText = v.nullish(text)
/**
 * `v.number()` already refuses NaN, and `v.finite()` refuses the infinities too.
 */
const maybeNumber = v.nullish(v.pipe(v.number(), v.finite()))
const maybeFlag = v.nullish(v.boolean())

const pageFields = { has_more: maybeFlag, next_cursor: maybeText, watermark: maybeText }
const unreadFields = { unread_available: maybeFlag, unread_total: maybeNumber }

/**
 * The items are checked as one array, so a single faulty item fails the whole page.
 */
export function listPageSchema<Item extends v.GenericSchema>(item: Item) {
  return v.object({ items: v.array(item), ...pageFields, ...unreadFields })
}

const personFields = { principal_id: text, display_name: text, avatar_path: maybeText }

export const friendSchema = v.object({
  friendship_id: text,
  ...personFields,
  remark: maybeText,
  remark_revision: maybeNumber,
  origin: maybeText,
})

/** What a row of the conversation list shows, for a friend and for a group alike. */
const listedFields = {
  remark: maybeText,
  muted: maybeFlag,
  pinned: maybeFlag,
  pin_revision: maybeNumber,
  updated_at: text,
  unread_count: maybeNumber,
  last_read_sequence: maybeNumber,
  last_message: v.nullish(
    v.object({
      message_id: maybeText,
      sequence_no: maybeNumber,
      sender_principal_id: maybeText,
      message_type: maybeText,
      body: maybeText,
      file_name: maybeText,
      created_at: maybeText,
    }),
  ),
}

/**
 * The spread brings `updated_at`, which is required: a conversation without it is refused, whereas
 * one without `last_message` or `unread_count` passes.
 */
export const directConversationSchema = v.object({
  thread_id: text,
  friendship_id: text,
  peer_principal_id: text,
  peer_display_name: text,
  peer_avatar_path: maybeText,
  unread_available: maybeFlag,
  ...listedFields,
})

/**
 * Unlike a direct conversation it has no `unread_available`, so that key would be dropped here.
 */
export const researchGroupSchema = v.object({
  group_id: text,
  name: maybeText,
  role: maybeText,
  owner_principal_id: maybeText,
  avatar_path: maybeText,
  latest_sequence: maybeNumber,
  ...listedFields,
})

const groupMemberSchema = v.object({ membership_id: text, role: maybeText, ...personFields })

/**
 * `members` may be an empty list but not missing. Nothing here compares its length with
 * `member_count`, and `members_truncated` is a separate flag.
 */
export const researchGroupDetailSchema = v.object({
  group_id: text,
  name: maybeText,
  owner_principal_id: text,
  member_count: maybeNumber,
  members_truncated: maybeFlag,
  members: v.array(groupMemberSchema),
})

export const commentSchema = v.object({
  comment_id: text,
  message_id: text,
  author_principal_id: text,
  parent_comment_id: maybeText,
  body: maybeText,
  created_at: text,
})

export const friendRequestSchema = v.object({
  friend_request_id: text,
  peer_display_name: maybeText,
  peer_avatar_path: maybeText,
  created_at: text,
  status: text,
})

export const notificationSchema = v.object({
  notification_id: text,
  notification_type: text,
  resource_id: maybeText,
  created_at: text,
})

export const readCursorSchema = v.object({
  last_read_sequence: maybeNumber,
  unread_count: maybeNumber,
  message_unread_total: maybeNumber,
})

export const unreadSummarySchema = v.object({ available: maybeFlag, message_unread_total: maybeNumber })

const conversationToolsSchema = v.object({
  message_recall: maybeFlag,
  message_pins: maybeFlag,
  preferences: maybeFlag,
  files: maybeFlag,
  history_search: maybeFlag,
  delete_friend: maybeFlag,
})

/**
 * `principal` and `friends` must be there. The lists under `v.optional` may be left out but not be
 * null, unlike the pages and flags under `v.nullish`. A faulty friend, conversation or request
 * fails the whole bootstrap.
 */
export const bootstrapSchema = v.object({
  principal: v.object({ id: text, display_name: maybeText, avatar_path: maybeText }),
  friends: v.array(friendSchema),
  friend_page: v.nullish(v.object(pageFields)),
  conversations: v.optional(v.array(directConversationSchema)),
  conversation_page: v.nullish(v.object(pageFields)),
  incoming_requests: v.optional(v.array(friendRequestSchema)),
  outgoing_requests: v.optional(v.array(friendRequestSchema)),
  outgoing_request_page: v.nullish(v.object(pageFields)),
  ...unreadFields,
  groups_enabled: maybeFlag,
  notifications_enabled: maybeFlag,
  official_stickers: maybeFlag,
  composed_messages: maybeFlag,
  message_pagination: maybeFlag,
  conversation_tools: v.nullish(conversationToolsSchema),
  /** Checked by those who read them, so that a fault in one of them doesn't close the messenger. */
  sharing_capabilities: v.optional(v.unknown()),
  feedback_contact: v.optional(v.unknown()),
})

/**
 * Written by hand because it is generic over its item. It has the page fields of `listPageSchema`
 * but not the unread ones, so code that needs those must use the schema's own output type.
 */
export interface ListPage<Item> {
  items: Item[]
  has_more?: boolean | null
  next_cursor?: string | null
  watermark?: string | null
}

/**
 * These are the types after parsing: a `maybeText` field is a string, null or undefined.
 */
export type CollaborationFriend = v.InferOutput<typeof friendSchema>
export type DirectConversation = v.InferOutput<typeof directConversationSchema>
export type ResearchGroup = v.InferOutput<typeof researchGroupSchema>
export type ResearchGroupDetail = v.InferOutput<typeof researchGroupDetailSchema>
export type GroupMember = v.InferOutput<typeof groupMemberSchema>
export type ResearchComment = v.InferOutput<typeof commentSchema>
export type FriendRequest = v.InferOutput<typeof friendRequestSchema>
export type CollaborationNotification = v.InferOutput<typeof notificationSchema>
export type CollaborationBootstrap = v.InferOutput<typeof bootstrapSchema>
