/*
 * Builds the diagnostics queue and connects it to the rest of the application: observations flow
 * in through the sink, the network and account switches wake or flush it, and shutdown closes it.
 * The start is observed last, once all of this is in place.
 */
import { join } from 'node:path'
import { developmentProfile, sendsReports } from '../../../common/build.ts'
import type { Sealer } from '../../../lib/files/sealed-store.ts'
import type { EventSource } from '../../../lib/pure/emitter.ts'
import type { AccountServices, AccountSwitch } from '../../account/index.ts'
import { type BuildInfo, type DesktopCore, observeStart, setObservationSink } from '../../core/index.ts'
import type { NoticeService } from '../notices/notice-service.ts'
import { DiagnosticsQueue } from './diagnostics-queue.ts'
import { ErrorReports } from './error-reports.ts'

interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'clock' | 'shutdown'>,
    Pick<AccountServices, 'account' | 'reportRequests'> {
  sealer: Sealer
  buildInfo: BuildInfo
  accountSwitch: AccountSwitch
  networkEvents: EventSource<{ available: [] }>
  notices: NoticeService
}

export interface Diagnostics {
  queue: DiagnosticsQueue
  reports: ErrorReports
}

export async function startDiagnostics(dependencies: StartDependencies): Promise<{ diagnostics?: Diagnostics }> {
  // A build that sends no reports gets no queue and no sink, and callers find `diagnostics`
  // missing.
  if (!sendsReports) return {}
  const { shell, paths, clock, shutdown, buildInfo, accountSwitch, networkEvents, notices } = dependencies
  const { platform } = shell.app
  const { arch } = process
  // Defaults are filled in from left to right, so `buildId` can use the default of `sourceCommit`:
  // without either, Linux on x64 gives `unknown-linux-x64`.
  const { version, sourceCommit = 'unknown', buildId = `${sourceCommit}-${platform}-${arch}` } = buildInfo
  const queue = new DiagnosticsQueue({
    ...dependencies,
    root: join(paths.userData, 'observability'),
    client: { version, buildId, platform, arch, development: developmentProfile !== null },
    // Passed as a function, so the id is asked for when needed and not at the start.
    getInstallationId: () => notices.getInstallationId(),
  })
  setObservationSink(
    (event, owner) => queue.record(event, owner),
    () => queue.owner(),
  )
  networkEvents.on('available', () => queue.wake())
  accountSwitch.steps.enrol('flush-diagnostics', () => queue.flush())
  accountSwitch.steps.enrol('wake-diagnostics', () => queue.wake())
  shutdown.add('observation-sink', () => setObservationSink(undefined))
  shutdown.add('diagnostics', () => queue.close())
  // Comes after `setObservationSink`, so that what it observes can reach the queue.
  await observeStart(dependencies)
  return { diagnostics: { queue, reports: new ErrorReports(queue, clock) } }
}
