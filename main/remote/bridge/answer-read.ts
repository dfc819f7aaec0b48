import { DesktopError } from '../../../common/errors/index.ts'
import {
  parseResourceCursor,
  type RemoteQuery,
  type RemoteScope,
  type UnavailableSnapshot,
} from '../../../common/remote/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import type { IsLive } from '../workspace/remote-access.ts'
import type { RemoteWorkspace } from '../workspace/remote-workspace.ts'

export interface ClaimedRead {
  read_id: string
  session_id?: string
  /** Of a page of the history, or a resource cursor. */
  cursor?: string | null
  /** Only a cloud computer takes one. */
  query?: RemoteQuery
}

interface Reader {
  workspace: Pick<RemoteWorkspace, 'read' | 'query'>
  scope: RemoteScope
  isLive: IsLive
}

/** Returns nothing for a page whose failure may pass: the relay asks for it again. */
export async function answerRead({ workspace, scope, isLive }: Reader, read: ClaimedRead): Promise<object | undefined> {
  const { session_id, cursor } = read
  try {
    const query = (scope.cloud && read.query) || parseResourceCursor(cursor)
    if (query) return { ...(await workspace.query(session_id, scope, query, isLive)), resource_revision: newId() }
  } catch (error) {
    return { ...unavailable(error), resource_revision: newId() }
  }
  return workspace
    .read(session_id, scope, cursor, isLive)
    .catch(error => (error instanceof DesktopError ? unavailable(error) : undefined))
}

function unavailable(failure: unknown): UnavailableSnapshot {
  const error = failure instanceof DesktopError ? failure.message : '图片或文件暂时不可用，请稍后重试。'
  return { error, items: [], unavailable: true }
}
