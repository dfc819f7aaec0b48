import type { Account } from './account/accounts.ts'
import { usualPasswordCost } from './account/passwords.ts'
import { accountRoutes } from './account/routes.ts'
import { ticketSection } from './answer-feedback/pages.ts'
import { answerFeedbackRoutes } from './answer-feedback/routes.ts'
import { avatarRoutes } from './avatars/routes.ts'
import { type BackOffice, openBackOffice } from './back-office.ts'
import { billingRoutes } from './billing/routes.ts'
import { changeRoutes } from './changes/routes.ts'
import { collaborationRoutes } from './collaboration/routes.ts'
import { computerSection } from './computers/developer-section.ts'
import type { Programs } from './computers/machines/confinement.ts'
import { Supervisor } from './computers/machines/supervisor.ts'
import { computerRoutes } from './computers/routes.ts'
import { RecentActivity } from './developers/recent-activity.ts'
import { developerRoutes } from './developers/routes.ts'
import { directoryRoutes } from './directory/routes.ts'
import { downloadRoutes } from './downloads/routes.ts'
import { driveRoutes } from './drive/routes.ts'
import type { NoteEffect } from './effects.ts'
import type { FaultSwitches } from './faults/fault-switches.ts'
import { HttpServer } from './http/http-server.ts'
import { type LoopbackPort, openLoopbackPort } from './http/loopback-port.ts'
import { Operations } from './http/operations.ts'
import { Router } from './http/router.ts'
import { legalRoutes } from './legal/routes.ts'
import { libraryRoutes } from './library/routes.ts'
import { literatureRoutes } from './literature/routes.ts'
import { membershipRoutes } from './membership/routes.ts'
import { Gateway } from './model/gateway.ts'
import type { Model } from './model/model.ts'
import { modelRoutes } from './model/routes.ts'
import { noticePageRoutes, noticeSections } from './notices/pages.ts'
import { noticeRoutes } from './notices/routes.ts'
import { paymentPageRoutes, paymentSections } from './payments/pages.ts'
import { paymentRoutes } from './payments/routes.ts'
import { planRoutes } from './plans/routes.ts'
import { qaPageRoutes, qaSection } from './qa/pages.ts'
import { qaRoutes } from './qa/routes.ts'
import { hostSection } from './relay/pages.ts'
import { relayRoutes } from './relay/routes.ts'
import { releaseSection } from './releases/pages.ts'
import { releaseRoutes } from './releases/routes.ts'
import { reportPageRoute, reportSection } from './reports/pages.ts'
import { reportRoutes } from './reports/routes.ts'
import { activityCodeSection } from './rewards/pages.ts'
import { rewardRoutes } from './rewards/routes.ts'
import { sandboxRoutes } from './sandbox/routes.ts'
import { sharingRoutes } from './sharing/routes.ts'
import { siteRoutes } from './sites/routes.ts'
import type { Clock } from './store/clock.ts'
import { drawRunId, openDataFolder } from './store/data-folder.ts'
import type { Database } from './store/database.ts'
import { tables } from './tables.ts'
import { ensureTrialAccount, type SampleName } from './trial-account.ts'
import type { Watcher } from './watcher.ts'
import { webRoutes } from './web/routes.ts'

interface ServerDependencies {
  /** 0 takes a free one. */
  port: number
  dataFolder: string
  /** Where the packed components are kept. Several services may share it. */
  downloadFolder: string
  releaseKeyFile: string
  /** What a cloud computer runs. */
  computerPrograms: Programs
  /** Where the drawings of the built-in avatars lie. */
  companionFolder: string
  /** Where the window's sticker pictures lie. */
  stickerFolder: string
  trialPassword: string
  /** What the trial account holds when it is first made. */
  samples: SampleName[]
  clock: Clock
  model: Model
  watcher: Watcher
  passwordCost?: number
  faults?: FaultSwitches
}

export interface RunningServer {
  origin: string
  office: BackOffice
  trial: Account
  supervisor: Supervisor
  close(): Promise<void>
}

export async function startServer(dependencies: ServerDependencies): Promise<RunningServer> {
  // The port comes first: a second program on the same data, which fails to get it, must leave that data alone.
  // Nothing after it waits, so no request arrives before the routes are there.
  const port = await openLoopbackPort(dependencies.port)
  let database: Database | undefined
  try {
    database = openDataFolder(dependencies.dataFolder, tables, folder => dependencies.watcher.dataPutAside?.(folder))
    return serve(port, database, dependencies)
  } catch (error) {
    port.listener.close()
    database?.close()
    throw error
  }
}

function serve(
  { listener, origin }: LoopbackPort,
  database: Database,
  dependencies: ServerDependencies,
): RunningServer {
  const {
    model,
    faults,
    clock,
    dataFolder,
    companionFolder,
    stickerFolder,
    passwordCost = usualPasswordCost,
  } = dependencies
  const { now, wakeups } = clock
  const activity = new RecentActivity(now)
  const watcher = activity.watching(dependencies.watcher)
  const noteEffect: NoteEffect = effect => watcher.effect?.(effect)
  const records = { database, now, wakeups, noteEffect }
  const office = openBackOffice({
    ...records,
    passwordCost,
    dataFolder,
    origin,
    companionFolder,
    stickerFolder,
    downloadFolder: dependencies.downloadFolder,
    computerPrograms: dependencies.computerPrograms,
    releaseKeyFile: dependencies.releaseKeyFile,
    sendTextMessage: watcher.textMessage,
  })
  const trial = ensureTrialAccount({ ...office, database, now }, dependencies.trialPassword, dependencies.samples)
  model.servedAt?.(origin)
  const gateway = new Gateway({ ...records, ...office, model, watcher })
  gateway.failInterrupted()
  office.sandbox.runner.start()
  const runId = drawRunId(dataFolder)
  const sections = () => [
    paymentSections(office),
    activityCodeSection(office),
    qaSection(office),
    ticketSection(office.answerFeedback),
    hostSection(office),
    computerSection(office),
    releaseSection(office),
    noticeSections(office),
    reportSection(office),
  ]
  const operations = new Operations(database)
  const routes = [
    ...accountRoutes({ ...office, noteEffect }),
    ...legalRoutes(),
    ...avatarRoutes({ ...office, noteEffect }),
    ...membershipRoutes(office),
    ...paymentRoutes({ ...office, noteEffect }),
    ...paymentPageRoutes(office),
    ...rewardRoutes(office),
    ...qaRoutes({ ...office, activity }),
    ...qaPageRoutes(office),
    ...changeRoutes(office),
    ...driveRoutes(office),
    ...libraryRoutes(office),
    ...literatureRoutes(office),
    ...sandboxRoutes(office),
    ...directoryRoutes(office),
    ...collaborationRoutes({ ...office, ...office.messenger, now }),
    ...sharingRoutes({ ...office, ...office.messenger, ...office.sharing, now }),
    ...answerFeedbackRoutes({ ...office, ...office.answerFeedback }),
    ...downloadRoutes({ ...office, origin }),
    ...releaseRoutes(office),
    ...noticeRoutes(office),
    ...noticePageRoutes(office),
    ...reportRoutes(office),
    reportPageRoute(office),
    ...relayRoutes(office),
    ...computerRoutes({
      ...office,
      now,
      hasActivePlan: (...place) => office.planner.planStore.hasActivePlan(...place),
    }),
    ...planRoutes({ ...office, operations }),
    ...billingRoutes(office),
    ...modelRoutes({ ...office, gateway }),
    ...webRoutes({ ...office, model, noteEffect }),
    ...siteRoutes(origin),
    ...developerRoutes({ trialPhone: trial.phone, model: model.description, activity, sections }, runId),
  ]
  const supervisor = new Supervisor({ ...dependencies, ...office, gateway, operations, watcher })
  const http = new HttpServer({
    listener,
    router: new Router(routes, operations),
    store: office.objects,
    clock,
    watcher,
    faults,
  })
  void office.planner.scheduler.run(watcher.failed)
  let closing: Promise<void> | undefined
  const close = async () => {
    await supervisor.close()
    gateway.close()
    office.planner.scheduler.close()
    await http.close()
    await office.sandbox.runner.close()
    await office.shelf.close()
    database.close()
  }
  return { origin, office, trial, supervisor, close: () => (closing ??= close()) }
}
