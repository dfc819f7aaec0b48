import { rm } from 'node:fs/promises'
import type { BrowserMcpConnection, TaskBrowserRequest } from '../../agent/index.ts'
import { BridgeConnection, type BridgeConnectionDependencies, connectionsFolder } from './bridge-connection.ts'
import { type Bundle, verifyPlaywrightBundle } from './bundle/verify-bundle.ts'

interface PlaywrightBrowserBridgeDependencies extends Omit<BridgeConnectionDependencies, 'revoked'> {
  bundleFolder: string
}

/** Gives each runtime an automation server that drives the tabs of its task, and no others. */
export class PlaywrightBrowserBridge {
  private readonly connections = new Set<BridgeConnection>()
  /** By runtime home. */
  private readonly sweeps = new Map<string, Promise<void>>()
  /** One outcome serves the whole run, a failure too. */
  private bundle: Promise<Bundle> | undefined

  constructor(private readonly dependencies: PlaywrightBrowserBridgeDependencies) {
    const { researchBrowser } = dependencies
    const { events } = researchBrowser
    events.on('mcpPagesChanged', (taskId, page) => Promise.all(this.of(taskId).map(one => one.addPage(page))))
    events.on('mcpRevoked', () => {
      for (const connection of [...this.connections]) connection.revoke()
    })
    events.on('tabRetired', (_accountKey, taskId, tabId) => {
      for (const connection of this.of(taskId)) connection.removePage(tabId)
    })
    events.on('used', taskId => {
      for (const connection of this.of(taskId)) connection.noteUse()
    })
    researchBrowser.mcpDownload = (taskId, page, download) =>
      this.of(taskId)
        .find(connection => connection.valid())
        ?.takeDownload(page, download)
  }

  readonly connect = async (request: TaskBrowserRequest): Promise<BrowserMcpConnection> => {
    this.bundle ??= verifyPlaywrightBundle(this.dependencies.bundleFolder)
    const [bundle] = await Promise.all([this.bundle, this.sweep(request.home)])
    const revoked = (connection: BridgeConnection) => this.connections.delete(connection)
    const connection = await BridgeConnection.open(request, bundle, { ...this.dependencies, revoked })
    this.connections.add(connection)
    return connection
  }

  private of(taskId: string): BridgeConnection[] {
    return [...this.connections].filter(connection => connection.serves(taskId))
  }

  /** Removes what a run that was killed has left. Its bearer values are void, so nothing is lost if that fails. */
  private sweep(home: string): Promise<void> {
    const sweep = this.sweeps.get(home) ?? rm(connectionsFolder(home), { recursive: true, force: true }).catch(() => {})
    this.sweeps.set(home, sweep)
    return sweep
  }
}
