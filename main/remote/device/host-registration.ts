/*
 * Keeps the service and the local host in line with what the signed-in account has granted. User
 * changes and the periodic refresh share one serial queue and lead to reconcile, which registers
 * the stored grant and starts or stops the host. The abort signal works outside that queue, so
 * disable and pause can cut off a slow wait at once. States are announced through events, and a
 * repeat of the last one is held back.
 */
import { realpath } from 'node:fs/promises'
import type { DeviceState, DeviceStatus, PlanIdentity } from '../../../common/remote/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { Timers } from '../../../lib/waiting/timers.ts'
import { unlessAborted } from '../../../lib/waiting/unless-aborted.ts'
import type { AccountClient, QaWorkspaceGuard } from '../../account/index.ts'
import { type HostDependencies, type HostTransport, MobileControlHost } from '../host/mobile-control-host.ts'
import { AccountGrant, newNode, projectGrant, type RemoteHostGrant } from './account-grant.ts'
import type { DeviceIdentity } from './device-identity.ts'

interface HostRegistrationDependencies extends Pick<HostDependencies, 'sessionManager' | 'remoteWorkspace' | 'clock'> {
  /** Of the grants and journals. */
  folder: string
  deviceIdentity: DeviceIdentity
  account: AccountClient
  sealer: Sealer
  qaWorkspaceGuard?: QaWorkspaceGuard
}

/** What a host was started for. It is replaced when any of it changes. */
interface Binding {
  owner: AccountGrant
  nodeId: string
  /**
   * Missing while the host is still starting.
   */
  host?: MobileControlHost
}

interface Connection {
  status: Exclude<DeviceStatus, 'sign-in-required'>
  message?: string
}

const registerIntervalMs = 3000
const retrying: Connection = { status: 'offline', message: '暂时未连接，正在重试' }

/** Keeps this computer registered with the relay, and a host running while the grant allows it. See README.md. */
export class RemoteHostRegistration {
  readonly events = new Emitter<{ change: [state: DeviceState] }>()
  private readonly queue = new SerialQueue()
  private readonly timers = new Timers()
  /** Ends the host and the waits for the service at once. It stays aborted while paused and after the close. */
  private running = new AbortController()
  private isClosed = false
  private owner: AccountGrant | undefined
  private binding: Binding | undefined
  private connection: Connection = { status: 'connecting' }
  /**
   * The JSON text of the last state announced.
   */
  private lastTold = ''

  constructor(private readonly dependencies: HostRegistrationDependencies) {}

  async state(): Promise<DeviceState> {
    const identity = await this.dependencies.deviceIdentity.read()
    const owner = this.findOwner()
    if (!owner) return { identity, enabled: false, scope: 'account-projects', status: 'sign-in-required' }
    const grant = await owner.find()
    // Reported as enabled because reconcile gives an account without a grant an enabled one for
    // its projects.
    if (!grant) return { identity, enabled: true, scope: 'account-projects', ...this.connection }
    const { enabled, workspace, scope = 'legacy-workspace' } = grant
    // A disabled grant overrides the connection's status but keeps its message, which may say that
    // the phone is still to be told.
    return { identity, enabled, workspace, scope, ...this.connection, ...(!enabled && { status: 'disabled' }) }
  }

  async planIdentity(): Promise<PlanIdentity | null> {
    const owner = this.findOwner()
    if (!owner) return null
    const [grant, { id }] = await owner.fence.after(
      Promise.all([owner.find(), this.dependencies.deviceIdentity.read()]),
    )
    return grant?.enabled ? { node_id: grant.node_id, host_token: grant.host_token, installation_id: id } : null
  }

  /** Opens one folder and nothing else. Another folder gets another node, so that nothing meant for the last runs in it. */
  authorize(folder: string): Promise<DeviceState> {
    const { account, qaWorkspaceGuard } = this.dependencies
    // Taken when the user acts, since the change may wait in the queue; save checks it again.
    const sameAccount = account.fence('账号已变更，请重新选择工作区。')
    return this.changeGrant(async (owner, previous) => {
      await qaWorkspaceGuard?.check(folder)
      await account.requireSession()
      // Resolves symbolic links, so that two paths to the same folder compare as equal.
      const workspace = await realpath(folder)
      // The checks above come first, so that a refused folder leaves the running host alone.
      await this.stopHost()
      const isSame = previous?.workspace === workspace
      // Going from /a to /b, the node of /a is saved and registered as disabled before its grant
      // is overwritten. If that registration fails, the change ends here and the disabled grant
      // stays. Choosing /a again keeps its node and token.
      if (previous && !isSame)
        await this.register(owner, await owner.save({ ...previous, enabled: false }, sameAccount))
      await owner.save({ ...(isSame ? previous : newNode()), workspace, scope: undefined, enabled: true }, sameAccount)
    })
  }

  authorizeProjects(): Promise<DeviceState> {
    return this.changeGrant(async (owner, previous) => {
      await this.dependencies.account.requireSession()
      await this.stopHost()
      // An existing grant keeps its node and token; without one a new node is made.
      await owner.save(projectGrant(previous))
    })
  }

  /** Needs no service, and nothing more begins while this waits for its turn or writes the grant. */
  disable(): Promise<DeviceState> {
    // Aborting ends the current wait before this change gets its turn. The fresh controller lets
    // the change itself be registered afterwards. While paused the signal is already aborted, and
    // must stay so.
    if (!this.running.signal.aborted) {
      this.running.abort()
      this.running = new AbortController()
    }
    return this.changeGrant(async (owner, previous) => {
      await this.stopHost()
      // Saved even if there was no grant, as reconcile would otherwise create an enabled one.
      await owner.save({ ...(previous ?? projectGrant()), enabled: false })
    })
  }

  start(): void {
    // The timer is set once a refresh has ended, so slow ones don't pile up: after one of 2
    // seconds, the next begins 5 seconds after its start.
    void this.refresh().then(() => this.timers.after(registerIntervalMs, () => this.start()))
  }

  /** Never fails: what went wrong is in the state. */
  refresh(): Promise<void> {
    return this.queue.run(async () => {
      await this.reconcile()
      await this.tellState()
    })
  }

  pause(): Promise<void> {
    // Has to precede the queueing, or stopping the host would wait behind an unanswered request.
    this.running.abort()
    return this.queue.run(() => this.stopHost())
  }

  /** The sign-in doesn't wait for the relay. */
  resume(): void {
    if (this.isClosed) return
    // An aborted controller can't be reset, so running again takes a new one.
    this.running = new AbortController()
    void this.refresh()
  }

  close(): Promise<void> {
    this.isClosed = true
    this.timers.close()
    return this.pause()
  }

  /** A state that can't be read is told to whoever asks for it. */
  async tellState(): Promise<void> {
    const state = await this.state().catch(() => undefined)
    const text = JSON.stringify(state)
    if (!state || text === this.lastTold) return
    this.lastTold = text
    this.events.emit('change', state)
  }

  private findOwner(): AccountGrant | undefined {
    if (this.dependencies.account.signedInRevision === undefined) return undefined
    // A new sign-in gets a new grant object, and must not show the connection of the last one.
    if (!this.owner?.fence.holds) {
      this.owner = new AccountGrant(this.dependencies)
      this.connection = { status: 'connecting' }
    }
    return this.owner
  }

  /** The account is the one that was signed in when the user acted. */
  private changeGrant(change: (owner: AccountGrant, previous?: RemoteHostGrant) => Promise<void>) {
    // Found before queueing: if the account changes during the wait, the old owner's fence refuses
    // the save.
    const owner = this.findOwner()
    return this.queue.run(async () => {
      if (owner) await change(owner, await owner.find())
      this.connection = { status: 'connecting' }
      // Announces the saved change before the service is asked, which may take long; the second
      // call announces the outcome.
      await this.tellState()
      await this.reconcile()
      await this.tellState()
      return this.state()
    })
  }

  private async reconcile(): Promise<void> {
    // Kept in a local because disable and resume replace the controller while this run is waiting.
    const { signal } = this.running
    const owner = signal.aborted ? undefined : this.findOwner()
    if (this.binding?.owner !== owner) await this.stopHost()
    if (!owner) return
    let grant: RemoteHostGrant | undefined
    try {
      grant = (await owner.find()) ?? (await owner.save(projectGrant()))
      if (!grant.enabled || grant.node_id !== this.binding?.nodeId) await this.stopHost()
      // Disabled grants are registered too, which is how the service learns that the phone is shut
      // out.
      await owner.fence.after(this.register(owner, grant))
      if (grant.enabled && !this.binding) await this.startHost(owner, grant, signal)
      // Drops an old message but keeps the status: it is the host's own requests that turn it to
      // online.
      this.connection = { status: this.connection.status }
    } catch {
      // An ended sign-in or an abort says nothing about the connection, so it is left as it was.
      if (!owner.fence.holds || signal.aborted) return
      this.connection =
        grant?.enabled === false ? { status: 'disabled', message: '本机已关闭，正在同步到手机' } : retrying
    }
  }

  private async register(owner: AccountGrant, grant: RemoteHostGrant): Promise<void> {
    const identity = await this.dependencies.deviceIdentity.read()
    // The request gets no signal, so an abort ends the wait but doesn't cancel the request.
    await unlessAborted(owner.register(grant, identity), this.running.signal)
  }

  private async startHost(owner: AccountGrant, grant: RemoteHostGrant, signal: AbortSignal): Promise<void> {
    const { sessionManager, remoteWorkspace, clock, qaWorkspaceGuard } = this.dependencies
    const scope = { ...grant, directory_root: await qaWorkspaceGuard?.root() }
    owner.fence.check()
    const binding: Binding = { owner, nodeId: grant.node_id }
    // Compares the binding object and not the node id, so an old host stays dead after a restart
    // for the same node.
    const isLive = () => !signal.aborted && owner.fence.holds && this.binding === binding
    const own = {
      scope,
      journalPath: owner.journalPath(grant),
      transport: this.transport(owner, grant, isLive),
      isLive,
    }
    // Set before the start, as isLive would otherwise be false while the host starts.
    this.binding = binding
    try {
      binding.host = await MobileControlHost.start({ sessionManager, remoteWorkspace, clock, ...own })
    } catch (error) {
      // Without this, reconcile would take the host for running and not try again.
      this.binding = undefined
      throw error
    }
  }

  private async stopHost(): Promise<void> {
    const host = this.binding?.host
    // Cleared before the wait, so the host is no longer live while it closes.
    this.binding = undefined
    await host?.close()
  }

  private transport(owner: AccountGrant, grant: RemoteHostGrant, isLive: () => boolean): HostTransport {
    const note = (connection: Connection) => {
      // A late answer to a replaced host neither changes the connection nor reaches that host.
      if (!isLive()) throw new Error('账号已变更。')
      const isNews = connection.status !== this.connection.status
      this.connection = connection
      if (isNews) void this.tellState()
    }
    return async (path, body, instance) => {
      // For node n1, /host/workspace/content becomes /hosts/n1/workspace/content.
      const address = path.replace(/^\/host/, `/hosts/${grant.node_id}`)
      const answer = await owner.post(grant, address, body, { 'X-VRD-Host-Instance': instance }).catch(error => {
        note(retrying)
        throw error
      })
      note({ status: 'online' })
      return answer
    }
  }
}
