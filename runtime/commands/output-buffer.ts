/** The beginning and the end of a text that may be of any length. */
export class OutputBuffer {
  private head = ''
  private tail = ''
  private total = 0

  /** Both limits count UTF-16 code units. */
  constructor(
    private readonly headLimit: number,
    private readonly tailLimit: number,
  ) {}

  /** Of everything that was added, kept or not. */
  get length(): number {
    return this.total
  }

  add(text: string): void {
    const room = this.headLimit - this.head.length
    this.total += text.length
    this.head += text.slice(0, room)
    this.tail += text.slice(room)
    // Cutting copies the text, so it waits until there is as much to drop as to keep.
    if (this.tail.length > 2 * this.tailLimit) this.tail = this.tail.slice(-this.tailLimit)
  }

  /** What is kept, and how much isn't. */
  text(): string {
    const { head, total } = this
    const tail = this.tail.slice(-this.tailLimit)
    const omitted = total - head.length - tail.length
    if (omitted === 0) return head + tail
    // Half of a surrogate pair is no text, and a model service may refuse the request for it.
    const before = head.replace(/[\ud800-\udbff]$/, '')
    const after = tail.replace(/^[\udc00-\udfff]/, '')
    return `${before}\n[… ${omitted} characters omitted …]\n${after}`
  }
}
