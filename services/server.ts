/*
 * Starts all services in one process and shuts them down again. `startServer` acquires what can
 * fail from outside, the port and the data folder, and gives both back if anything goes wrong.
 * `serve` then builds the rest on top in one synchronous pass: the back office, the trial account,
 * the model gateway, the routes and the HTTP server. The returned `close` takes it apart in an
 * order that keeps the database open until its last user is done.
 */
import type { Account } from './account/accounts.ts'
import { usualPasswordCost } from './account/passwords.ts'
import { type BackOffice, openBackOffice } from './back-office.ts'
import type { Programs } from './computers/machines/confinement.ts'
import { Supervisor } from './computers/machines/supervisor.ts'
import { RecentActivity } from './developers/recent-activity.ts'
import type { NoteEffect } from './effects.ts'
import type { FaultSwitches } from './faults/fault-switches.ts'
import { HttpServer } from './http/http-server.ts'
import { type LoopbackPort, openLoopbackPort } from './http/loopback-port.ts'
import { Operations } from './http/operations.ts'
import { Router } from './http/router.ts'
import { Gateway } from './model/gateway.ts'
import type { Model } from './model/model.ts'
import { allRoutes } from './routes.ts'
import type { Clock } from './store/clock.ts'
import { drawRunId, openDataFolder } from './store/data-folder.ts'
import type { Database } from './store/database.ts'
import { tables } from './tables.ts'
import { ensureTrialAccount, type SampleName } from './trial-account.ts'
import type { Watcher } from './watcher.ts'

export interface ServerDependencies {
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
  /**
   * The source of both `now` and `wakeups`. The time limit of sandbox jobs waits on it too, so a
   * clock that is moved forward ends them early.
   */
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
  // Declared outside the `try` so that the `catch` can close it. It is still undefined if opening
  // the folder is what failed.
  let database: Database | undefined
  try {
    database = openDataFolder(dependencies.dataFolder, tables, folder => dependencies.watcher.dataPutAside?.(folder))
    // `serve` is synchronous, so what it throws is caught below. If it became async, this `return`
    // would need an `await` for that.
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
  const { model, faults, clock, dataFolder, passwordCost = usualPasswordCost } = dependencies
  const { now, wakeups } = clock
  const activity = new RecentActivity(now)
  // From here on the wrapped watcher is the one to use, so that recent activity sees the events as
  // well.
  const watcher = activity.watching(dependencies.watcher)
  const noteEffect: NoteEffect = effect => watcher.effect?.(effect)
  const records = { database, now, wakeups, noteEffect }
  // Later spreads win: `records` and the fields after it replace fields of the same name in
  // `dependencies`.
  const office = openBackOffice({
    ...dependencies,
    ...records,
    passwordCost,
    origin,
    sendTextMessage: watcher.textMessage,
  })
  const trial = ensureTrialAccount({ ...office, database, now }, dependencies.trialPassword, dependencies.samples)
  model.servedAt?.(origin)
  const gateway = new Gateway({ ...records, ...office, model, watcher })
  // Settles what an earlier run left unfinished before the HTTP server below exists, so it can't
  // be confused with new requests.
  gateway.failInterrupted()
  // Fails the jobs that were under way and at once starts waiting ones.
  office.sandbox.runner.start()
  const operations = new Operations(database)
  const routes = allRoutes({
    office,
    origin,
    now,
    noteEffect,
    operations,
    gateway,
    model,
    activity,
    trialPhone: trial.phone,
    runId: drawRunId(dataFolder),
  })
  // `watcher` stands after the spreads to replace the unwrapped one in `dependencies`.
  const supervisor = new Supervisor({ ...dependencies, ...office, gateway, operations, watcher })
  const http = new HttpServer({
    listener,
    router: new Router(routes, operations),
    store: office.objects,
    clock,
    watcher,
    faults,
  })
  // Deliberately not awaited, which keeps `serve` synchronous.
  void office.planner.scheduler.run(watcher.failed)
  let closing: Promise<void> | undefined
  // The order matters. HTTP closes before the sandbox runner, so no request submits a job to a
  // runner that is gone. The runner waits for its runs, which still record their endings, so the
  // database has to close last.
  const close = async () => {
    await supervisor.close()
    gateway.close()
    office.planner.scheduler.close()
    await http.close()
    await office.sandbox.runner.close()
    await office.shelf.close()
    database.close()
  }
  // Repeated calls get the same promise, so the shutdown runs once and each caller can wait for
  // its end.
  return { origin, office, trial, supervisor, close: () => (closing ??= close()) }
}
