import type { Messages, Sender } from '../index.ts'
import { Channels } from '../messages/channels.ts'

/** The test plays the page. Values are copied on their way, as on the real road. */
export class FakeMessages extends Channels implements Messages {
  readonly pushes: { pageId: number; channel: string; values: unknown[] }[] = []

  constructor(private readonly mainFrame: () => Sender) {
    super()
  }

  push(pageId: number, channel: string, ...values: unknown[]): void {
    this.pushes.push({ pageId, channel, values: structuredClone(values) })
  }

  /** The values of each push on a channel, oldest first. */
  pushed(channel: string): unknown[][] {
    return this.pushes.filter(push => push.channel === channel).map(push => push.values)
  }

  /** Calls as the window's main frame, unless `sender` says otherwise. */
  async invoke(channel: string, payload?: unknown, sender?: Partial<Sender>): Promise<unknown> {
    return structuredClone(await this.answer(channel, structuredClone(payload), { ...this.mainFrame(), ...sender }))
  }

  send(channel: string, values: unknown[], sender?: Partial<Sender>): void {
    this.hear(channel, structuredClone(values), { ...this.mainFrame(), ...sender })
  }
}
