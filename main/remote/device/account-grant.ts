import { randomBytes } from 'node:crypto'
import { join } from 'node:path'
import * as v from 'valibot'
import { hasCode } from '../../../common/errors/index.ts'
import type { Fence } from '../../../common/fence.ts'
import { type DeviceIdentityRecord, opensAllProjects } from '../../../common/remote/index.ts'
import { SealedStore, type Sealer } from '../../../lib/files/sealed-store.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import { type AccountClient, remoteControlRequest } from '../../account/index.ts'
import { isDamagedFileError } from '../../core/index.ts'

const storedGrant = v.object({
  node_id: v.pipe(v.string(), v.uuid()),
  host_token: v.string(),
  workspace: v.string(),
  scope: v.optional(v.picklist(['account-projects', 'legacy-workspace'])),
  enabled: v.boolean(),
})

/** What of this computer is open to one account's phone. */
export type RemoteHostGrant = v.InferOutput<typeof storedGrant>

interface AccountGrantDependencies {
  account: AccountClient
  /** Each account's folder lies in it. */
  folder: string
  sealer: Sealer
}

const capabilities = {
  plans_v1: true,
  workspace_v2: true,
  workspace_chat_controls: true,
  workspace_desktop_permissions: true,
  files_rename: true,
  projects: true,
  project_create: true,
  session_history: true,
  session_send: true,
  plans_read: true,
}

export const newNode = () => ({ node_id: newId(), host_token: randomBytes(32).toString('hex'), workspace: '' })

export const projectGrant = (previous?: RemoteHostGrant): RemoteHostGrant => ({
  ...(previous ?? newNode()),
  scope: 'account-projects',
  enabled: true,
})

/** The grant of the account that is signed in now. It saves and sends nothing once that sign-in has ended. */
export class AccountGrant {
  readonly fence: Fence
  private readonly folder: string
  private readonly store: SealedStore<RemoteHostGrant>
  private readonly reading = new SingleFlight<{ grant?: RemoteHostGrant }>()
  private known: { grant?: RemoteHostGrant } | undefined

  constructor(private readonly dependencies: AccountGrantDependencies) {
    const { account, folder, sealer } = dependencies
    this.fence = account.fence('账号已变更。')
    this.folder = join(folder, sha256Hex(account.accountKey()))
    this.store = new SealedStore(join(this.folder, 'grant.encrypted'), sealer, stored => v.parse(storedGrant, stored))
  }

  /** It is asked for every three seconds, and nobody else writes the file. */
  async find(): Promise<RemoteHostGrant | undefined> {
    this.known ??= await this.reading.run(async () => ({ grant: await this.read() }))
    return this.known.grant
  }

  private async read(): Promise<RemoteHostGrant | undefined> {
    try {
      return await this.store.read()
    } catch (error) {
      if (!isDamagedFileError(error)) throw error
      // It may have shut the phone out, and so does its successor, until the user says otherwise.
      return this.save({ ...projectGrant(), enabled: false })
    }
  }

  async save(grant: RemoteHostGrant, fence = this.fence): Promise<RemoteHostGrant> {
    await this.store.write(grant, () => fence.check())
    this.known = { grant }
    return grant
  }

  journalPath({ node_id }: RemoteHostGrant): string {
    return join(this.folder, `${node_id}.journal.json`)
  }

  async register(grant: RemoteHostGrant, { id, name }: DeviceIdentityRecord): Promise<void> {
    const { node_id, workspace, enabled, scope = 'legacy-workspace' } = grant
    const plain = { node_id, device_id: id, name, workspace, enabled }
    const offered = { scope, capabilities: { ...capabilities, project_paths: opensAllProjects(grant) } }
    await this.post(grant, '/hosts/register', { ...plain, ...offered }).catch(error => {
      // An older service knows only folders, and refuses the fields that it doesn't know.
      if (!hasCode(error, 'REMOTE_DEVICE_422') || opensAllProjects(grant)) throw error
      return this.post(grant, '/hosts/register', plain)
    })
  }

  async post({ host_token }: RemoteHostGrant, path: string, body: object, headers?: Record<string, string>) {
    this.fence.check()
    return remoteControlRequest(this.dependencies.account, path, body, { ...headers, 'X-VRD-Host-Token': host_token })
  }
}
