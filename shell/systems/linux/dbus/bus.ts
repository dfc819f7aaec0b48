import { connect, type Socket } from 'node:net'
import { Emitter, type Unsubscribe } from '../../../../lib/pure/emitter.ts'
import { type Deferred, deferred } from '../../../../lib/pure/waiting/deferred.ts'
import { ByteReader } from '../byte-reader.ts'
import { encodeMessage, type Message, readMessage } from './message.ts'

export interface BusObject {
  service: string
  path: string
  interface: string
}

/** Returns the reply's signature and values, or nothing for an empty reply. */
export type Method = (body: unknown[], call: Message) => [signature: string, ...values: unknown[]] | undefined

export const daemon = {
  service: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

/** `OK`, a blank, the server's id in 32 digits, and the line's end. */
const acceptanceBytes = 37

/** A connection to a D-Bus message bus, with as much of the protocol as the desktop's services need. */
export class Bus {
  readonly events = new Emitter<{ signal: [message: Message]; closed: [] }>()
  /** The connection's own name on the bus. */
  name = ''
  private readonly calls = new Map<number, Deferred<unknown[]>>()
  private readonly objects = new Map<string, Record<string, Method>>()
  private lastSerial = 0

  private constructor(private readonly socket: Socket) {}

  static async connect(address: string): Promise<Bus> {
    // Failures reach whoever reads next.
    const socket = connect(socketPath(address)).on('error', () => {})
    const reader = new ByteReader(socket)
    socket.write(`\0AUTH EXTERNAL ${Buffer.from(String(process.getuid?.())).toString('hex')}\r\n`)
    if (String(await reader.read(2)) !== 'OK') {
      socket.destroy()
      throw new Error('The bus refuses the connection')
    }
    await reader.read(acceptanceBytes - 2)
    socket.write('BEGIN\r\n')

    const bus = new Bus(socket)
    void bus.readAll(reader)
    bus.name = String(await bus.call(daemon, 'Hello'))
    return bus
  }

  async call(object: BusObject, member: string, signature = '', body: unknown[] = []): Promise<unknown[]> {
    if (this.socket.destroyed) throw new Error('The bus has closed')
    const reply = deferred<unknown[]>()
    this.calls.set(this.send({ kind: 'call', ...object, destination: object.service, member, signature, body }), reply)
    return reply.promise
  }

  /** Hears a signal of a service, from any of its objects. */
  async listen(
    source: Omit<BusObject, 'path'>,
    member: string,
    listener: (body: unknown[], signal: Message) => void,
  ): Promise<Unsubscribe> {
    const rule = `type='signal',sender='${source.service}',interface='${source.interface}',member='${member}'`
    const unsubscribe = this.events.on('signal', async signal => {
      if (signal.interface !== source.interface || signal.member !== member) return
      // The rule filters only what is broadcast. Anybody, of any user, can address a signal to this connection.
      if (!signal.destination || signal.sender === (await this.ownerOf(source.service))) listener(signal.body, signal)
    })
    await this.call(daemon, 'AddMatch', 's', [rule])
    return () => {
      unsubscribe()
      // A closed bus has no rules left.
      this.call(daemon, 'RemoveMatch', 's', [rule]).catch(() => {})
    }
  }

  /** Tells when a service joins the bus or leaves it. */
  watchService(service: string, listener: (isThere: boolean) => void): Promise<Unsubscribe> {
    return this.listen(daemon, 'NameOwnerChanged', ([name, , owner]) => name === service && listener(owner !== ''))
  }

  /** Offers an object to the others on the bus. Its methods are told apart by name alone. */
  offer(path: string, methods: Record<string, Method>): void {
    this.objects.set(path, methods)
  }

  signal(source: Omit<BusObject, 'service'>, member: string, signature = '', body: unknown[] = [], to?: string): void {
    this.send({ kind: 'signal', ...source, member, signature, body, destination: to })
  }

  close(): void {
    this.socket.destroy()
  }

  private ownerOf(service: string): Promise<string | undefined> {
    return this.call(daemon, 'GetNameOwner', 's', [service]).then(String, () => undefined)
  }

  private send(message: Omit<Message, 'serial'>): number {
    this.socket.write(encodeMessage({ ...message, serial: ++this.lastSerial }))
    return this.lastSerial
  }

  private async readAll(reader: ByteReader): Promise<void> {
    try {
      for (;;) {
        const message = await readMessage(reader)
        if (message) this.receive(message)
      }
    } catch (error) {
      this.close()
      for (const reply of this.calls.values()) reply.reject(error)
      this.events.emit('closed')
    }
  }

  private receive(message: Message): void {
    const { kind, replySerial = 0, errorName, body } = message
    const reply = this.calls.get(replySerial)
    this.calls.delete(replySerial)
    if (kind === 'return') reply?.resolve(body)
    if (kind === 'error') reply?.reject(new Error(`${errorName}: ${body[0]}`))
    if (kind === 'signal') this.events.emit('signal', message)
    if (kind === 'call') this.answer(message)
  }

  private answer(call: Message): void {
    const { path = '', member = '' } = call
    const reply = { replySerial: call.serial, destination: call.sender }
    const refuse = (error: string, text: string) =>
      this.send({
        kind: 'error',
        ...reply,
        errorName: `${daemon.interface}.Error.${error}`,
        signature: 's',
        body: [text],
      })

    const methods = this.objects.get(path)
    if (!methods || !Object.hasOwn(methods, member)) {
      refuse('UnknownMethod', `${path} has no method ${member}`)
      return
    }
    try {
      const [signature = '', ...body] = methods[member]?.(call.body, call) ?? []
      this.send({ kind: 'return', ...reply, signature, body })
    } catch (error) {
      refuse('Failed', String(error))
    }
  }
}

function socketPath(address: string): string {
  const [, kind, name] = address.match(/unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/) ?? []
  if (!name) throw new Error(`The bus address ${address} names no local socket`)
  return (kind === 'abstract' ? '\0' : '') + decodeURIComponent(name)
}
