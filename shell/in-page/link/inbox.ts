import { decodeValue } from '../../../lib/pure/wire/value-codec.ts'
import { type MainMessage, retryAfterMs } from '../../wire/link.ts'
import type { Frame } from './sealed-socket.ts'

export type Delivered = Exclude<MainMessage, { kind: 'bytes' }>

/** Turns the main process's frames into messages, in order, even when one must wait for its bytes. */
export class Inbox {
  private readonly waiting: Frame[] = []
  private parts: Uint8Array[] = []
  private reading = false

  constructor(
    private readonly deliver: (message: Delivered) => void,
    private readonly fetched: (path: string) => void,
  ) {}

  add(frame: Frame): void {
    this.waiting.push(frame)
    if (!this.reading) void this.readAll()
  }

  private async readAll(): Promise<void> {
    this.reading = true
    for (let frame = this.waiting.shift(); frame !== undefined; frame = this.waiting.shift()) {
      if (typeof frame !== 'string') this.parts.push(new Uint8Array(frame))
      else {
        for (const line of frame.split('\n')) await this.read(line).catch(reportError)
      }
    }
    this.reading = false
  }

  private async read(text: string): Promise<void> {
    const { parts } = this
    this.parts = []
    const message = decodeValue({ text, parts }) as MainMessage
    if (message.kind !== 'bytes') return this.deliver(message)
    this.parts = [...parts, await fetchPatiently(message.path, message.size)]
    this.fetched(message.path)
  }
}

/** A fetch is cut when the computer goes to sleep, and fails until it is awake. */
async function fetchPatiently(path: string, size: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(size)
  while (!(await fetchInto(bytes, path).catch(() => false))) {
    await new Promise(resolve => setTimeout(resolve, retryAfterMs))
  }
  return bytes
}

/** Returns whether all bytes came. Reads the stream, since `arrayBuffer()` takes half as long again. */
async function fetchInto(bytes: Uint8Array, path: string): Promise<boolean> {
  let filled = 0
  for await (const chunk of (await fetch(path)).body ?? []) {
    bytes.set(chunk, filled)
    filled += chunk.length
  }
  return filled === bytes.length
}
