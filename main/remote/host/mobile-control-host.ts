import { realpath } from 'node:fs/promises'
import { opensAllProjects, type RemoteScope } from '../../../common/remote/index.ts'
import { type Clock, newId } from '../../../lib/pure/clock.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import type { SessionManager } from '../../sessions/index.ts'
import type { RelayRequest } from '../bridge/receipt-outbox.ts'
import { RemoteWorkspaceBridge, type WorkspaceClaim } from '../bridge/workspace-bridge.ts'
import type { IsLive } from '../workspace/remote-access.ts'
import type { RemoteWorkspace } from '../workspace/remote-workspace.ts'
import { FolderCatalog } from './folder-catalog.ts'
import { FolderSessions } from './folder-sessions.ts'
import { type HostParts, type MobileControlCommand, PhoneCommands } from './phone-commands.ts'
import { TaskJournal } from './task-journal.ts'
import { type TaskInspection, TaskSnapshots } from './task-snapshots.ts'

export type HostTransport = (path: string, body: object, instance: string) => ReturnType<RelayRequest>

export interface HostDependencies {
  sessionManager: SessionManager
  remoteWorkspace: RemoteWorkspace
  scope: RemoteScope
  journalPath: string
  transport: HostTransport
  isLive: IsLive
  clock: Clock
  /** The host of a configuration file has no catalogues, reads or operations. */
  commandsOnly?: boolean
}

interface MobileControlClaim extends WorkspaceClaim {
  command?: MobileControlCommand
  inspect_task?: TaskInspection
}

const pollIntervalMs = 500

/** Whatever a round leaves undone, the relay delivers again, or a later round sends. */
const leaveToNextRound = () => {}

/** Claims the phone's work from the relay, twice a second. See README.md. */
export class MobileControlHost {
  private readonly instance = newId()
  private readonly timers = new Timers()
  private readonly parts: HostParts
  private readonly snapshots: TaskSnapshots
  private readonly folderCatalog: FolderCatalog | undefined
  private readonly bridge: RemoteWorkspaceBridge | undefined
  private isStopped = false

  static async start(dependencies: HostDependencies): Promise<MobileControlHost> {
    const { scope } = dependencies
    const workspace = opensAllProjects(scope) ? scope.workspace : await realpath(scope.workspace)
    const host = new MobileControlHost({ ...dependencies, scope: { ...scope, workspace } })
    try {
      await host.parts.journal.load()
      await host.bridge?.initialize()
      await dependencies.sessionManager.context.ready()
    } catch (error) {
      await host.close()
      throw error
    }
    void host.poll(new PhoneCommands(host.parts))
    return host
  }

  private constructor(private readonly dependencies: HostDependencies) {
    const { sessionManager, remoteWorkspace: workspace, scope, journalPath, clock, commandsOnly } = dependencies
    const { request, check, isLive } = this
    const sessions = new FolderSessions({ sessionManager, folder: scope.workspace, isLive })
    this.parts = { scope, journal: new TaskJournal(journalPath), sessions, request, check }
    this.snapshots = new TaskSnapshots(this.parts, clock)
    if (commandsOnly) return
    this.folderCatalog = new FolderCatalog(this.parts, clock)
    const bridgeJournal = { journalPath: `${journalPath}.workspace` }
    this.bridge = new RemoteWorkspaceBridge({ workspace, scope, request, isLive, clock, ...bridgeJournal })
  }

  async close(): Promise<void> {
    this.isStopped = true
    this.timers.close()
    await Promise.all([this.bridge?.close(), this.parts.journal.close()])
  }

  private readonly isLive = () => !this.isStopped && this.dependencies.isLive()

  private readonly check = () => {
    if (!this.isLive()) throw new Error('MOBILE_CONTROL_SESSION_CHANGED')
  }

  private readonly request: RelayRequest = async (path, body) => {
    this.check()
    return this.dependencies.transport(path, body, this.instance)
  }

  private async poll(commands: PhoneCommands): Promise<void> {
    if (!this.isLive()) return
    await this.round(commands).catch(leaveToNextRound)
    this.timers.after(pollIntervalMs, () => void this.poll(commands))
  }

  private async round(commands: PhoneCommands): Promise<void> {
    const claim: MobileControlClaim = await this.request('/host/claim', { instance: this.instance })
    if (claim.inspect_task) this.snapshots.inspect(claim.inspect_task)
    if (claim.command) commands.execute(claim.command).catch(leaveToNextRound)
    await commands.receipts.sendSome().catch(leaveToNextRound)
    if (claim.reads) await this.bridge?.tick(claim)
    if (opensAllProjects(this.parts.scope)) return
    await this.snapshots.publishChanged()
    await this.folderCatalog?.sendPageIfDue()
  }
}
