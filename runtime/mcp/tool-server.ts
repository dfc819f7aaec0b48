import { messageOf } from '../../lib/pure/text/message-of.ts'
import { SingleFlight } from '../../lib/pure/waiting/single-flight.ts'
import type { Environment } from '../config/config.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { Connection, RemoteResult, RemoteTool } from './connection.ts'
import type { ServerSettings } from './server-settings.ts'

/** One configured server: connected when it is first needed, and again by the call after it was lost. */
export class ToolServer {
  private readonly connecting = new SingleFlight<Connection>()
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
    await this.connection?.close()
  }

  private async open(): Promise<Connection> {
    const [{ Connection }, settings] = await Promise.all([import('./connection.ts'), this.confinedSettings()])
    if (this.closed) throw new Error('The runtime is closing')
    const connection = new Connection(settings, this.environment)
    this.connection = connection
    try {
      this.listed = await connection.open()
      return connection
    } catch (error) {
      await connection.close()
      throw new Error(`The MCP server ${this.settings.name} could not be started: ${messageOf(error)}`, {
        cause: error,
      })
    }
  }

  private async confinedSettings(): Promise<ServerSettings> {
    const { settings } = this
    if ('url' in settings || !settings.writable_folder) return settings
    const { command, args, writable_folder } = settings
    const [program, ...rest] = await this.sandbox.wrapServer([command, ...args], writable_folder)
    return { ...settings, command: program, args: rest }
  }
}
