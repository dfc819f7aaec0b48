import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { promisify } from 'node:util'
import sharp from 'sharp'
import { expect, onTestFinished } from 'vitest'
import type { Guest, Partition, PartitionOptions } from '../../index.ts'
import type { RunningShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent } from '../waiting.fixture.ts'

/** Where `show` puts a guest. */
export const area = { x: 200, y: 100, width: 600, height: 400 }

/** Makes an element fill its page, so that any click meets it. */
export const fill = 'style="position: fixed; inset: 0; width: 100%; height: 100%; border: 0"'

export async function load(guest: Guest, url: string): Promise<void> {
  const loaded = nextEvent(guest.events, 'loaded')
  guest.load(url)
  await loaded
}

/** Pages say what has happened to them in their title. */
export function titleBecomes(guest: Guest, title: string): Promise<void> {
  return eventually(() => expect(guest.state.title).toBe(title))
}

export async function colourAt(png: Uint8Array, left: number, top: number): Promise<string> {
  const pixel = await sharp(png).extract({ left, top, width: 1, height: 1 }).removeAlpha().raw().toBuffer()
  return `#${pixel.toString('hex')}`
}

/** Guests in a running shell, which end with the test. */
export class TestGuests {
  constructor(private readonly running: RunningShell) {}

  async partition(options: Partial<PartitionOptions> = {}): Promise<Partition> {
    const partition = await this.running.shell.guests.openPartition({ name: randomUUID(), lasting: true, ...options })
    onTestFinished(() => partition.close())
    return partition
  }

  /** A hidden guest in a partition of its own, with its page loaded. */
  async open(url: string, options?: Partial<PartitionOptions>): Promise<Guest> {
    return this.openIn(await this.partition(options), url)
  }

  async openIn(partition: Partition, url: string): Promise<Guest> {
    const guest = partition.createGuest()
    await load(guest, url)
    return guest
  }

  async show(guest: Guest): Promise<void> {
    guest.setBounds(area)
    guest.setVisible(true)
    await eventually(async () => expect(await guest.evaluate('innerWidth')).toBe(area.width))
    await guest.capture()
  }

  /** With the real mouse, at a point of a guest that lies at `area`. */
  async click(guest: Guest, x = 50, y = 50, button = 1): Promise<void> {
    // Chromium learns a moment after drawing where its frames lie, and until then the pointer misses them.
    await guest.evaluate(
      `addEventListener('pointerover', () => { globalThis.isPointedAt = true }); isPointedAt = false`,
    )
    await eventually(async () => {
      await this.running.pointAt(area.x - 10, area.y - 10)
      await this.running.pointAt(area.x + x, area.y + y)
      expect(await guest.evaluate('isPointedAt')).toBe(true)
    })
    await this.running.xdotool('click', button)
  }

  /** What the real screen shows at a point of the window's page. */
  async colourOnScreen(x: number, y: number): Promise<string> {
    const { desktop, window } = this.running
    const options = { env: desktop.env, encoding: 'buffer', maxBuffer: Infinity } as const
    const { stdout } = await promisify(execFile)('import', ['-window', 'root', 'png:-'], options)
    const { x: left, y: top, width } = window.bounds()
    const rim = (width - window.contentSize().width) / 2
    return colourAt(stdout, left + rim + x, top + rim + y)
  }
}
