import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { poll } from '../../lib/waiting/poll.ts'
import type { Browser } from '../chromium/chromium.ts'
import { OwnWorld } from '../chromium/own-world.ts'
import type { Session } from '../chromium/session.ts'
import { resume } from '../chromium/targets.ts'
import helperScript from '../in-page/dialog/dialog-helper.ts?script'
import type { Bounds } from '../interface/geometry.ts'
import type { OperatingSystem } from '../systems/operating-system.ts'
import { Frame } from '../window/frame.ts'
import type { DialogHelper } from '../wire/dialog-helper.ts'

const shrinkLimitMs = 5000

/** A small window of the shell. The main page has no reference to it, and runs no script in it. */
export class DialogWindow {
  readonly helper: OwnWorld<DialogHelper>
  readonly frame: Frame
  /** Rejects when the window closes first. */
  readonly loaded: Promise<void>

  constructor(
    private readonly browser: Browser,
    readonly session: Session,
    system: OperatingSystem,
  ) {
    const loaded = deferred()
    this.loaded = loaded.promise
    session.events.on('Inspector.targetCrashed', () => this.close())
    session.events.on('ended', () => loaded.reject(new Error('The dialog has closed')))

    for (const method of ['Page.enable', 'Runtime.enable', 'Inspector.enable', 'Network.enable'] as const) {
      session.post(method)
    }
    // The window shares the application's origin, where the main page could have planted a service worker.
    session.post('Network.setBypassServiceWorker', { bypass: true })
    this.helper = new OwnWorld(session, helperScript)
    this.helper.events.on('ready', () => loaded.resolve())
    resume(session)
    this.frame = new Frame(browser, session, system)
  }

  /** The page learns of its new size after the browser. Until then it would be laid out and measured for the old one. */
  async shrinkTo(place: Bounds): Promise<void> {
    await this.frame.setBounds(place)
    const hasShrunk = async () => (await this.session.evaluate('innerWidth')).value <= place.width
    await poll(hasShrunk, { everyMs: 20, limitMs: shrinkLimitMs })
  }

  /** The window is higher than its content by the frame's share. */
  async fitHeight(contentHeight: number): Promise<void> {
    const [{ bounds }, { value: innerHeight }] = await Promise.all([
      this.frame.read(),
      this.session.evaluate('innerHeight'),
    ])
    await this.frame.setBounds({ height: bounds.height - innerHeight + contentHeight })
  }

  close(): void {
    this.browser.targets.close(this.session)
  }
}
