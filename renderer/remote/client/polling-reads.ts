import type { RemoteQuery, RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import { pause } from '../../base/index.ts'
import { CloudComputerClient } from './cloud-computer-client.ts'
import type { CloudSessionTarget } from './records.ts'

const maxRounds = 30
const roundMs = 800

/** Asks about a session, or without one about the project's files, until the computer has answered this very query. */
export async function pollCloudQuery<Snapshot>(
  revision: number,
  { computerId, projectId, sessionId }: CloudSessionTarget,
  query: RemoteQuery,
  signal: AbortSignal,
): Promise<Snapshot> {
  const client = new CloudComputerClient(revision, signal)
  for (let round = 0; round < maxRounds; round++) {
    const { updated_at, pending, state, snapshot } = await (sessionId
      ? client.query<Snapshot>(computerId, sessionId, query)
      : client.projectQuery<Snapshot>(computerId, projectId, query))
    if (updated_at && !pending) {
      if (snapshot.unavailable) throw new Error('云端记录暂时无法读取，请重试。')
      return snapshot
    }
    if (state !== 'ready') throw new Error('云端电脑暂不可用，已有内容仍保留。')
    await pause(roundMs, signal)
  }
  throw new Error('云端记录读取超时，请重试。')
}

/** A page of older history doesn't change, so whatever the service holds of it will do. */
export async function pollCloudSessionRead(
  revision: number,
  { computerId, sessionId = '' }: CloudSessionTarget,
  cursor: string | undefined,
  signal: AbortSignal,
): Promise<Partial<RemoteSessionSnapshot>> {
  const client = new CloudComputerClient(revision, signal)
  for (let round = 0; round < maxRounds; round++) {
    const { updated_at, state, snapshot } = await client.read(computerId, sessionId, cursor)
    if (updated_at && !snapshot.unavailable) return snapshot
    if (state !== 'ready') throw new Error('历史暂时不可用，请启动电脑后重试。')
    await pause(roundMs, signal)
  }
  throw new Error('历史读取超时，请重试。')
}
