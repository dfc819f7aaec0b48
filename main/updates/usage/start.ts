/*
 * Connects the sources of usage events to the two collectors that report them. Session events go
 * to the telemetry queue, accepted window requests and finished workbench requests go to the
 * activity tracker, and cloud transfers can reach both. Without diagnostics neither collector is
 * started, and QA and test builds get only the telemetry. Both collectors are closed through
 * `shutdown`.
 */
import { join } from 'node:path'
import { qaBuildConfig, testBuildConfig } from '../../../common/build.ts'
import type { ActivityAction, TelemetryEvent } from '../../../common/updates/index.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { EventSource } from '../../../lib/pure/emitter.ts'
import type { AccountServices, WindowRequests } from '../../account/index.ts'
import type { BuildInfo, DesktopCore } from '../../core/index.ts'
import type { CloudDriveService, CloudTransferRunner } from '../../drive/index.ts'
import type { SessionManager } from '../../sessions/index.ts'
import type { Diagnostics } from '../diagnostics/start.ts'
import { ActivityTracker } from './activity-tracker.ts'
import { classifyWorkbenchRequest } from './classify-activity.ts'
import { TelemetryQueue } from './telemetry-queue.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'clock' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'reportRequests'> {
  sealer: Sealer
  buildInfo: BuildInfo
  diagnostics?: Diagnostics
  sessionManager: SessionManager
  workbenchRequests: EventSource<{ done: [request: Record<string, unknown>, accountKey: string] }>
  windowRequests: WindowRequests
  cloudDrive: CloudDriveService
  cloudTransfers: CloudTransferRunner
}

/**
 * The events that count as an activity besides being telemetry. Any other name finds nothing here
 * and stays telemetry only.
 */
const transferActions: Partial<Record<TelemetryEvent['name'], ActivityAction>> = {
  cloud_upload_completed: 'file_upload',
  cloud_download_completed: 'file_download',
}

/** Every source of product events and activities is joined here, so that none of them knows who listens. */
export function startUsageReports(dependencies: StartDependencies): { activity?: ActivityTracker } {
  const { paths, shutdown, diagnostics, sessionManager } = dependencies
  // The telemetry queue needs the one of `diagnostics` as its sink. Activities aren't recorded
  // without it either, and the result has no `activity`.
  if (!diagnostics) return {}
  const root = join(paths.userData, 'telemetry')
  const telemetry = new TelemetryQueue({ ...dependencies, root, sink: diagnostics.queue })
  shutdown.add('telemetry', () => telemetry.close())
  sessionManager.events.on('telemetry', (event, key) => telemetry.record(event, key))
  // Only a malformed report fails, and the user has seen the error that it tells of.
  sessionManager.events.on('error-report', report => diagnostics.reports.reportError(report).catch(() => {}))

  const activity = qaBuildConfig || testBuildConfig ? undefined : startActivityTracker(dependencies)
  // Comes after the tracker has been made, because a finished transfer is recorded there as well.
  // `activity` may be undefined here.
  followTransfers(dependencies, telemetry, activity)
  return { activity }
}

function startActivityTracker(dependencies: StartDependencies): ActivityTracker {
  const { shell, paths, shutdown, buildInfo, workbenchRequests, windowRequests } = dependencies
  // A folder of its own, since `accountFile` names a file by the account alone and other data for
  // the same account would get the same name.
  const root = join(paths.userData, 'activity-retention')
  const activity = new ActivityTracker({
    ...dependencies,
    root,
    version: buildInfo.version,
    platform: shell.app.platform,
  })
  shutdown.add('telemetry', () => activity.close())
  windowRequests.events.on('accepted', (accountKey, request, reply) => activity.accepted(accountKey, request, reply))
  workbenchRequests.on('done', (request, accountKey) => {
    const done = classifyWorkbenchRequest(request)
    // Without a key, `record` makes up a new ID and the request counts by itself. Nothing awaits
    // the promise, as `record` swallows failures of storing and uploading.
    if (done) void activity.record(done.action, accountKey, done.key)
  })
  return activity
}

function followTransfers(dependencies: StartDependencies, telemetry: TelemetryQueue, activity?: ActivityTracker): void {
  const { account, cloudDrive, cloudTransfers } = dependencies
  const report = (event: TelemetryEvent, accountKey: string) => {
    // A transfer can end after the user has changed accounts. Its report is then dropped, because
    // `telemetry.record` gets no account key here and couldn't tell whose it was.
    if (accountKey !== account.findAccountKey()) return
    telemetry.record(event)
    const action = transferActions[event.name]
    // No operation ID is given, so two finished transfers count as two activities.
    if (action) void activity?.record(action, accountKey)
  }
  cloudDrive.events.on('report', report)
  cloudTransfers.events.on('metric', ({ result }) => {
    // Stands for every result other than `completed`. `transferActions` doesn't list its name, so
    // a partial batch adds no activity. `as const` keeps the name a literal that fits
    // `TelemetryEvent`.
    const partial = { name: 'cloud_transfer_failed', error_code: 'CLOUD_BATCH_PARTIAL' } as const
    report(result === 'completed' ? { name: 'cloud_upload_completed' } : partial, account.accountKey())
  })
}
