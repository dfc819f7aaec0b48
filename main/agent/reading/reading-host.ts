import type { DisplayItem } from '../../../common/conversation/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { RuntimeItem } from '../../../common/runtime/index.ts'
import type { ImageSnapshots } from '../images/image-snapshots.ts'
import type { UserMessageRecords } from '../messages/internal-control.ts'
import type { RequestHost } from '../request-host.ts'
import type { RuntimeClient } from '../runtime-client.ts'

/** What the reading of an open conversation sees of its connection. Every member may change during a wait. */
export interface ReadingHost extends Pick<RequestHost, 'state' | 'owner' | 'epoch' | 'authorize'> {
  readonly attachmentRoot: string
  readonly imageSnapshots: ImageSnapshots | null | undefined
  readonly userMessages: UserMessageRecords | undefined
  /** Makes sure that the connection serves the account that is signed in. */
  guard(): Promise<unknown>
  connect(): Promise<Pick<RuntimeClient, 'request'>>
  projectItem(item: RuntimeItem): DisplayItem
  /** Also loads a message's media and stores a screenshot. */
  projectWithMedia(item: RuntimeItem, threadId: string): Promise<DisplayItem>
  settleImageCaptures(): Promise<void>
}

export const historyPageTimeoutMs = 60_000

/** Holds while the connection shows the same thread of the same account. */
export function conversationFence(host: ReadingHost, code: string, message: string): Fence {
  return new Fence(() => [host.owner, host.epoch, host.state.threadId], code, message)
}

/** The connection learns of another sign-in only at its next `guard`, so the account itself is asked. */
export async function requireAccount(host: ReadingHost, accountKey: string, message: string): Promise<void> {
  if ((await host.authorize()) !== accountKey) throw new DesktopError('ACCOUNT_CHANGED', message)
}
