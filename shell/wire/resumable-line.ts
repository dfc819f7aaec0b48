/** How long a frame waits to be confirmed, and so how long its sender holds on to it. */
const confirmAfterMs = 250
/** More pieces on their way would only fill new memory at both ends, which takes longer than sending them. */
const piecesUnderWay = 3

export type LineFrame = string | Uint8Array

interface Unconfirmed {
  frame: LineFrame
  number: number
  isPiece: boolean
  next: Unconfirmed | undefined
}

/**
 * One end of a conversation that outlasts its sockets: Chromium cuts them all when the computer goes to sleep. Each end
 * keeps what it has sent until the other confirms it, by a text that is only the count of the frames it has received.
 *
 * It also runs among a page's scripts, so it uses no array and no built-in method, which those could replace.
 */
export class ResumableLine {
  private write: ((frame: LineFrame) => void) | undefined
  /** On a later socket, only the other end's count says where to go on. */
  private stage: 'new' | 'flowing' | 'interrupted' = 'new'
  private oldest: Unconfirmed | undefined
  private newest: Unconfirmed | undefined
  /** The oldest that this socket hasn't been given. */
  private unwritten: Unconfirmed | undefined
  private pieces = 0
  private sent = 0
  private received = 0
  private owesCount = false

  constructor(private readonly after: (delayMs: number, work: () => void) => void) {}

  /** Nothing more may be heard from an earlier socket. */
  connect(write: (frame: LineFrame) => void): void {
    this.write = write
    this.confirm()
    if (this.stage === 'new') this.flow()
    else this.stage = 'interrupted'
  }

  disconnect(): void {
    this.write = undefined
  }

  /** Of the pieces of something large, only a few are under way at a time, and what comes later waits behind them. */
  send(frame: LineFrame, isPiece = false): void {
    const kept = { frame, number: ++this.sent, isPiece, next: undefined }
    if (this.newest) this.newest.next = kept
    this.oldest ??= kept
    this.newest = kept
    this.unwritten ??= kept
    this.writeOn()
  }

  /** Returns whether the frame is for the line's user. */
  hear(frame: string | object): boolean {
    const count = typeof frame === 'string' ? +frame : -1
    if (count >= 0) {
      this.forgetUpTo(count)
      if (this.stage === 'interrupted') this.flow()
      else this.writeOn()
      return false
    }
    this.received++
    // Bytes may be a piece that others wait for.
    if (typeof frame !== 'string') this.confirm()
    else if (!this.owesCount) {
      this.after(confirmAfterMs, () => this.confirm())
      this.owesCount = true
    }
    return true
  }

  private confirm(): void {
    this.owesCount = false
    this.write?.(`${this.received}`)
  }

  private forgetUpTo(count: number): void {
    while (this.oldest && this.oldest.number <= count) {
      if (this.oldest.isPiece) this.pieces--
      this.oldest = this.oldest.next
    }
    if (!this.oldest) this.newest = undefined
  }

  private flow(): void {
    this.stage = 'flowing'
    this.unwritten = this.oldest
    this.pieces = 0
    this.writeOn()
  }

  private writeOn(): void {
    if (this.stage !== 'flowing') return
    while (this.unwritten && !(this.unwritten.isPiece && this.pieces === piecesUnderWay)) {
      const { frame, isPiece, next } = this.unwritten
      if (isPiece) this.pieces++
      this.unwritten = next
      this.write?.(frame)
    }
  }
}
