import type { DisplayItem } from '../../../common/conversation/index.ts'
import { systemClock } from '../../../lib/pure/clock.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { KeyedSingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { isAutomationScreenshot, isBrowserCapture } from '../display/tool-kinds.ts'
import { ImageSnapshots } from '../images/image-snapshots.ts'
import { extractBrowserScreenshot } from '../images/screenshots.ts'
import type { ConnectionContext } from './context.ts'

/** Keeps each picture as the agent saw it, since its file may change or go a moment later. */
export class ItemPictures {
  private readonly captures = new KeyedSingleFlight<void>()
  private current: { home: string; snapshots: ImageSnapshots } | undefined

  constructor(private readonly context: ConnectionContext) {}

  get snapshots(): ImageSnapshots | undefined {
    const { owner, home } = this.context
    if (!owner) return undefined
    if (this.current?.home !== home)
      this.current = { home, snapshots: new ImageSnapshots({ home, clock: systemClock }) }
    return this.current.snapshots
  }

  /** For an item that has just arrived. */
  async capture(item: object, { id, imageView, status }: DisplayItem): Promise<void> {
    const { threadId, workspace } = this.context.state
    const fields = fieldsOf(item)
    if (!threadId) return
    if (isBrowserCapture(fields) || isAutomationScreenshot(fields)) {
      // A call that has only started has no picture yet, and no file either that could be looked for.
      if (status === 'completed') await this.captureBrowserImage(item, threadId, id)
    } else if (imageView && workspace) {
      await this.snapshots?.capture(threadId, id, imageView.path, workspace.path)
    }
  }

  /** Does nothing for an item that holds no screenshot. */
  async captureBrowserImage(item: object, threadId: string, itemId: string): Promise<void> {
    const { snapshots, context } = this
    if (!snapshots || !(isBrowserCapture(fieldsOf(item)) || isAutomationScreenshot(fieldsOf(item)))) return
    await this.captures.run(JSON.stringify([context.owner, threadId, itemId]), async () => {
      const bytes = extractBrowserScreenshot(item) ?? (await context.playwright?.image(item))
      if (bytes) await snapshots.captureBytes(threadId, itemId, bytes)
    })
  }

  async settled(): Promise<void> {
    await this.captures.settled()
    await this.current?.snapshots.settled()
  }
}
