/*
 * Turns one open conversation into a share source whose candidates are whole user messages or runs
 * of agent output. The session is checked first, then its items are grouped into passages, missing
 * picture data is loaded, and only then are the candidates put together from both. A session that
 * can't be shared throws, whereas a bad picture or a file attachment marks just its own candidate
 * as unavailable. Revisions are built from the bottom up: parts feed the candidate's, and
 * candidates feed the source's, so a change in any offered content shows at the top.
 */
import { type DisplayItem, isActiveStatus, turnIdOf } from '../../../../common/conversation/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import type { MessageAttachment, MessageImage } from '../../../../common/files/index.ts'
import { asyncAnswerMessages } from '../../../../common/questions/index.ts'
import {
  type AnswerSelection,
  type ShareCandidate,
  type SharePart,
  type ShareSource,
  shareLimits,
} from '../../../../common/sharing/index.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { cutText } from '../../../../lib/pure/text/cut-text.ts'
import { lastSegment } from '../../../../lib/pure/text/last-segment.ts'
import { sourceRevision } from '../captures.ts'
import { redactedTitle, redactLocalPaths } from '../redact-local-paths.ts'
import { findAnswer, findOpenSession, type OpenSession, type SessionView } from '../session-view.ts'
import { findShareImage } from './share-image.ts'

export type InspectImage = (sessionId: string, itemId: string) => Promise<MessageImage>

/** The items of one candidate: a user's message, or all that the agent said and showed in a row. */
interface Passage {
  /**
   * The id of the first item, which also tells the turn that the whole passage belongs to.
   */
  id: string
  order: number
  author: string
  items: DisplayItem[]
}

export const userAuthor = '用户'

/**
 * The refusal text in `findObstacle` spells this number out, so the two have to change together.
 */
const maxParts = 200
/**
 * Counted in characters of the data URLs, not in bytes of the pictures. Base64 takes four
 * characters for three bytes, so this holds about 24 MiB of pictures.
 */
const imageBudgetLength = 32 * MiB

/** Offers messages and the pictures shown among them. Reasoning, commands and patches are never candidates. */
export async function buildAgentShareSource(
  view: SessionView,
  sessionId: unknown,
  inspect: InspectImage,
  answer?: AnswerSelection,
): Promise<ShareSource> {
  const session = requireShareable(view, sessionId, answer)
  // Cutting after the grouping keeps the latest passages whole. A long run of agent items counts
  // as one towards the limit.
  const passages = passagesOf(session, answer).slice(-shareLimits.maxItems)
  const loaded = await loadImages(passages, itemId => inspect(session.id, itemId))
  const candidates = passages.map(passage => candidateOf(passage, loaded))
  const title = redactedTitle(session.name.trim()) || '对话记录'
  const project_name = redactedTitle(session.projectName.trim())
  const agentContext = { conversation_title: title, ...(project_name && { project_name }) }
  // The titles are part of the revision, so renaming the conversation or its project changes it
  // even when no message did.
  const revision = sourceRevision([candidates.map(({ id, order, revision }) => [id, order, revision]), agentContext])
  const source = { kind: 'agent_transcript', id: session.id, revision, title, candidates, agentContext } as const
  return answer ? { ...source, answerSelection: answer } : source
}

function requireShareable(view: SessionView, sessionId: unknown, answer?: AnswerSelection): OpenSession {
  const session = findOpenSession(view, sessionId)
  if (!session) throw new DesktopError('SHARE_SOURCE_UNAVAILABLE', '请先打开对应的会话。')
  // A whole conversation has to be at rest, or it could grow while the dialog is open. A single
  // answer may be shared during a later turn, as long as `findAnswer` still finds it.
  if (!answer && isActiveStatus(session.state.status)) {
    throw new DesktopError('SHARE_SOURCE_RUNNING', '请等待本轮结束后再分享。')
  }
  if (answer && !findAnswer(session, answer)) {
    throw new DesktopError('SHARE_SOURCE_CHANGED', '回答内容已变化，请重新打开分享。')
  }
  return session
}

/**
 * Groups the items in one pass. A question, a reply, a shown picture and another reply in the same
 * turn give two passages: the question with order 0, and one with order 1 that holds the other
 * three items. Items that aren't offered, such as reasoning between two replies, don't split a
 * run.
 */
function passagesOf({ state }: OpenSession, answer?: AnswerSelection): Passage[] {
  const repliesToQuestions = asyncAnswerMessages(state.items, state.interactions)
  const passages: Passage[] = []
  let agentRun: Passage | undefined
  // The order is the position among all items, taken before any are skipped. It therefore rises
  // but may have gaps, and a single answer keeps the places it has in the conversation.
  for (const [order, item] of state.items.entries()) {
    if (answer && !isPartOf(answer, item)) continue
    const isUser = item.type === 'userMessage'
    // This comes before the check for offered items, so even a user's message that is left out
    // ends the agent's run. A new turn ends it too.
    if (isUser || (agentRun && turnIdOf(agentRun.id) !== turnIdOf(item.id))) agentRun = undefined
    if (repliesToQuestions.has(item.id) || !isOffered(item)) continue
    if (agentRun) {
      agentRun.items.push(item)
      continue
    }
    const passage = { id: item.id, order, author: isUser ? userAuthor : '智能体', items: [item] }
    passages.push(passage)
    // The run is the same object that was just pushed, so items added to it later land in the
    // listed passage.
    if (!isUser) agentRun = passage
  }
  return passages
}

/** An answer is shared with the question that it belongs to. */
function isPartOf({ turnId, itemIds }: AnswerSelection, { id, type }: DisplayItem): boolean {
  return type === 'userMessage' ? turnIdOf(id) === turnId : itemIds.includes(id)
}

/**
 * The order of the checks matters: a user's message is judged by its content alone, whatever its
 * status, while agent items must be finished. An image view counts as shown unless `show` is
 * exactly `false`.
 */
function isOffered({ type, delivery, status, text, images, attachments, imageView }: DisplayItem): boolean {
  if (delivery === 'async') return false
  if (type === 'userMessage') return Boolean(text.trim() || images?.length || attachments?.length)
  if (status === 'inProgress') return false
  if (type === 'agentMessage') return text.trim() !== ''
  return type === 'imageView' && imageView !== undefined && imageView.show !== false
}

/** Those beyond the budget stay unavailable, so that a conversation full of large figures still opens. */
async function loadImages(passages: Passage[], inspect: (itemId: string) => Promise<MessageImage>) {
  // Only image views lacking data are fetched. Pictures in user messages are used as they come.
  const wanted = passages
    .flatMap(({ items }) => items)
    .filter(item => item.type === 'imageView' && !item.images?.[0]?.dataURL)
  const loaded = new Map<string, MessageImage>()
  let loadedLength = 0
  // One at a time and in conversation order, so that the length is known before the next picture
  // is read.
  for (const { id } of wanted) {
    // Checked before loading, so the last picture may go over: with 30 MiB loaded, another of 10
    // MiB is still kept, and reading stops at 40.
    if (loadedLength > imageBudgetLength) break
    // A picture that is lost doesn't keep the rest from being shared.
    const image = await inspect(id).catch(() => undefined)
    // A picture that fails the check is dropped here and uses up none of the budget.
    if (!image?.dataURL || !findShareImage(image.dataURL, image.name)) continue
    loaded.set(id, image)
    loadedLength += image.dataURL.length
  }
  return loaded
}

function candidateOf({ items, ...passage }: Passage, loaded: Map<string, MessageImage>): ShareCandidate {
  const parts = items.flatMap(item => [...textParts(item), ...mediaParts(item, loaded.get(item.id))])
  // One obstacle makes the whole candidate unavailable, since it is atomic and can't be sent
  // without the offending part.
  const unavailable = findObstacle(parts)
  const revision = sourceRevision(parts.map(({ id, revision }) => [id, revision]))
  return { ...passage, revision, atomic: true, parts, ...(unavailable && { unavailable }) }
}

/**
 * Returns the first obstacle found: too many parts, then a file, then the reason of the first
 * unavailable picture.
 */
function findObstacle(parts: SharePart[]): string | undefined {
  if (parts.length > maxParts) return '这段对话超过 200 个内容块，暂不能分享。'
  if (parts.some(({ kind }) => kind === 'file')) {
    return '这条用户消息包含文件附件，文件转发暂未接通，不能省略附件后发送。'
  }
  return parts.filter(part => part.kind === 'image').find(part => part.unavailable)?.unavailable
}

function textParts(item: DisplayItem): SharePart[] {
  // Redacting comes before hashing, so the revision describes the text as it is offered.
  const text = redactLocalPaths(item.text)
  return text.trim() ? [{ id: `text:${item.id}`, revision: sourceRevision(text), kind: 'text', text }] : []
}

function mediaParts(
  { id, type, images = [], attachments = [], imageView }: DisplayItem,
  loaded?: MessageImage,
): SharePart[] {
  // Freshly loaded data wins over the item's own image. With neither, a record without data goes
  // on, and `imagePart` turns it into an unavailable part that still has a name.
  if (type === 'imageView') return [imagePart(`image:${id}`, loaded ?? images[0] ?? { name: imageView?.name ?? '' })]
  if (type !== 'userMessage') return []
  return [
    ...images.map((image, index) => imagePart(`image:${id}:${index}`, image)),
    ...attachments.map((attachment, index) => filePart(`file:${id}:${index}`, attachment)),
  ]
}

function imagePart(id: string, { name, dataURL }: MessageImage): SharePart {
  const image = findShareImage(dataURL, name)
  // The image id is a hash of its bytes, so the revision changes with either the picture or its
  // cleaned name.
  if (image) return { id, revision: sourceRevision([image.id, image.name]), kind: 'image', name: image.name, dataURL }
  const unavailable = '图片原件缺失或超过预览范围，请重新选择其他对话。'
  return { id, revision: 'unavailable', kind: 'image', name: cutText(lastSegment(name), 255) || '图片', unavailable }
}

function filePart(id: string, attachment: MessageAttachment): SharePart {
  const { name, size, unavailable } = attachment
  // The contents of the file aren't read, so the revision rests on its description alone.
  const revision = sourceRevision([attachment.id, name, size, unavailable])
  return { id, revision, kind: 'file', name: cutText(lastSegment(name), 255) || '文件', bytes: size ?? 0 }
}
