import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import type { Account } from './account/accounts.ts'
import { usualPasswordCost } from './account/passwords.ts'
import { accountRoutes } from './account/routes.ts'
import { avatarRoutes } from './avatars/routes.ts'
import { type BackOffice, openBackOffice } from './back-office.ts'
import { billingRoutes } from './billing/routes.ts'
import { changeRoutes } from './changes/routes.ts'
import { collaborationAvatarRoutes } from './collaboration/avatar-routes.ts'
import { collaborationRoutes } from './collaboration/routes.ts'
import { RecentActivity } from './developers/recent-activity.ts'
import { developerRoutes } from './developers/routes.ts'
import type { FaultSwitches } from './faults/fault-switches.ts'
import type { Ground } from './ground.ts'
import { HttpServer } from './http/http-server.ts'
import { Operations } from './http/operations.ts'
import { Router } from './http/router.ts'
import { legalRoutes } from './legal/routes.ts'
import { membershipRoutes } from './membership/routes.ts'
import { Gateway } from './model/gateway.ts'
import type { Model } from './model/model.ts'
import { modelRoutes } from './model/routes.ts'
import { noticeRoutes } from './notices/routes.ts'
import { reportRoutes } from './reports/routes.ts'
import { Database } from './store/database.ts'
import { Wakeups } from './store/wakeups.ts'
import { ensureTrialAccount } from './trial-account.ts'
import type { Watcher } from './watcher.ts'

export interface ServerSettings {
  /** 0 takes a free one. */
  port: number
  dataFolder: string
  /** Where the drawings of the built-in avatars lie. */
  companionFolder: string
  trialPassword: string
  model: Model
  watcher: Watcher
  passwordCost?: number
  faults?: FaultSwitches
  now?: () => number
}

export interface RunningServer {
  origin: string
  office: BackOffice
  trial: Account
  close(): Promise<void>
}

export async function startServer(settings: ServerSettings): Promise<RunningServer> {
  await mkdir(settings.dataFolder, { recursive: true, mode: 0o700 })
  const database = new Database(join(settings.dataFolder, 'services.sqlite'))
  try {
    return await serve(database, settings)
  } catch (error) {
    database.close()
    throw error
  }
}

async function serve(database: Database, settings: ServerSettings): Promise<RunningServer> {
  const { model, faults, companionFolder, passwordCost = usualPasswordCost, now = Date.now } = settings
  const activity = new RecentActivity(now)
  const watcher = activity.watching(settings.watcher)
  const ground: Ground = { database, now, wakeups: new Wakeups(), noteEffect: effect => watcher.effect?.(effect) }
  const office = openBackOffice(ground, { passwordCost, companionFolder, sendTextMessage: watcher.textMessage })
  const trial = ensureTrialAccount(ground, office, settings.trialPassword)
  const gateway = new Gateway({ ground, memberships: office.memberships, model, watcher })
  const routes = [
    ...accountRoutes(ground, office),
    ...legalRoutes(),
    ...avatarRoutes(ground, office),
    ...membershipRoutes(office),
    ...changeRoutes(office),
    ...collaborationRoutes(office),
    ...collaborationAvatarRoutes(office),
    ...noticeRoutes(office),
    ...reportRoutes(office),
    ...billingRoutes(office),
    ...modelRoutes(office, gateway),
    ...developerRoutes({ trialPhone: trial.phone, model: model.description, activity }),
  ]
  const http = new HttpServer({ router: new Router(routes, new Operations(database)), watcher, faults })
  const origin = await http.listen(settings.port)
  // Only now: a second program on the same data, which fails to get the port, must not end the first one's requests.
  gateway.failInterrupted()
  let closing: Promise<void> | undefined
  const close = async () => {
    gateway.close()
    await http.close()
    database.close()
  }
  return { origin, office, trial, close: () => (closing ??= close()) }
}
