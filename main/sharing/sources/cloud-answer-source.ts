/*
 * Reads a session of a cloud computer over the account's requests and shapes it like a local
 * session view. The workspace and the session record are fetched together, and `viewOf` joins them
 * or refuses. On request, the attachments of the items are then resolved, with picture data read
 * one by one. A failure in the first two reads fails the whole call, while a failed picture merely
 * stays without data.
 */
import * as v from 'valibot'
import type { BusinessReply } from '../../../common/account/index.ts'
import {
  type DisplayItem,
  type SessionSnapshot,
  sessionStateFromSnapshot,
  turnIdOf,
} from '../../../common/conversation/index.ts'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import type { MessageAttachment, MessageImage } from '../../../common/files/index.ts'
import { type AnswerSelection, isHex32 } from '../../../common/sharing/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { parseJsonBytes } from '../../account/index.ts'
import { dataUrlOf } from '../../files/index.ts'
import type { ShareRequests } from '../share-call.ts'
import { maxImageBytes } from './agent/share-image.ts'
import type { SessionView } from './session-view.ts'

/** The ids are as the window sent them. */
export interface CloudSession {
  computerId: unknown
  sessionId: unknown
  revision: number
}

type Read = (path: string) => Promise<BusinessReply>

/**
 * Titles and names may be missing and become empty text. A session may lack a project and still
 * parse, but `viewOf` then refuses it.
 */
const workspaceSchema = v.object({
  sessions: v.array(v.object({ id: v.string(), project_id: v.nullish(v.string()), title: v.nullish(v.string(), '') })),
  projects: v.array(v.object({ id: v.string(), name: v.nullish(v.string(), '') })),
})

/**
 * The id becomes part of a request path in `findImage`, hence the strict check on it.
 */
const attachmentSchema = v.object({
  id: v.custom<string>(isHex32),
  name: v.string(),
  mime: v.string(),
  size: v.number(),
})

const unavailable = (message: string) => new DesktopError('CLOUD_SOURCE_UNAVAILABLE', message)

/** Reads a session of a cloud computer into the form of a local one. With an answer, only its turn gets its images. */
export async function readCloudAnswerSource(
  requests: Pick<ShareRequests, 'businessRequest'>,
  { computerId, sessionId, revision }: CloudSession,
  { withImages, answer }: { withImages?: boolean; answer?: AnswerSelection } = {},
): Promise<SessionView> {
  // Both ids come unchecked from the window and go into the request path, so they are tested
  // before the first request.
  if (!isHex32(computerId) || !matches(sessionId, /^[\w:-]{1,150}$/)) throw invalidInput('云端会话标识无效。')
  const read: Read = path =>
    requests.businessRequest({ method: 'GET', path: `/cloud-computers/v1/computers/${computerId}/${path}`, revision })
  const replies = await Promise.all([read('workspace'), read(`sessions/${encodeURIComponent(sessionId)}`)])
  if (replies.some(({ status }) => status !== 200)) throw unavailable('当前账号无法读取这条云端回答。')
  // The replies stand in the order of the requests above, whichever came back first.
  const [workspace, record] = replies.map(({ bytes }) => parseJsonBytes(bytes))
  const view = viewOf(sessionId, workspace, fieldsOf(record))
  if (!withImages) return view
  const items: DisplayItem[] = []
  for (const item of view.state.items) {
    // Items of other turns pass through untouched, which spares the requests for pictures that the
    // answer doesn't need.
    items.push(answer && turnIdOf(item.id) !== answer.turnId ? item : await withAttachments(item, read))
  }
  return { ...view, state: { ...view.state, items } }
}

function viewOf(sessionId: string, workspace: unknown, record: Record<string, unknown>) {
  // A workspace that doesn't parse counts as empty, so it ends in the same refusal as a session
  // that isn't listed yet.
  const listed = v.safeParse(workspaceSchema, workspace)
  const { sessions = [], projects = [] } = listed.success ? listed.output : {}
  const session = sessions.find(({ id }) => id === sessionId)
  const project = projects.find(({ id }) => id === session?.project_id)
  const snapshot = fieldsOf(record.snapshot)
  // The snapshot has to name the requested session itself, so a record of another one is never
  // shown under this id.
  if (!record.updated_at || snapshot.unavailable || !session || !project || snapshot.session_id !== sessionId) {
    throw unavailable('云端回答正在同步，请稍后重试。')
  }
  return {
    sessionId,
    projects: [project],
    sessions: [{ id: sessionId, projectId: project.id, name: session.title }],
    state: sessionStateFromSnapshot(snapshot as SessionSnapshot),
    hasMoreHistory: Boolean(snapshot.next_cursor),
  }
}

async function withAttachments(item: DisplayItem, read: Read): Promise<DisplayItem> {
  const { cloudAttachments } = fieldsOf(item)
  const images: MessageImage[] = []
  const attachments: MessageAttachment[] = []
  // Without a list of attachments the item still gets two empty arrays, which replace any it had.
  for (const attachment of Array.isArray(cloudAttachments) ? cloudAttachments : []) {
    if (!v.is(attachmentSchema, attachment)) continue
    const { id, name, mime, size } = attachment
    // A picture over the limit isn't downloaded but stays listed without data, so that its message
    // shows as unavailable instead of silently losing a picture.
    if (mime.startsWith('image/'))
      images.push({ id, name, dataURL: size > maxImageBytes ? undefined : await findImage(id, read) })
    else attachments.push({ id, name, kind: 'file', size })
  }
  return { ...item, images, attachments }
}

async function findImage(id: string, read: Read): Promise<string | undefined> {
  // An image that can't be read makes its message unavailable, and leaves the others to be shared.
  const reply = await read(`attachments/${id}/content`).catch(() => undefined)
  return reply?.status === 200 ? dataUrlOf(reply.contentType, reply.bytes) : undefined
}
