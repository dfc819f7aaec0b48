export type Frame = string | ArrayBuffer

/** A queue without arrays, whose methods and index setters a page could replace. */
function createQueue<T>() {
  type Link = { item: T; next: Link | undefined }
  let first: Link | undefined
  let last: Link | undefined
  return {
    add(item: T): void {
      const link = { item, next: undefined }
      if (first && last) last.next = link
      else first = link
      last = link
    },
    take(): T | undefined {
      const item = first?.item
      first = first?.next
      if (!first) last = undefined
      return item
    },
  }
}

/**
 * A socket that the page's scripts can't get hold of, whatever they patch later: everything that touches it is taken
 * now, before they run, and nothing that they could replace is called while one of its events is under way.
 */
export function openSealedSocket(url: string, receive: (frame: Frame) => void) {
  const socket = new WebSocket(url)
  const write = socket.send.bind(socket)
  const { apply } = Reflect
  const { isView } = ArrayBuffer
  const dataOf = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')?.get as () => Frame
  const later = scheduler.postTask.bind(scheduler)
  const urgently = Object.assign(Object.create(null), { priority: 'user-blocking' })
  const early = createQueue<string | BufferSource>()
  let isOpen = false

  socket.binaryType = 'arraybuffer'
  socket.onopen = () => {
    isOpen = true
    for (let frame = early.take(); frame !== undefined; frame = early.take()) write(frame)
  }
  socket.onmessage = event => {
    const frame = apply(dataOf, event, [])
    // In a task of its own, or the page's listeners would find the socket in `window.event`.
    void later(() => receive(frame), urgently)
  }

  const send = (frame: string | BufferSource) => (isOpen ? write(frame) : early.add(frame))
  return {
    sendText: (text: string) => send(text),
    sendBytes(bytes: Uint8Array): void {
      // A text that was smuggled in here would pass for a whole message, on any channel.
      if (!isView(bytes)) throw new TypeError('Expected bytes')
      send(bytes as Uint8Array<ArrayBuffer>)
    },
  }
}
