import { join } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { Fence } from '../../../common/fence.ts'
import {
  type AppSettingsResult,
  type AppSettingsUpdate,
  defaultAppSettings,
  type NotificationPreferences,
  normalizeNotificationPreferences,
} from '../../../common/settings/index.ts'
import { SealedStore, type Sealer } from '../../../lib/files/sealed-store.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import { sha256Hex } from '../../../lib/sha256.ts'
import type { WidePermission } from './permission-confirmation.ts'
import { applySettingsUpdate, validateSettingsUpdate } from './settings-update.ts'
import { interpretStoredSettings, type LoadedSettings, unreadableSettings } from './stored-settings.ts'

interface SettingsIdentity {
  /** The account key. */
  owner: string
  /** Of the account, not of its settings. */
  revision: number
}

interface AppSettingsDependencies {
  root: string
  sealer: Sealer
  identity(): SettingsIdentity
  confirmPermission(permission: WidePermission): Promise<boolean>
}

/** The identity under which a call was made, and the fence that tells when it has gone. */
interface Caller extends SettingsIdentity {
  fence: Fence
}

interface OpenSettings extends SettingsIdentity {
  store: SealedStore<object>
  result: AppSettingsResult
}

export interface BrowserAccess {
  enabled: boolean
  /** Differs once the account has changed or the browser tools were switched, even off and on again. */
  epoch: string
}

/** The settings of the signed-in account. */
export class AppSettings {
  readonly events = new Emitter<{ change: [AppSettingsResult]; reset: [] }>()
  private readonly queue = new SerialQueue()
  private cached: OpenSettings | undefined
  private browserRevision = 0

  constructor(private readonly dependencies: AppSettingsDependencies) {}

  read(): Promise<AppSettingsResult> {
    return this.serial(async caller => structuredClone((await this.load(caller)).result))
  }

  async update(request: AppSettingsUpdate): Promise<AppSettingsResult> {
    const caller = this.caller()
    validateSettingsUpdate(request)
    const permission = request.patch.defaultExecutionPermission
    if (permission && permission !== 'workspace') await this.confirmPermission(permission, caller, request)
    return this.queue.run(async () => {
      const open = await this.load(caller)
      const result = applySettingsUpdate(open.result, request)
      await caller.fence.after(open.store.write(result.settings, () => caller.fence.check()))

      const { agentBrowserToolsEnabled } = open.result.settings
      this.cached = { ...open, result }
      if (result.settings.agentBrowserToolsEnabled !== agentBrowserToolsEnabled) this.browserRevision++
      this.events.emit('change', structuredClone(result))
      return structuredClone(result)
    })
  }

  async notificationPreferences(): Promise<NotificationPreferences> {
    return normalizeNotificationPreferences((await this.read()).settings)
  }

  browserAccess(owner: string): Promise<BrowserAccess> {
    return this.serial(async caller => {
      const { accountRevision, settings } = (await this.load(caller)).result
      if (caller.owner !== owner) throw new DesktopError('SESSION_CHANGED', '账号已变更。')
      return { enabled: settings.agentBrowserToolsEnabled, epoch: `${accountRevision}:${this.browserRevision}` }
    })
  }

  /** Waits for a write that has begun, but not for an update that still asks the user. */
  flush(): Promise<void> {
    return this.queue.idle()
  }

  /** For whoever has changed the account. */
  reset(): void {
    this.cached = undefined
    this.browserRevision++
    this.events.emit('reset')
  }

  private async serial<T>(task: (caller: Caller) => Promise<T>): Promise<T> {
    const caller = this.caller()
    return this.queue.run(() => task(caller))
  }

  /** To be taken when the call is made, not when the queue gets to it. */
  private caller(): Caller {
    const marks = () => {
      const { owner, revision } = this.dependencies.identity()
      return [owner, revision]
    }
    const fence = new Fence(marks, 'SESSION_CHANGED', '账号已变更，请重新打开设置。')
    return { ...this.dependencies.identity(), fence }
  }

  private async load({ owner, revision, fence }: Caller): Promise<OpenSettings> {
    fence.check()
    if (this.cached?.owner === owner && this.cached.revision === revision) return this.cached
    const { root, sealer } = this.dependencies
    const store = new SealedStore<object>(join(root, sha256Hex(owner), 'settings.encrypted'), sealer, parseStored)
    const loaded = await fence.after(readSettings(store))
    this.cached = { owner, revision, store, result: { accountRevision: revision, ...loaded } }
    return this.cached
  }

  /** Asks outside the queue: agents and notifiers read the settings while the user makes up their mind. */
  private async confirmPermission(wanted: WidePermission, caller: Caller, request: AppSettingsUpdate): Promise<void> {
    const { result } = await this.queue.run(() => this.load(caller))
    // What was asked for on a stale view is refused without a question.
    applySettingsUpdate(result, request)
    if (wanted === result.settings.defaultExecutionPermission) return
    if (!(await this.dependencies.confirmPermission(wanted))) throw new DesktopError('CANCELLED', '已取消完全访问。')
  }
}

function parseStored(stored: unknown): object {
  if (stored === null) throw new Error('The settings file holds no record')
  // A value that is no record is a damaged record, not an unreadable file.
  return fieldsOf(stored)
}

function readSettings(store: SealedStore<object>): Promise<LoadedSettings> {
  return store
    .read()
    .then(stored => (stored ? interpretStoredSettings(fieldsOf(stored)) : { settings: defaultAppSettings() }))
    .catch(unreadableSettings)
}
