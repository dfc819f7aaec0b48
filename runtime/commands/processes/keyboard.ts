import { writeSync } from 'node:fs'
import { hasErrorCode } from '../../../lib/system-error.ts'

const retryMs = 20

/**
 * Types into a terminal as fast as its program reads. The terminal package's own `write` spins while the terminal
 * is full, which would hang the runtime for good on a program that reads nothing.
 */
export class Keyboard {
  private waiting = Buffer.alloc(0)
  private retry: NodeJS.Timeout | undefined
  private closed = false

  constructor(private readonly descriptor: number) {}

  type(text: string): void {
    this.waiting = Buffer.concat([this.waiting, Buffer.from(text)])
    this.flush()
  }

  /** The descriptor's number may be given to another file from now on. */
  close(): void {
    this.closed = true
  }

  private flush(): void {
    clearTimeout(this.retry)
    try {
      while (!this.closed && this.waiting.length > 0) {
        this.waiting = this.waiting.subarray(writeSync(this.descriptor, this.waiting))
      }
    } catch (error) {
      // Any other failure means that the program has left the terminal, which its exit will tell.
      if (hasErrorCode(error, 'EAGAIN')) this.retry = setTimeout(() => this.flush(), retryMs).unref()
    }
  }
}
