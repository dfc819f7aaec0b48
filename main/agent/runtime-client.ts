import { rpcErrorCodes } from '../../common/runtime/index.ts'
import { type Deferred, deferred } from '../../lib/pure/deferred.ts'
import { fieldsOf, isRecord, parseJson } from '../../lib/pure/records.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { Timers } from '../../lib/timers.ts'
import { RuntimeRpcError, RuntimeTransportError } from './runtime-errors.ts'
import { type RuntimeLaunch, RuntimeProcess } from './runtime-process.ts'

const requestTimeoutMs = 15_000
const maxUnreadBytes = 8 * MiB

/** Starts one runtime and asks it things, in lines of JSON. It doesn't listen to what the runtime says unasked. */
export class RuntimeClient {
  private readonly pending = new Map<unknown, Deferred<unknown>>()
  private readonly timers = new Timers()
  private process: RuntimeProcess | undefined
  private isConnected = false
  private lastId = 0
  private buffered = ''

  constructor(
    private readonly launch: RuntimeLaunch,
    private readonly appVersion: string,
  ) {}

  /** The caller stops the client also when this fails. */
  async start(): Promise<unknown> {
    if (this.process) throw new RuntimeTransportError('RUNTIME_ALREADY_STARTED', 'Runtime already started')
    this.process = new RuntimeProcess(this.launch)
    this.isConnected = true
    const { child } = this.process
    child.stdout.setEncoding('utf8').on('data', (chunk: string) => this.receive(chunk))
    child.stdin.on('error', () => this.disconnect('RUNTIME_DISCONNECTED', 'Runtime transport closed'))
    child.on('error', () => this.disconnect('RUNTIME_START_FAILED', 'Runtime process failed to start'))
    child.on('exit', () => this.disconnect('RUNTIME_DISCONNECTED', 'Runtime disconnected'))

    const clientInfo = { name: 'virelo_desktop', title: 'Virelo Desktop', version: this.appVersion }
    const result = await this.request('initialize', { clientInfo, capabilities: { experimentalApi: true } })
    this.send({ method: 'initialized', params: {} })
    return result
  }

  async request(method: string, params: object, timeoutMs = requestTimeoutMs): Promise<unknown> {
    if (!this.isConnected) throw new RuntimeTransportError('RUNTIME_DISCONNECTED', 'Runtime not connected')
    const id = ++this.lastId
    const answer = deferred<unknown>()
    const cancelTimeout = this.timers.after(timeoutMs, () =>
      answer.reject(new RuntimeTransportError('RUNTIME_TIMEOUT', 'Runtime request timed out')),
    )
    this.pending.set(id, answer)
    this.send({ id, method, params })
    try {
      return await answer.promise
    } finally {
      cancelTimeout()
      this.pending.delete(id)
    }
  }

  async stop(): Promise<void> {
    this.disconnect('RUNTIME_STOPPED', 'Runtime stopped')
    await this.process?.stop()
  }

  private send(message: object): void {
    if (this.isConnected) this.process?.child.stdin.write(`${JSON.stringify(message)}\n`)
  }

  private receive(chunk: string): void {
    if (!this.isConnected) return
    const unread = this.buffered + chunk
    if (Buffer.byteLength(unread) > maxUnreadBytes) {
      this.disconnect('RUNTIME_MESSAGE_LIMIT', 'Runtime message limit exceeded')
      return
    }
    const lines = unread.split('\n')
    this.buffered = lines.pop() ?? ''
    for (const line of lines.filter(line => line.trim())) this.dispatch(parseJson(line))
  }

  private dispatch(message: unknown): void {
    if (!isRecord(message)) this.disconnect('RUNTIME_PROTOCOL_ERROR', 'Invalid runtime protocol message')
    else if (typeof message.method !== 'string') this.settle(message)
    else if (message.id !== undefined) {
      this.send({
        id: message.id,
        error: { code: rpcErrorCodes.methodNotFound, message: 'Interactive requests unavailable' },
      })
    }
  }

  private settle({ id, result, error }: Record<string, unknown>): void {
    const answer = this.pending.get(id)
    if (error) answer?.reject(new RuntimeRpcError(Number(fieldsOf(error).code)))
    else answer?.resolve(result)
  }

  private disconnect(code: string, message: string): void {
    this.isConnected = false
    for (const answer of this.pending.values()) answer.reject(new RuntimeTransportError(code, message))
  }
}
