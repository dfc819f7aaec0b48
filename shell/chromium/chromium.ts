import { Emitter } from '../../lib/pure/emitter.ts'
import type { Addresses } from '../pages/addresses.ts'
import { grantedPermissions } from '../pages/manifest.ts'
import { ChromiumProcess, type Command } from './chromium-process.ts'
import { checkVersion } from './find-chromium.ts'
import type { Session } from './session.ts'
import { Targets } from './targets.ts'

/** On a full disk, for one, Chromium neither answers nor ends. */
const startLimitMs = 60_000

/** One run of Chromium, with the application installed in it. */
export interface Browser {
  session: Session
  targets: Targets
}

/** Keeps a Chromium at hand: whoever asks after one has died gets a new one. */
export class Chromium {
  private readonly runs = new Emitter<{ started: [browser: Browser] }>()
  private running: Browser | undefined
  private process: ChromiumProcess | undefined
  private starting: Promise<Browser> | undefined
  private closed = false

  constructor(
    readonly command: () => Command,
    private readonly addresses: Addresses,
  ) {}

  browser(): Promise<Browser> {
    if (this.closed) return Promise.reject(new Error('The application is ending'))
    if (!this.starting || this.process?.session.ended) this.starting = this.start()
    return this.starting
  }

  /** Calls back with the Chromium that runs now, and with every later one before anybody else gets it. */
  forEachRun(prepare: (browser: Browser) => void): void {
    this.runs.on('started', prepare)
    if (this.running && !this.running.session.ended) prepare(this.running)
  }

  async close(): Promise<void> {
    this.closed = true
    await this.process?.end()
  }

  private async start(): Promise<Browser> {
    const previous = this.process
    this.process = undefined
    // A profile admits one Chromium at a time.
    if (previous) await previous.end()
    if (this.closed) throw new Error('The application is ending')

    const process = new ChromiumProcess(this.command())
    this.process = process
    const tooLate = setTimeout(() => void process.end(), startLimitMs)
    try {
      this.running = await this.prepare(process.session)
      this.runs.emit('started', this.running)
      return this.running
    } catch (error) {
      const died = process.session.ended
      await process.end()
      throw died ? new Error(`Chromium didn't start. ${process.lastWords}`.trim(), { cause: error }) : error
    } finally {
      clearTimeout(tooLate)
    }
  }

  private async prepare(session: Session): Promise<Browser> {
    const targets = new Targets(session)
    checkVersion((await session.send('Browser.getVersion')).product)
    const { origin, installUrl } = this.addresses
    await session.send('PWA.install', { manifestId: `${origin}/`, installUrlOrBundleUrl: installUrl }).catch(error => {
      if (!String(error).includes('already installed')) throw error
    })
    for (const name of grantedPermissions) {
      session.post('Browser.setPermission', { permission: { name }, setting: 'granted', origin })
    }
    return { session, targets }
  }
}
