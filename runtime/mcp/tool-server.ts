import { messageOf } from '../../lib/pure/text/message-of.ts'
import { SingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import type { Environment } from '../config/config.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { Connection, RemoteResult, RemoteTool } from './connection.ts'
import { ServerProcess } from './server-process.ts'
import type { ServerSettings } from './server-settings.ts'

/** One configured server: connected when it is first needed, and again by the call after it was lost. */
export class ToolServer {
  private readonly connecting = new SingleFlight<Connection>()
  private process: ServerProcess | undefined
  private connection: Connection | undefined
  private listed: RemoteTool[] | undefined
  private closed = false

  constructor(
    readonly settings: ServerSettings,
    private readonly environment: Environment,
    private readonly sandbox: Sandbox,
  ) {}

  /** It may have been lost since. */
  get hasStarted(): boolean {
    return this.listed !== undefined
  }

  /** Those that the settings allow, as the server last listed them. One that runs only as an MCP task can't be called. */
  get tools(): RemoteTool[] {
    return (this.listed ?? [])
      .filter(tool => tool.execution?.taskSupport !== 'required')
      .filter(tool => this.settings.enabled_tools?.includes(tool.name) ?? true)
  }

  connect(): Promise<Connection> {
    return this.connecting.run(async () => (this.connection?.isLost === false ? this.connection : this.open()))
  }

  /** Never repeats a call: one whose answer was lost may have had its effect. */
  async call(name: string, input: Record<string, unknown>, signal: AbortSignal): Promise<RemoteResult> {
    return (await this.connect()).call(name, input, signal)
  }

  async close(): Promise<void> {
    this.closed = true
    await (this.process ?? this.connection)?.close()
  }

  private async open(): Promise<Connection> {
    try {
      // Started first, since the SDK takes long to read.
      const server = await this.startServer()
      const { Connection } = await import('./connection.ts')
      this.connection = new Connection(this.settings, server)
      this.listed = await this.connection.open()
      return this.connection
    } catch (error) {
      await this.connection?.close()
      throw new Error(`The MCP server ${this.settings.name} could not be started: ${messageOf(error)}`, {
        cause: error,
      })
    }
  }

  private async startServer(): Promise<ServerProcess | URL> {
    const { settings, environment, sandbox } = this
    if ('url' in settings) return new URL(settings.url)
    const { command, args, cwd, writable_folder } = settings
    const plain: [string, ...string[]] = [command, ...args]
    const argv = writable_folder ? await sandbox.wrapServer(plain, writable_folder) : plain
    // The last one may live on without its input.
    await this.process?.close()
    if (this.closed) throw new Error('The runtime is closing')
    this.process = new ServerProcess(argv, cwd, environment)
    return this.process
  }
}
