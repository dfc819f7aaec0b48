/*
 * Connects the services' events to the channels on which the window listens. `pushTable` holds one
 * subscribing function for each channel it covers, and `wirePushes` calls each of them with a
 * `tell` that pushes on that very channel. Nothing is pushed at the time of wiring by this code
 * itself; values flow when a service emits.
 */
import type { PushChannel, PushValues } from '../../common/bridge/index.ts'
import { atMostEvery } from '../../lib/waiting/at-most-every.ts'
import type { AgentConnection, EnterpriseModelStore } from '../agent/index.ts'
import type { AvatarSync } from '../collaboration/index.ts'
import type { BlenderInstaller, OfficeComponent } from '../components/index.ts'
import type { AppSettings, DesktopCore } from '../core/index.ts'
import type { CloudTransferRunner } from '../drive/index.ts'
import type { RemoteHostRegistration } from '../remote/index.ts'
import type { DraftStore, SessionManager } from '../sessions/index.ts'
import type { NoticeService, Updater } from '../updates/index.ts'

/** For each channel, how to subscribe the function that pushes on it. */
type PushTable = { [Channel in PushChannel]?: (tell: (...values: PushValues<Channel>) => void) => unknown }

interface PushDependencies extends Pick<DesktopCore, 'push' | 'presence' | 'shutdown' | 'startupTimers'> {
  appSettings: AppSettings
  updater: Updater
  notices: NoticeService
  enterpriseModels: EnterpriseModelStore
  drafts: DraftStore
  sessionManager: SessionManager
  singleTaskConnection: AgentConnection
  avatarSync: AvatarSync
  officeComponent: OfficeComponent
  blenderInstaller: BlenderInstaller
  cloudTransfers: CloudTransferRunner
  /**
   * Without a host, `vrd:device-state` subscribes to nothing and stays silent.
   */
  remoteHost?: RemoteHostRegistration
}

/**
 * In milliseconds. It spaces only `vrd:workbench-change`, to about 62 pushes a second (1000 / 16)
 * however fast the sessions change.
 */
const frameMs = 16

function pushTable(dependencies: PushDependencies): PushTable {
  const { presence, avatarSync, appSettings, drafts, sessionManager, shutdown, startupTimers } = dependencies
  const { enterpriseModels, singleTaskConnection: singleTask } = dependencies
  // Two entries drop what their event carried: `vrd:task-state` reads the connection's state at
  // the moment of the push, and `vrd:local-plan-changed` sends no value. The latter also hands the
  // result of `onPlansChange` to the shutdown.
  return {
    'vrd:desktop-presence': tell => presence.events.on('change', tell),
    'vrd:notice-state': tell => dependencies.notices.events.on('change', tell),
    'vrd:update-state': tell => dependencies.updater.events.on('visible-change', tell),
    'vrd:app-settings-state': tell => {
      appSettings.events.on('change', tell)
      // A reset goes out on the same channel as a change, and `null` is how the receiver tells the
      // two apart.
      appSettings.events.on('reset', () => tell(null))
    },
    'vrd:enterprise-model-changed': tell => enterpriseModels.events.on('change', tell),
    'vrd:workbench-change': tell => sessionManager.events.on('change', atMostEvery(frameMs, startupTimers, tell)),
    'vrd:task-state': tell => singleTask.events.on('change', () => tell(singleTask.state)),
    'vrd:skills-changed': tell => sessionManager.skills.events.on('change', tell),
    'vrd:cloud-transfers-changed': tell => dependencies.cloudTransfers.events.on('change', tell),
    'vrd:office-component-state': tell => dependencies.officeComponent.events.on('change', tell),
    'vrd:blender-state': tell => dependencies.blenderInstaller.events.on('change', tell),
    'vrd:avatars-changed': tell => avatarSync.events.on('change', tell),
    'vrd:device-state': tell => dependencies.remoteHost?.events.on('change', tell),
    'vrd:local-plan-changed': tell =>
      shutdown.add(
        'plan-listener',
        drafts.onPlansChange(() => tell()),
      ),
  }
}

/** Passes the services' events on to the window. */
export function wirePushes(dependencies: PushDependencies): void {
  const table = pushTable(dependencies)
  // Generic so that the values stay tied to their channel. Over the bare union of channels,
  // TypeScript would lose track of which values belong to which.
  const wire = <Channel extends PushChannel>(channel: Channel) =>
    table[channel]?.((...values) => dependencies.push(channel, ...values))
  // Each call subscribes anew, so wiring the same services twice would push everything twice.
  for (const channel of Object.keys(table) as PushChannel[]) wire(channel)
}
