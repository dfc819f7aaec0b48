/*
 * Routes a remote query by its target: one with a project id goes to that project's files, the
 * others go to a session. The project or session is resolved through the access object first, and
 * a kind that no branch takes ends up in queryProjectFiles, which refuses what it doesn't know.
 * Pictures are answered here, in slices of their base64 text.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { ImageSlice, RemoteQuery } from '../../../common/remote/index.ts'
import { isIntegerBetween, isTextBetween } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { ImageSnapshots } from '../../agent/index.ts'
import type { RemoteAccess, ScopedSession } from '../workspace/remote-access.ts'
import { readAgentHistory, readAgentTree } from './agents.ts'
import { readChild } from './child-threads.ts'
import { queryProjectFiles, sliceBytes } from './project-files.ts'

const phoneKinds = ['image', 'files.chunk', 'files.list']
const maxImageLength = 32 * MiB

export function answerQuery(access: RemoteAccess, sessionId: unknown, query: RemoteQuery): Promise<object> {
  return access.after(query.project_id ? askProject(access, query) : askSession(access, sessionId, query))
}

async function askProject(access: RemoteAccess, query: RemoteQuery): Promise<object> {
  if (!access.scope.cloud || !String(query.kind).startsWith('files.')) {
    throw new DesktopError('REMOTE_SCOPE', '仅允许项目文件查询。')
  }
  return queryProjectFiles(await access.after(access.project(query.project_id)), query)
}

async function askSession(access: RemoteAccess, sessionId: unknown, query: RemoteQuery): Promise<object> {
  const session = await access.after(access.session(sessionId))
  // Without the cloud scope a session answers just the three phone kinds, so files.read and the
  // agent queries fail here.
  if (!access.scope.cloud && !phoneKinds.includes(query.kind)) throw new Error('CLOUD_QUERY_SCOPE')
  if (query.kind === 'image') return readImageSlice(access, session, query)
  if (query.kind === 'agents') return readAgentTree(access, session)
  if (query.kind === 'agent.history') return readAgentHistory(access, session, query)
  return queryProjectFiles(session, query)
}

async function readImageSlice(access: RemoteAccess, session: ScopedSession, query: RemoteQuery): Promise<ImageSlice> {
  const { item_id: itemId, offset, thread_id: threadId = session.id } = query
  // A picture may belong to a child thread, which has to prove its tie to the session first.
  if (threadId !== session.id) await readChild(access, session, threadId)
  if (!isTextBetween(itemId, 1, 240) || !isIntegerBetween(offset, 0)) throw new Error('CLOUD_IMAGE_INPUT')

  const { home, clock } = access.context
  const { name, imageVersion, dataURL = '' } = await new ImageSnapshots({ home, clock }).inspect(threadId, itemId)
  // An absent data URL, or one of another form, leaves mime undefined and ends as unavailable
  // below.
  const [head = '', mime] = /^data:(image\/[\w.+-]+);base64,/.exec(dataURL) ?? []
  const text = dataURL.slice(head.length)
  if (!mime || text.length > maxImageLength) throw new Error('CLOUD_IMAGE_UNAVAILABLE')
  const version = sha256Hex(text)
  if ((query.version ?? version) !== version || offset > text.length) throw new Error('CLOUD_IMAGE_CHANGED')

  // Offsets count base64 characters here, not bytes as in files.chunk. A slice of 262,144
  // characters is a multiple of 4, so it decodes by itself to 196,608 bytes, and the slices can
  // also be joined as text.
  const end = offset + sliceBytes
  const size = Buffer.byteLength(text, 'base64')
  const slice = { bytes: text.slice(offset, end), next_offset: end < text.length ? end : null }
  return { name, mime, imageVersion, size, version, ...slice }
}
