/*
 * Turns the chosen candidates of a conversation into the payload that is sent. The draft is first
 * held against the source as it is now, then title and note have their local paths hidden, and
 * then one of two payload forms is built. Sizes are measured on the finished payload, so the
 * heading and the JSON around the text count too.
 */
import { DesktopError } from '../../../../common/errors/index.ts'
import {
  type ShareCandidate,
  type ShareDraft,
  type SharePart,
  type ShareSource,
  selectedCandidates,
} from '../../../../common/sharing/index.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { jsonSize } from '../../../../lib/pure/text/utf8-size.ts'
import type { AgentPart, AgentPayload, AgentTextPayload, Role, ShareImage } from '../../outbox/payloads.ts'
import { checkAgainst } from '../captures.ts'
import { redactedWording } from '../redact-local-paths.ts'
import { userAuthor } from './conversation-source.ts'
import { checkShareImage, maxImageBytes } from './share-image.ts'

type Heading = Pick<AgentTextPayload, 'title' | 'note' | 'source_context'>

const maxImages = 20
const maxTextBytes = 2 * MiB
/**
 * 8 MiB of pictures take about 10.7 MiB as base64, so with 2 MiB of text they still fit.
 */
const maxRequestBytes = 14 * MiB

const tooLarge = (message: string) => new DesktopError('SHARE_TOO_LARGE', message)
const roleOf = ({ author }: ShareCandidate): Role => (author === userAuthor ? 'user' : 'agent')

/** All of a conversation that leaves the machine. Without a chosen picture it is the plainer text payload. */
export function buildAgentRecordSnapshot(source: ShareSource, draft: ShareDraft): AgentPayload {
  const { kind, id, revision } = draft.source
  // The draft carries the id and revision it was made from. If the conversation has moved on
  // since, the choice may no longer mean the same messages.
  if (kind !== 'agent_transcript' || id !== source.id || revision !== source.revision) {
    throw new DesktopError('SHARE_SOURCE_CHANGED', '来源已变化，请重新选择。')
  }
  const checked = checkAgainst(source, draft)
  const chosen = selectedCandidates(source, checked.selection)
  const heading = { ...redactedWording(checked), source_context: structuredClone(source.agentContext) }
  // A single picture in any chosen message switches the whole payload to the record form.
  const hasImage = chosen.some(({ parts }) => parts.some(part => part.kind === 'image'))
  return hasImage ? recordPayload(heading, chosen) : textPayload(heading, chosen)
}

function textPayload(heading: Heading, chosen: ShareCandidate[]): AgentPayload {
  function textOf(part: SharePart): string {
    if (part.kind !== 'text') throw new DesktopError('SHARE_UNSUPPORTED', '当前仅支持文字分享。')
    return part.text
  }
  // They are shown as Markdown, where a text one line below a table would become a row of it.
  const messages = chosen.map(candidate => ({
    role: roleOf(candidate),
    text: candidate.parts.map(textOf).join('\n\n'),
  }))
  const payload = { schema_version: 'vrd.agent-text-snapshot/v1', ...heading, messages } as const
  if (jsonSize(payload) > maxTextBytes) throw tooLarge('所选文字超过 2 MiB，请缩小范围。')
  return payload
}

function recordPayload(heading: Heading, chosen: ShareCandidate[]): AgentPayload {
  // By image id, so a picture that occurs twice is carried once and both parts point to it. The
  // name of its first occurrence stays.
  const used = new Map<string, ShareImage>()
  function partOf(part: SharePart): AgentPart {
    if (part.kind === 'text') return { kind: 'text', text: part.text }
    if (part.kind !== 'image') throw new DesktopError('SHARE_UNSUPPORTED', '此内容暂不能分享。')
    const image = checkShareImage(part.dataURL, part.name)
    if (!used.has(image.id)) used.set(image.id, image)
    return { kind: 'image', image_id: image.id }
  }
  // Has to run before `used` is read, because `partOf` fills it.
  const messages = chosen.map(candidate => ({ role: roleOf(candidate), parts: candidate.parts.map(partOf) }))
  const images = [...used.values()]
  // Counts the decoded bytes, not the base64 characters: four characters stand for three bytes.
  const imageBytes = images.reduce((sum, image) => sum + Buffer.byteLength(image.data_base64, 'base64'), 0)
  if (images.length > maxImages || imageBytes > maxImageBytes) {
    throw tooLarge('每次最多分享 20 张图片，原件合计不超过 8 MiB，请缩小范围。')
  }
  const payload = { schema_version: 'vrd.agent-record-snapshot/v1', ...heading, messages, images } as const
  // Two limits: everything but the pictures must fit into 2 MiB, and the whole into 14 MiB.
  if (jsonSize({ ...payload, images: [] }) > maxTextBytes || jsonSize(payload) > maxRequestBytes) {
    throw tooLarge('所选内容超过分享容量，请缩小范围。')
  }
  return payload
}
