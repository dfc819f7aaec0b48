import type { ConnectOverCDPTransport } from 'playwright-core'
import type { WebSocket } from 'ws'

interface Message {
  id: number
  method?: string
  params?: { type?: string; targetInfo?: { type: string } }
  error?: object
}

const stirEveryMs = 1000
/** Above all ids that the driver gives. */
const firstStirId = 1e9

/** Carries the driver's messages to Chromium and back, and helps it over what Chromium holds back or calls otherwise. */
export class DriverTransport implements ConnectOverCDPTransport {
  onmessage?: (message: object) => void
  onclose?: () => void
  private readonly stirring = new Map<number, NodeJS.Timeout>()

  constructor(
    private readonly socket: WebSocket,
    private readonly watchesNetwork: boolean,
  ) {
    socket.on('error', () => socket.terminate())
    socket.on('message', data => this.receive(JSON.parse(String(data))))
    socket.on('close', () => {
      for (const id of this.stirring.keys()) this.rest(id)
      this.onclose?.()
    })
  }

  send(command: object): void {
    const message = command as Message
    const isUnwanted = message.method === 'Network.enable' && !this.watchesNetwork
    this.write(isUnwanted ? { ...message, method: 'Network.disable' } : message)
    if (message.method === 'Input.dispatchMouseEvent') this.stir(message)
  }

  close(): void {
    this.socket.close()
  }

  private receive(message: Message): void {
    const { id, params, error } = message
    const isStir = id >= firstStirId
    // The window may go before it has answered, and then it takes no move either.
    if (!isStir || error) this.rest(id % firstStirId)
    if (isStir) return
    // An installed application's window has a type of its own, which Playwright would pass by.
    if (params?.targetInfo?.type === 'app') params.targetInfo.type = 'page'
    // Playwright needs a turn of the event loop between an answer and the events that follow it.
    setImmediate(() => this.onmessage?.(message))
  }

  /**
   * On a busy machine Chromium may hold back a driven click until the mouse moves again, as a hand's would. So it is
   * moved on the spot, again and again, until its last event is answered.
   */
  private stir({ id, params, ...message }: Message): void {
    const move = { ...message, id: id + firstStirId, params: { ...params, type: 'mouseMoved' } }
    this.stirring.set(id, setInterval(() => this.write(move), stirEveryMs).unref())
  }

  private rest(id: number): void {
    clearInterval(this.stirring.get(id))
    this.stirring.delete(id)
  }

  private write(message: object): void {
    this.socket.send(JSON.stringify(message))
  }
}
