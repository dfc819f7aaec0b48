/*
 * Cuts the bytes that come from Chromium into messages and hands each to the session that its
 * `sessionId` names, while all sessions write to one output with ids from one counter. Sessions
 * form a tree: an attachment heard on one opens a child, and the end of a parent ends its
 * children, so closing the input ends them all.
 */
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { type IncomingMessage, Session } from './session.ts'

/** Chromium's debugging pipe: JSON messages, each ended by a NUL byte, of all sessions together. */
export class Pipe {
  /** The browser's own session. The others come with its `attached` event, and with theirs. */
  readonly root: Session
  /**
   * The root's key is `undefined`, which is also what a message without a `sessionId` looks up.
   */
  private readonly sessions = new Map<string | undefined, Session>()
  private unfinished: Buffer[] = []
  private lastId = 0

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    this.root = this.open()
    input.on('data', (chunk: Buffer) => this.read(chunk))
    input.on('close', () => this.root.end())
    for (const stream of [input, output]) stream.on('error', () => this.root.end())
  }

  private open(sessionId?: string, target?: Protocol.Target.TargetInfo): Session {
    const write = (method: string, params: unknown) => {
      this.output.write(`${JSON.stringify({ id: ++this.lastId, sessionId, method, params })}\0`)
      return this.lastId
    }
    const session = new Session(write, sessionId, target)
    this.sessions.set(sessionId, session)
    session.events.on('ended', () => this.sessions.delete(sessionId))
    session.events.on('Target.detachedFromTarget', event => this.sessions.get(event.sessionId)?.end())
    session.events.on('Target.attachedToTarget', event => {
      const child = this.open(event.sessionId, event.targetInfo)
      const stopFollowing = session.events.on('ended', () => child.end())
      // A child that ends first takes its listener off the parent, which may live much longer.
      child.events.on('ended', stopFollowing)
      session.events.emit('attached', child, event.waitingForDebugger)
    })
    return session
  }

  private read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      // After a chunk `{"id":`, the chunk `1}\0{` has its NUL at 2: the text becomes `{"id":1}`,
      // `start` becomes 3, and the last `{` is kept.
      const text = Buffer.concat([...this.unfinished, chunk.subarray(start, end)]).toString()
      this.unfinished = []
      start = end + 1
      const message: IncomingMessage = JSON.parse(text)
      this.sessions.get(message.sessionId)?.receive(message)
    }
    if (start < chunk.length) this.unfinished.push(chunk.subarray(start))
  }
}
