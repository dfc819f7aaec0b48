import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import type { QueueHost } from './queue-host.ts'

/** Holds while the same account's state is loaded and the further marks stay the same. */
export class SessionFence extends Fence {
  constructor(
    private readonly host: QueueHost,
    private readonly text = '账号或会话已变化，消息已保留。',
    readMarks: () => readonly unknown[] = () => [],
  ) {
    super(() => [host.owner, host.data, ...readMarks()], 'SESSION_CHANGED', text)
  }

  /** Also asks who is signed in, since the manager learns of a switch only when it is closed. */
  async checkAccount(): Promise<void> {
    const accountKey = await this.after(this.host.localAuthorize())
    if (accountKey !== this.host.owner) throw new DesktopError('SESSION_CHANGED', this.text)
  }
}
