/*
 * Offers messages of a direct or group thread for forwarding, and turns a confirmed draft into a
 * payload that names them by id. `source` asks the service to describe the chosen messages and
 * keeps the result with its thread. `prepare` needs that capture: it checks the draft against it,
 * asks the service again for the selected messages, and goes on only if they are all unchanged.
 * Both answers pass through `readDirectForwardSource`, which refuses the whole answer when one
 * entry is malformed.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import {
  areDistinct,
  folderShareLimits,
  isServiceId,
  isSha256,
  isTimeText,
  type ShareCandidate,
  type ShareDraft,
  type SharePart,
  type ShareSource,
  shareLimits,
} from '../../../common/sharing/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { fieldsOf, isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'
import type { ForwardPayload, MergedPayload } from '../outbox/payloads.ts'
import { type ServiceRecord, type ShareCall, shareKey } from '../share-call.ts'
import { Captures, checkAgainst, sourceRevision } from './captures.ts'

const invalidSource = (message = '转发来源暂不可用，请重新选择。') => new DesktopError('SHARE_SOURCE_INVALID', message)

const isGroup = (id: string) => id.startsWith('group_')
/**
 * Direct threads and groups use different prefixes, and an answer from the service may carry
 * either.
 */
const isMessageId = (id: unknown): id is string => isServiceId('direct_message', id) || isServiceId('message', id)

export const conversationPath = (id: string) => `${isGroup(id) ? 'research-groups' : 'direct-conversations'}/${id}`

/** Messages of the messenger. The service describes them, and later copies them itself. */
export class DirectForwardSources {
  private readonly captures: Captures<{ threadId: string }>

  constructor(clock: Clock) {
    this.captures = new Captures(clock)
  }

  async source({ threadId, messageIds }: Record<string, unknown>, call: ShareCall): Promise<{ source: ShareSource }> {
    if (!isServiceId('direct_thread', threadId) && !isServiceId('group', threadId)) throw invalidSource()
    const prefix = isGroup(threadId) ? 'message' : 'direct_message'
    // One bad id empties the whole list, which the length check below then refuses.
    const ids = Array.isArray(messageIds) && messageIds.every(id => isServiceId(prefix, id)) ? messageIds : []
    if (!isIntegerBetween(ids.length, 1, shareLimits.maxItems) || !areDistinct(ids)) throw invalidSource()
    const answer = await call.post(`${conversationPath(threadId)}/forward-source`, shareKey(newId()), {
      message_ids: ids,
    })
    const source = readDirectForwardSource(answer, `direct-source-${newId()}`)
    const { candidates } = source
    // With equal counts and distinct ids on both sides, this proves that the answer covers exactly
    // the requested messages. Those that can't be forwarded come back as issues and count as well.
    if (candidates.length !== ids.length || !candidates.every(({ id }) => ids.includes(id))) throw invalidSource()
    // The source doesn't name its thread, so the thread id is kept beside it for `prepare`.
    return this.captures.keep(call, source, { threadId })
  }

  async prepare(draft: ShareDraft, call: ShareCall): Promise<ForwardPayload | MergedPayload> {
    // Nothing is found after half an hour, under another sign-in, or when the draft was made from
    // another revision.
    const capture = this.captures.find(call, draft)
    if (!capture) throw invalidSource()
    const { source, threadId } = capture
    const { mode, title, note, selection } = checkAgainst(source, draft)
    if (isGroup(threadId) && mode !== 'individual') throw invalidSource('群消息暂支持逐条转发。')
    const message_ids = selection.map(({ id }) => id)
    // Uses the draft's own id for the key, where `source` takes a new one for each read.
    const answer = await call.post(`${conversationPath(threadId)}/forward-source`, shareKey(draft.id), { message_ids })
    const { candidates, revision } = readDirectForwardSource(answer, source.id)
    // Messages are compared one by one, because the revision of the whole answer may cover a
    // smaller selection than the one first shown.
    const isAsChosen = (candidate: ShareCandidate) =>
      !candidate.unavailable &&
      selection.some(({ id, revision }) => id === candidate.id && revision === candidate.revision)
    if (candidates.length !== selection.length || !candidates.every(isAsChosen)) {
      throw new DesktopError('SHARE_SOURCE_CHANGED', '消息已变化，请重新选择后转发。')
    }
    const schema_version = mode === 'individual' ? 'vrd.direct-forward/v1' : 'vrd.direct-record/v1'
    // The revision and the order of the ids come from the fresh answer, not from the capture or
    // the order in which messages were selected.
    return {
      schema_version,
      title,
      note: note.trim(),
      thread_id: threadId,
      message_ids: candidates.map(({ id }) => id),
      revision,
    }
  }
}

function readDirectForwardSource({ schema_version, revision, items, issues }: ServiceRecord, id: string): ShareSource {
  if (schema_version !== 'vrd.direct-forward-source/v1' || !isSha256(revision)) throw invalidSource()
  if (!Array.isArray(items) || !Array.isArray(issues) || items.length + issues.length > shareLimits.maxItems) {
    throw invalidSource()
  }
  const candidates: ShareCandidate[] = []
  // Gives the least order that the next item may have, and the actual order of an issue. Items
  // numbered 5 and 9 are held against 1 and 6, and two issues after them get 10 and 11.
  const nextOrder = () => (candidates.at(-1)?.order ?? 0) + 1
  for (const item of items) candidates.push(itemCandidate(fieldsOf(item), nextOrder()))
  for (const issue of issues) candidates.push(issueCandidate(fieldsOf(issue), revision, nextOrder()))
  // Only files count towards the total size; text and cards add nothing.
  const sizes = candidates.flatMap(({ parts }) => parts).map(part => (part.kind === 'file' ? part.bytes : 0))
  const isTooLarge = sizes.reduce((sum, size) => sum + size, 0) > folderShareLimits.maxTotalBytes
  if (isTooLarge || !areDistinct(candidates.map(candidate => candidate.id))) throw invalidSource()
  return { kind: 'collaboration_messages', id, revision, title: '聊天记录', candidates }
}

function itemCandidate(item: ServiceRecord, leastOrder: number): ShareCandidate {
  const { message_id: id, sequence_no: order, author, created_at: time } = item
  // The sequence number must exceed that of the item before, so an answer that is out of order or
  // repeats a number is refused. An empty author is accepted.
  if (!isMessageId(id) || !isIntegerBetween(order, leastOrder) || !isTextBetween(author, 0, 240) || !isTimeText(time)) {
    throw invalidSource()
  }
  // Hashes the entire record as the service sent it, so a change in any field counts as a changed
  // message, even in one that isn't read here.
  const revision = sourceRevision(item)
  return { id, revision, order, author, time, atomic: true, parts: [partOf(item, revision)] }
}

function partOf({ message_type, body, file_name, size_bytes }: ServiceRecord, revision: string): SharePart {
  // Every message has exactly one part, so a fixed id is enough to tell it within its candidate.
  const identity = { id: 'content', revision }
  const hasBody = isTextBetween(body, 1, 4000) && body.trim() !== ''
  if (message_type === 'text' && hasBody) return { ...identity, kind: 'text', text: body }
  if (message_type === 'share_card' && hasBody) return { ...identity, kind: 'record', title: body, count: 1 }
  const hasFile = isTextBetween(file_name, 0, 240) && isIntegerBetween(size_bytes, 0, folderShareLimits.maxFileBytes)
  if (message_type === 'file' && hasFile) return { ...identity, kind: 'file', name: file_name, bytes: size_bytes }
  // An unknown type or a field out of range ends here and fails the whole source, not just this
  // message.
  throw invalidSource()
}

/**
 * An issue has no content to hash, so it carries the revision of the whole answer. Marked
 * unavailable, it can be shown in the dialog but doesn't get past `prepare`.
 */
function issueCandidate({ message_id: id, code }: ServiceRecord, revision: string, order: number): ShareCandidate {
  if (!isMessageId(id) || typeof code !== 'string') throw invalidSource()
  const unavailable = '消息已失效或没有转发权限，请移除后继续。'
  return { id, revision, order, author: '不可转发的消息', unavailable, atomic: true, parts: [] }
}
