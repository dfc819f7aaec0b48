/*
 * Sends the main process's own requests to the collaboration service and streams its files. Both
 * methods check the path first, then tie the call to the present session with a fence and let the
 * account client send it. Group requests answer with parsed JSON, while downloads hand their
 * chunks to a consumer and answer with size and disposition. Refused statuses and unreadable
 * answers turn into DesktopErrors with a text for the user.
 */
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { matches } from '../../../lib/pure/records.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { allowBusinessRequest } from '../allow-list/allow-business-request.ts'
import { hasRoute, pattern, type Routes, under, withoutQuery } from '../allow-list/path-patterns.ts'
import { collaborationAccept } from '../business/business-wire.ts'
import type { ChunkConsumer, Refusal, ServiceAnswer } from '../http/service-answer.ts'
import type { AccountClient } from '../session/account-client.ts'
import { sessionTexts } from '../session/session-texts.ts'

interface FileTransfer {
  /**
   * The sign-in during which the transfer was prepared. It must still be the present one when the
   * download starts.
   */
  revision: number
  signal: AbortSignal
  consume: ChunkConsumer
}

const root = '/api/v1/collaboration'
const requestTimeoutMs = 20_000
const downloadTimeoutMs = 300_000

/**
 * These paths can be both read and written, so they stand in both lists below. The others there
 * can only be read.
 */
const postable = ['/research-groups(/group_{hex32}/messages)?', '/research-messages/message_{hex32}/comments']
const groupRoutes: Routes = {
  GET: pattern(...postable, '/bootstrap', '/research-group-member-candidates', '/research-groups/group_{hex32}'),
  POST: pattern(...postable),
}

const fileDownloads = under(
  root,
  '/direct-file-grants/[\\w-]{1,160}/download',
  '/research-messages/message_{hex32}/object-refs/[0-9]{1,3}/download',
)

/** What the main process itself asks of the messenger: research groups, and files to drag out. */
export class CollaborationRequests {
  constructor(private readonly account: AccountClient) {}

  async collaborationRequest(path: string, method: 'GET' | 'POST' = 'GET', body?: object, key?: string) {
    const { account } = this
    // A write needs a key of "vrd-" and 36 characters, lowercase hex digits or hyphens, which is
    // the length of a UUID. A read needs none, and a key given with it is ignored.
    const hasKey = method === 'GET' || matches(key, /^vrd-[a-f0-9-]{36}$/)
    // The route is matched without its query, but "#" and ".." are looked for in the whole text.
    // So "/bootstrap?a=.." is refused although its route is listed.
    if (/#|\.\./.test(path) || !hasRoute(groupRoutes, method, withoutQuery(path)) || !hasKey) {
      throw invalidInput('无效的协作请求。')
    }
    // Taken before the first await, so that it stands for the session in which the call began and
    // not for one that replaced it during the wait.
    const fence = account.fence(sessionTexts.changedTryAgain)
    await account.requireSession()
    const call =
      method === 'POST'
        ? { json: body ?? {}, headers: { ...collaborationAccept, 'Idempotency-Key': key } }
        : { headers: collaborationAccept }
    // 401 has to be caught first: readGroupAnswer would report it as a passing failure and the
    // invalid session would live on.
    return account.send(fence, root + path, { ...call, timeoutMs: requestTimeoutMs }, answer =>
      answer.status === 401 ? account.endInvalidSession() : readGroupAnswer(answer),
    )
  }

  async collaborationFileTransfer(path: string, { revision, signal, consume }: FileTransfer) {
    const { account } = this
    // Unlike in collaborationRequest, the path already includes the root. It must pass the general
    // allow-list and then be one of the file downloads, since the list alone may let other paths
    // through.
    const allowedPath = allowBusinessRequest({ method: 'GET', path })
    if (!fileDownloads.test(allowedPath)) throw invalidInput('无效的协作文件下载。')
    // When nobody is signed in the revision is undefined, which equals no number, so that case
    // fails here too. No await lies between this test and the sending.
    if (revision !== account.signedInRevision) throw new DesktopError('SESSION_CHANGED', '请重新登录后准备文件。')
    // The transfer can be ended by the caller, by the account or by the timeout of five minutes.
    const call = { timeoutMs: downloadTimeoutMs, signals: [signal, account.signal] }
    return account.send(account.fence(), allowedPath, call, answer => readFile(answer, consume))
  }
}

function readGroupAnswer(answer: ServiceAnswer): Promise<unknown> {
  const unrecognised: Refusal = ['COLLABORATION_CONTRACT', '协作服务响应无法识别。']
  // Both statuses get one message, so the user isn't told whether a group is missing or merely
  // closed to them.
  if (answer.status === 403 || answer.status === 404) {
    throw new DesktopError('COLLABORATION_FORBIDDEN', '研究群不存在或当前账户已无访问权限。')
  }
  if (!answer.ok) throw new DesktopError('COLLABORATION_UNAVAILABLE', '协作请求未确认，请稍后重试。')
  if (!answer.isJson) throw new DesktopError(...unrecognised)
  return answer.json({ limitBytes: 4 * MiB, tooLarge: ['COLLABORATION_LIMIT', '协作响应超出限制。'] }, unrecognised)
}

async function readFile(answer: ServiceAnswer, consume: ChunkConsumer): Promise<{ size: number; disposition: string }> {
  if (!answer.ok) throw new DesktopError('FILE_UNAVAILABLE', '文件已失效或没有下载权限。')
  const tooLarge: Refusal = ['FILE_LIMIT', '拖出文件不能超过 1 GiB。']
  const incomplete: Refusal = ['FILE_INCOMPLETE', '文件下载不完整，请重试。']
  // The consumer gets chunks while the download is still running, so it may hold part of a file
  // when this fails. Only a returned size means that the file is complete.
  const size = await answer.streamTo(consume, { limitBytes: GiB, tooLarge }, incomplete)
  return { size, disposition: answer.header('content-disposition') ?? '' }
}
