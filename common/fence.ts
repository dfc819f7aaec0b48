import { DesktopError, standardMessages } from './errors/index.ts'

/**
 * Remembers what an operation belongs to (an account revision, an epoch, a turn) when the user acts,
 * and is asked again after every wait.
 */
export class Fence {
  private readonly marks: readonly unknown[]

  constructor(
    private readonly readMarks: () => readonly unknown[],
    private readonly code = 'SESSION_CHANGED',
    private readonly message: string = standardMessages.SESSION_CHANGED,
  ) {
    this.marks = readMarks()
  }

  get holds(): boolean {
    return this.readMarks().every((mark, index) => mark === this.marks[index])
  }

  check(): void {
    if (!this.holds) throw new DesktopError(this.code, this.message)
  }

  /** Waits, then checks. A failure that comes after the change belongs to the past as much as a result would. */
  async after<T>(work: Promise<T>): Promise<T> {
    try {
      return await work
    } finally {
      this.check()
    }
  }
}
