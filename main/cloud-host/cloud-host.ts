import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { systemClock } from '../../lib/pure/clock.ts'
import { RemoteWorkspace, RemoteWorkspaceBridge } from '../remote/index.ts'
import type { SessionManager } from '../sessions/index.ts'
import { openCloudSessions } from './cloud-sessions.ts'
import type { ServiceLink } from './service-link.ts'

interface CloudHostDependencies {
  link: ServiceLink
  /** The one folder that outlasts a stop. */
  disk: string
  runtimeBinary: string
}

const afterFailureMs = 500

/** Claims its work like a desktop that is open to a phone, and serves it with the same bridge. */
export class CloudHost {
  private readonly workspace: RemoteWorkspace
  private readonly bridge: RemoteWorkspaceBridge
  private isClosing = false
  private round: Promise<unknown> = Promise.resolve()

  static async open({ link, disk, runtimeBinary }: CloudHostDependencies): Promise<CloudHost> {
    const folders = { projects: join(disk, 'projects'), userData: join(disk, '.virelo') }
    for (const folder of Object.values(folders)) await mkdir(folder, { recursive: true, mode: 0o700 })
    const host = new CloudHost(link, await openCloudSessions(link, folders.userData, runtimeBinary), folders)
    // The first claim tells the service that the computer can be used.
    await Promise.all([host.bridge.initialize(), host.sessionManager.context.ready()])
    return host
  }

  private constructor(
    private readonly link: ServiceLink,
    private readonly sessionManager: SessionManager,
    folders: { projects: string; userData: string },
  ) {
    const { computerId, token } = link.identity
    this.workspace = new RemoteWorkspace({ sessionManager, readAttachment: link.readAttachment })
    this.bridge = new RemoteWorkspaceBridge({
      workspace: this.workspace,
      scope: { node_id: computerId, host_token: token, workspace: folders.projects, cloud: true },
      journalPath: join(folders.userData, 'operations.journal.json'),
      request: link.relay,
      isLive: () => true,
      clock: systemClock,
    })
  }

  /** The relay holds a claim until there is work, so the next one follows at once. */
  async serve(): Promise<void> {
    while (!this.isClosing) {
      try {
        const claim = await this.link.relay('/host/claim', { instance: this.link.instance })
        if (this.isClosing) return
        this.round = this.bridge.tick(claim)
        await this.round
      } catch (failure) {
        console.error(failure)
        await sleep(afterFailureMs)
      }
    }
  }

  /** The operation in hand gets its receipt first. */
  async close(): Promise<void> {
    this.isClosing = true
    await Promise.allSettled([this.round])
    await this.bridge.close()
    this.workspace.close()
    await this.sessionManager.shutDown()
  }
}
