/*
 * Speaks to a local X server over its Unix socket. `open` looks up the cookie, sends the greeting
 * and finds the root window in the answer. After that `send` writes requests that need no reply,
 * while `ask` writes one and reads packets until its reply comes. Both share one count of
 * requests, which has to match the server's, so every request must go through `send`.
 */
import { readFile } from 'node:fs/promises'
import { connect, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { ByteReader } from './byte-reader.ts'

const littleEndian = 0x6c
const protocolVersion = 11
const packetBytes = 32
const errorPacket = 0
const replyPacket = 1
const internAtom = 16
const getProperty = 20

export const words = (...values: number[]): Buffer => Buffer.from(Uint32Array.from(values).buffer)
/**
 * Adds what is missing to a multiple of four: three zero bytes after 5, none after 8.
 */
const padded = (bytes: Buffer): Buffer => Buffer.concat([bytes, Buffer.alloc(-bytes.length & 3)])
const shorts = (...values: number[]) => Buffer.from(Uint16Array.from(values).buffer)

/** As much of the X11 protocol as it takes to send requests to a local display and read their replies. */
export class X11Connection {
  private readonly questions = new SerialQueue()
  private sequence = 0

  private constructor(
    private readonly socket: Socket,
    private readonly reader: ByteReader,
    readonly rootWindow: number,
  ) {}

  static async open(env: NodeJS.ProcessEnv): Promise<X11Connection> {
    // `:0.0` and `unix:0` both give `0`. A display with a host name before the colon doesn't
    // match.
    const display = env.DISPLAY?.match(/^(?:unix)?:(\d+)/)?.[1]
    if (!display) throw new Error('There is no local X11 display')
    const { name, data } = await findCookie(env.XAUTHORITY ?? join(homedir(), '.Xauthority'), display)
    // Failures reach whoever reads next.
    const socket = connect(`/tmp/.X11-unix/X${display}`).on('error', () => {})
    const reader = new ByteReader(socket)
    const greeting = shorts(littleEndian, protocolVersion, 0, name.length, data.length, 0)
    socket.write(Buffer.concat([greeting, padded(name), padded(data)]))

    const head = await reader.read(8)
    // The length at byte 6 counts units of four bytes.
    const setup = await reader.read(4 * head.readUInt16LE(6))
    if (head[0] !== replyPacket) throw new Error('The X server refuses the connection')
    const vendorBytes = (setup.readUInt16LE(16) + 3) & ~3
    const formatBytes = 8 * setup.readUInt8(21)
    // The first screen begins with its root window, after 32 fixed bytes, the padded vendor name
    // and eight bytes per format. A 20-byte name and 7 formats put it at 108.
    return new X11Connection(socket, reader, setup.readUInt32LE(32 + vendorBytes + formatBytes))
  }

  /** Returns the request's sequence number. */
  send(opcode: number, body: Buffer): number {
    // The length counts units of four bytes and includes the header, so a body of 4 bytes gives 2.
    // The body must come already padded.
    this.socket.write(Buffer.concat([shorts(opcode, 1 + body.length / 4), body]))
    this.sequence = (this.sequence + 1) & 0xffff
    return this.sequence
  }

  async atom(name: string): Promise<number> {
    const reply = await this.ask(internAtom, Buffer.concat([words(name.length), padded(Buffer.from(name))]))
    return reply.readUInt32LE(8)
  }

  /** Empty when the window hasn't got it. A text may be followed by padding. */
  async property(window: number, name: string): Promise<Buffer> {
    // Reads any type from the start, up to 1024 units of four bytes; what lies beyond 4096 bytes
    // is left out.
    const reply = await this.ask(getProperty, words(window, await this.atom(name), 0, 0, 1024))
    return reply.subarray(packetBytes)
  }

  async propertyWords(window: number, name: string): Promise<number[]> {
    // The copy gets a buffer of its own that starts at 0, whereas `.buffer` of a slice would be
    // the whole memory behind it.
    return [...new Uint32Array(Uint8Array.from(await this.property(window, name)).buffer)]
  }

  close(): void {
    this.socket.destroy()
  }

  private ask(opcode: number, body: Buffer): Promise<Buffer> {
    // One question at a time: the next reply in the stream then belongs to the one just sent.
    return this.questions.run(async () => {
      const sequence = this.send(opcode, body)
      // Events, and errors of requests that have no reply, may come first.
      for (;;) {
        const packet = await this.reader.read(packetBytes)
        if (packet[0] === replyPacket)
          return Buffer.concat([packet, await this.reader.read(4 * packet.readUInt32LE(4))])
        // An error with another number belongs to an earlier request made through `send`, and is
        // passed over.
        if (packet[0] === errorPacket && packet.readUInt16LE(2) === sequence) throw new Error(`X11 error ${packet[1]}`)
      }
    })
  }
}

/** Each entry of an authority file is a family, then host, display, name and data, each led by its length. */
async function findCookie(path: string, display: string): Promise<{ name: Buffer; data: Buffer }> {
  const file = (await unlessMissing(readFile(path))) ?? Buffer.alloc(0)
  let at = 0
  const field = () => {
    const start = at + 2
    at = start + file.readUInt16BE(at)
    return file.subarray(start, at)
  }
  while (at < file.length) {
    at += 2
    const [, number, name, data] = [field(), field(), field(), field()]
    // An entry with an empty number holds for any display. The first that fits wins.
    if (['', display].includes(String(number))) return { name, data }
  }
  // With no cookie the greeting goes out with two empty fields, and the server decides whether to
  // let it in.
  return { name: Buffer.alloc(0), data: Buffer.alloc(0) }
}
