import { retryAfterMs } from '../../wire/link.ts'
import { ResumableLine } from '../../wire/resumable-line.ts'

export type Frame = string | ArrayBuffer

/**
 * A socket that the page's scripts can't get hold of, whatever they patch later: everything that touches it is taken
 * now, before they run, and nothing that they could replace is called while one of its events is under way. When it is
 * cut, another takes its place and no frame is lost.
 */
export function openSealedSocket(url: string, receive: (frame: Frame) => void) {
  const Socket = WebSocket
  const { send, addEventListener } = WebSocket.prototype
  const { apply } = Reflect
  const { isView } = ArrayBuffer
  const setBinaryType = Object.getOwnPropertyDescriptor(WebSocket.prototype, 'binaryType')?.set as () => void
  const dataOf = Object.getOwnPropertyDescriptor(MessageEvent.prototype, 'data')?.get as () => Frame
  const postTask = scheduler.postTask.bind(scheduler)
  const after = (delay: number, work: () => void) => {
    const options = { __proto__: null, delay, priority: 'user-blocking' } as const
    void postTask(work, options)
  }
  const line = new ResumableLine(after)
  const documentId = crypto.randomUUID()

  function connect(): void {
    const socket = new Socket(url, documentId)
    const on = (name: string, listener: (event: Event) => void) => apply(addEventListener, socket, [name, listener])
    apply(setBinaryType, socket, ['arraybuffer'])
    on('open', () => line.connect(frame => apply(send, socket, [frame])))
    on('message', event => {
      const frame = apply(dataOf, event, [])
      // In a task of its own, or the page's listeners would find the socket in `window.event`.
      if (line.hear(frame)) after(0, () => receive(frame))
    })
    on('close', () => {
      line.disconnect()
      after(retryAfterMs, connect)
    })
  }

  connect()
  return {
    sendText: (text: string) => line.send(text),
    sendBytes(bytes: Uint8Array, isPiece = false): void {
      // A text that was smuggled in here would pass for a whole message, on any channel.
      if (!isView(bytes)) throw new TypeError('Expected bytes')
      line.send(bytes, isPiece)
    },
  }
}
