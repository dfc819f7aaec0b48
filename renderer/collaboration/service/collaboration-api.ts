/*
 * Turns each operation of the collaboration service into one request. Reads go through `list` or
 * `readService` and most writes through `post`, which add the common root and check the answer
 * against a schema. Deletions and files use the request client directly, because their paths or
 * answers don't fit that way. No state is kept here: a caller that wants a retry to count as the
 * same operation has to hold on to the key and pass it again.
 */
import * as v from 'valibot'
import type { ConversationRef } from '../../../common/account/index.ts'
import {
  bootstrapSchema,
  type CollaborationMessage,
  commentSchema,
  directConversationSchema,
  friendRequestSchema,
  friendSchema,
  listPageSchema,
  messagePageSchema,
  messageSchema,
  notificationSchema,
  readCursorSchema,
  researchGroupDetailSchema,
  researchGroupSchema,
  unreadSummarySchema,
} from '../../../common/collaboration/index.ts'
import { DesktopRequestClient } from '../../base/index.ts'
import {
  checked,
  collaborationKey,
  collaborationPageQuery,
  collaborationRoot,
  conversationFeaturesPath,
  formOf,
  type PageQuery,
  type ReadOptions,
  readService,
  type WriteOptions,
  writeService,
} from './requests.ts'

/** The newest page when it names neither. */
export interface MessageQuery {
  /**
   * Null, undefined and empty text all leave the cursor out of the query.
   */
  cursor?: string | null
  /**
   * Zero is a real value here and is sent. Only undefined leaves the field out.
   */
  sinceSequence?: number
}

/**
 * The methods take `replyTo` out before passing the rest on, so it ends up in the body and not
 * among the request options.
 */
interface SendOptions extends WriteOptions {
  replyTo?: string
}

type FilePaths = Pick<CollaborationMessage, 'content_path' | 'preview_path' | 'download_path' | 'save_path'>

/**
 * For answers whose content nobody uses. It accepts any value, so such a write can't fail on the
 * form of its answer.
 */
const unread = v.unknown()
/**
 * The list may be absent, which is why its readers fall back to an empty array.
 */
const messageListSchema = v.object({ items: v.optional(v.array(messageSchema)) })
/**
 * An upload answers with the message wrapped in an object, which the upload methods unwrap.
 */
const sentFileSchema = v.object({ message: messageSchema })

/**
 * Builds the schema once and returns the function that reads a page. For `/friends` with the query
 * ' li ' it asks for `/friends?page_size=50&query=li`.
 */
function list<Item extends v.GenericSchema>(item: Item, path: string) {
  const schema = listPageSchema(item)
  return (query?: PageQuery, signal?: AbortSignal) =>
    readService(schema, `${path}?${collaborationPageQuery(query)}`, { signal })
}

/**
 * Adds no key of its own. Calls without options therefore go out with no idempotency key.
 */
function post<Schema extends v.GenericSchema>(schema: Schema, path: string, body?: unknown, options?: WriteOptions) {
  return writeService(schema, 'post', path, body, options)
}

/**
 * The key is set after the spread, so an undefined `key` in the options is replaced too. With `{
 * key: 'k' }` the result keeps 'k'; without one, the purpose 'friend' gives 'friend-' and a new
 * id.
 */
const keyed = (purpose: string, options?: WriteOptions) => ({
  ...options,
  key: options?.key ?? collaborationKey(purpose),
})
/**
 * Begins with `&` and so must follow a query that isn't empty. `collaborationPageQuery` ensures
 * that, as it includes the page size. The number 0 gives `&since_sequence=0`.
 */
const since = (sequence: number | undefined) => (sequence === undefined ? '' : `&since_sequence=${sequence}`)
const group = (groupId: string) => `/research-groups/${groupId}`
const direct = (threadId: string) => `/direct-conversations/${threadId}`

/**
 * Takes a leading `/api` off only where another slash follows: `/api/v1/x` becomes `/v1/x`, but
 * `/apiary/x` stays as it is. A missing or empty path throws before any request is made.
 */
function filePath(path: string | null | undefined, use: 'preview' | 'download' | 'save'): string {
  if (!path) throw new Error(`File ${use} path is unavailable`)
  return path.replace(/^\/api(?=\/)/, '')
}

/**
 * Being async, it turns the error for a missing path into a rejected promise, so callers have one
 * way to handle failures. The blob passes no schema.
 */
async function readFile(path: string | null | undefined, use: 'preview' | 'download', signal?: AbortSignal) {
  return DesktopRequestClient.get(filePath(path, use), { responseType: 'blob', signal })
}

/** One function for each operation of the collaboration service. Every answer that is read has been checked. */
export const CollaborationApi = {
  bootstrap: (options?: ReadOptions) => readService(bootstrapSchema, '/bootstrap', options),
  unreadSummary: (signal?: AbortSignal) => readService(unreadSummarySchema, '/unread-summary', { signal }),
  notifications: list(notificationSchema, '/notifications'),

  friends: list(friendSchema, '/friends'),
  // This goes past `writeService`, so the root and the key's header are added by hand. The key is
  // required, and the caller decides when a call is a repeat.
  deleteFriend: (friendshipId: string, key: string) =>
    DesktopRequestClient.delete(`${collaborationRoot}/friends/${friendshipId}`, {
      headers: { 'Idempotency-Key': key },
    }),
  friendRequests: list(friendRequestSchema, '/friend-requests'),
  sendFriendRequest: (phone: string, options?: WriteOptions) =>
    post(unread, '/friend-requests', { contact_type: 'phone', contact_value: phone }, keyed('friend', options)),
  // The action names both the path and the key's purpose. Callers can't pass a key, so each call
  // counts as a new operation.
  answerFriendRequest: (requestId: string, action: 'accept' | 'reject') =>
    post(unread, `/friend-requests/${requestId}/${action}`, {}, keyed(`friend-${action}`)),

  directConversations: list(directConversationSchema, '/direct-conversations'),
  openDirectConversation: (friendshipId: string, options?: WriteOptions) =>
    post(directConversationSchema, '/direct-conversations', { friendship_id: friendshipId }, keyed('thread', options)),
  // With the cursor 'c' and the sequence 12 the query is
  // `page_size=50&cursor=c&since_sequence=12`.
  directMessages(threadId: string, { cursor, sinceSequence }: MessageQuery, signal?: AbortSignal) {
    const query = collaborationPageQuery({ cursor }) + since(sinceSequence)
    return readService(messagePageSchema, `${direct(threadId)}/messages?${query}`, { signal })
  },
  // Sends no paging fields, so the service chooses how many messages come. The answer's paging
  // fields aren't checked either, only its items.
  async latestDirectMessages(threadId: string, signal?: AbortSignal) {
    return (await readService(messageListSchema, `${direct(threadId)}/messages`, { signal })).items ?? []
  },
  markDirectRead: (threadId: string, messageId: string) =>
    post(readCursorSchema, `${direct(threadId)}/read-cursor`, { message_id: messageId }),
  sendDirectMessage: (threadId: string, body: string, { replyTo, ...options }: SendOptions = {}) =>
    post(
      messageSchema,
      `${direct(threadId)}/messages`,
      { body, reply_to_message_id: replyTo },
      keyed('message', options),
    ),
  // `allow_forward` is sent only when it is true. `formOf` drops undefined fields, so false and
  // absent look the same to the service.
  async uploadDirectFile(
    threadId: string,
    file: File,
    { replyTo, allowForward, ...options }: SendOptions & { allowForward?: boolean } = {},
  ) {
    const form = formOf({ file, reply_to_message_id: replyTo, allow_forward: allowForward ? 'true' : undefined })
    return (await post(sentFileSchema, `${direct(threadId)}/files`, form, keyed('file', options))).message
  },

  researchGroups: list(researchGroupSchema, '/research-groups'),
  researchGroup: (groupId: string, signal?: AbortSignal) =>
    readService(researchGroupDetailSchema, group(groupId), { signal }),
  memberCandidates: list(friendSchema, '/research-group-member-candidates'),
  // The name ' Lab ' is sent as 'Lab'. A name of nothing but spaces is sent as null, not as empty
  // text.
  createResearchGroup(name: string, friendshipIds: string[], options?: WriteOptions) {
    const body = { name: name.trim() || null, member_friendship_ids: friendshipIds }
    // Only the id is checked and typed, so callers that need more of the group have to read it.
    return post(v.object({ group_id: v.string() }), '/research-groups', body, keyed('research-group', options))
  },
  addResearchGroupMember: (groupId: string, friendshipId: string) =>
    post(unread, `${group(groupId)}/members`, { friendship_id: friendshipId }, keyed('research-member')),
  removeResearchGroupMember: (groupId: string, membershipId: string) =>
    DesktopRequestClient.delete(`${collaborationRoot}${group(groupId)}/members/${membershipId}`),
  leaveResearchGroup: (groupId: string) => post(unread, `${group(groupId)}/leave`),
  transferResearchGroupOwner: (groupId: string, principalId: string) =>
    post(unread, `${group(groupId)}/transfer-owner`, { principal_id: principalId }),
  // Messages with attachments are always asked for. With `sequencePage` and the sequence 7 the
  // query is `page_size=50&attachment_messages=1&sequence_page=1&since_sequence=7`.
  researchGroupMessages(
    groupId: string,
    { cursor, sinceSequence, sequencePage }: MessageQuery & { sequencePage?: boolean },
    signal?: AbortSignal,
  ) {
    const paging = (sequencePage ? '&sequence_page=1' : '') + since(sinceSequence)
    const query = `${collaborationPageQuery({ cursor })}&attachment_messages=1${paging}`
    return readService(messagePageSchema, `${group(groupId)}/messages?${query}`, { signal })
  },
  markResearchGroupRead: (groupId: string, messageId: string) =>
    post(readCursorSchema, `${group(groupId)}/read-cursor`, { message_id: messageId }),
  // Unlike a direct message, this one names its type and always sends both lists, even when they
  // are empty.
  sendResearchGroupMessage(
    groupId: string,
    body: string,
    { replyTo, mentionedPrincipalIds = [], ...options }: SendOptions & { mentionedPrincipalIds?: string[] } = {},
  ) {
    const message = {
      message_type: 'text',
      reply_to_message_id: replyTo,
      body,
      object_refs: [],
      mentioned_principal_ids: mentionedPrincipalIds,
    }
    return post(messageSchema, `${group(groupId)}/messages`, message, keyed('research-message', options))
  },
  // The options go on without `keyed`, so the type demands a key. Leaving it optional would let an
  // upload go out without one.
  async uploadResearchGroupFile(groupId: string, file: File, { replyTo, ...options }: SendOptions & { key: string }) {
    const form = formOf({ file, reply_to_message_id: replyTo })
    return (await post(sentFileSchema, `${group(groupId)}/files`, form, options)).message
  },
  // The path depends on the message, so the reader is built at each call instead of once like the
  // other lists.
  researchMessageComments: (messageId: string, query?: PageQuery) =>
    list(commentSchema, `/research-messages/${messageId}/comments`)(query),
  // Here `replyTo` is the id of a comment, not of a message. Null marks a comment that answers no
  // other.
  postResearchComment(
    messageId: string,
    body: string,
    { replyTo, mentionedPrincipalIds = [], ...options }: SendOptions & { mentionedPrincipalIds?: string[] } = {},
  ) {
    const comment = { body, parent_comment_id: replyTo ?? null, mentioned_principal_ids: mentionedPrincipalIds }
    return post(commentSchema, `/research-messages/${messageId}/comments`, comment, keyed('research-comment', options))
  },

  /** The messages around one, which is among them for as long as it may be read. */
  async messageContext(conversation: ConversationRef, messageId: string, options?: ReadOptions) {
    const path = `${conversationFeaturesPath(conversation)}/messages/${messageId}/context`
    return (await readService(messageListSchema, path, options)).items ?? []
  },
  // Each call gets a new key. An answer without a text in `recalled_at` rejects, even though the
  // request itself went through.
  recallMessage(conversation: ConversationRef, messageId: string) {
    const path = `${conversationFeaturesPath(conversation)}/messages/${messageId}/recall`
    return post(v.object({ recalled_at: v.string() }), path, {}, keyed('message-recall'))
  },

  // The word 'preview' only shapes the error text for a missing path. The path read is that of the
  // full content.
  fileContent: (file: FilePaths, signal?: AbortSignal) => readFile(file.content_path, 'preview', signal),
  filePreview: (file: FilePaths, signal?: AbortSignal) => readFile(file.preview_path, 'preview', signal),
  // `||` lets an empty download path fall back to the content path as well.
  fileDownload: (file: FilePaths, signal?: AbortSignal) =>
    readFile(file.download_path || file.content_path, 'download', signal),
  // File paths come from the record and are used without the collaboration root. The answer's name
  // may be absent or null, so callers need a name of their own to show.
  async saveFileToDrive(file: FilePaths) {
    const saved = await DesktopRequestClient.post(filePath(file.save_path, 'save'), { target_folder_id: null })
    return checked(v.object({ file_name: v.nullish(v.string()) }), saved)
  },
}
