/*
 * Builds the record objects of the services once and wires them to each other, then returns them
 * as one flat object. The dependencies that come in are spread into most constructors, with the
 * finished objects that each one needs added. `openCommerce` does the same for switches, quotas,
 * points, orders and rewards, and its result is spread into the whole. Objects that share a
 * collaborator hold the same instance of it.
 */
import { Accounts } from './account/accounts.ts'
import { PhoneCodes, type TextMessage } from './account/phone-codes.ts'
import { Sessions } from './account/sessions.ts'
import { openAnswerFeedback } from './answer-feedback/answer-feedback.ts'
import { Avatars } from './avatars/avatars.ts'
import { BillingNotices } from './billing/billing-notices.ts'
import { ChangeLog } from './changes/change-log.ts'
import { openMessenger } from './collaboration/messenger.ts'
import { openComputers } from './computers/computers.ts'
import type { Programs } from './computers/machines/confinement.ts'
import { ReleaseKey } from './downloads/release-key.ts'
import { Shelf } from './downloads/shelf.ts'
import { openDrive } from './drive/drive.ts'
import { Assets } from './library/assets.ts'
import { Papers } from './literature/papers.ts'
import { Memberships } from './membership/memberships.ts'
import { Quotas } from './membership/quotas.ts'
import { RefreshCards } from './membership/refresh-cards.ts'
import { Announcements } from './notices/announcements.ts'
import { ReleasePolicy } from './notices/release-policy.ts'
import { ObjectStore } from './objects/object-store.ts'
import { Invoices } from './payments/invoices.ts'
import { Orders } from './payments/orders.ts'
import { openPlanner } from './plans/planner.ts'
import { QaBindings } from './qa/qa-bindings.ts'
import { QaRuns } from './qa/qa-runs.ts'
import { openRelay } from './relay/relay.ts'
import { Releases } from './releases/releases.ts'
import { Reports } from './reports/reports.ts'
import { ActivityCodes } from './rewards/activity-codes.ts'
import { Points } from './rewards/points.ts'
import { PreviewTokens } from './rewards/preview-tokens.ts'
import { Referrals } from './rewards/referrals.ts'
import { Rewards } from './rewards/rewards.ts'
import { Shop } from './rewards/shop.ts'
import { openSandbox } from './sandbox/sandbox.ts'
import { openSharing } from './sharing/sharing.ts'
import type { RecordDependencies } from './store/record-dependencies.ts'
import { Switches } from './switches.ts'
import { MethodNotes } from './web/method-notes.ts'

interface BackOfficeDependencies extends RecordDependencies {
  origin: string
  passwordCost: number
  dataFolder: string
  downloadFolder: string
  releaseKeyFile: string
  computerPrograms: Programs
  companionFolder: string
  stickerFolder: string
  /**
   * A callback, so how a text message is delivered is up to whoever opens the back office.
   */
  sendTextMessage(message: TextMessage): void
}

/** The records behind the routes. Tests use them to do what the maker's staff, or another user, would do. */
export type BackOffice = ReturnType<typeof openBackOffice>

/**
 * The order of the constants is the order of their needs: none can move above one that it uses, as
 * reading a `const` before its line has run throws.
 */
export function openBackOffice(dependencies: BackOfficeDependencies) {
  const accounts = new Accounts(dependencies)
  // Comes between accounts and sessions, because it needs the former and the latter need it.
  const qaRuns = new QaRuns({ ...dependencies, accounts })
  // Sessions ask `qaRuns` for the claims of a new token, and `accounts` at each lookup whether the
  // account is disabled.
  const sessions = new Sessions({ ...dependencies, accounts, qaRuns })
  const changes = new ChangeLog(dependencies)
  const memberships = new Memberships(dependencies)
  // Needs nothing but the common dependencies, yet has a constant of its own because the messenger
  // takes it as well.
  const avatars = new Avatars(dependencies)
  // The one object store behind drive, assets, papers, computers and sharing.
  const objects = new ObjectStore(dependencies)
  const drive = openDrive({ ...dependencies, accounts, memberships, changes, objects })
  const assets = new Assets({ ...dependencies, objects })
  const papers = new Papers({ ...dependencies, drive, objects })
  // Its members are spread into `openSharing` below, so their names are part of what sharing
  // receives. It is also returned whole, under `messenger`.
  const messenger = openMessenger({ ...dependencies, accounts, avatars, changes })
  // Must come before computers, which take all of its members, and before the planner, which takes
  // its switches.
  const commerce = openCommerce({ ...dependencies, accounts, memberships })
  // Computers and planner both get this relay, and it is returned too; a second one would be a
  // separate object to them.
  const relay = openRelay(dependencies)
  // A constant of its own because `Releases` signs on with the same instance that is returned.
  const releaseKey = new ReleaseKey(dependencies.releaseKeyFile)
  const billingNotices = new BillingNotices(dependencies)
  const shelf = new Shelf(dependencies.downloadFolder)
  // In these spreads a later key wins, so a member of `commerce` would replace a dependency of the
  // same name. The same holds in the object returned below, where `commerce` is spread among the
  // other keys.
  const computers = openComputers({ ...dependencies, ...commerce, memberships, objects, billingNotices, relay })
  // Hands out the very instances that were passed to the constructors above, so a change made
  // through one of them is seen by the objects that hold it. Those built within this object are
  // needed by no other record here.
  return {
    accounts,
    changes,
    objects,
    drive,
    assets,
    papers,
    sandbox: openSandbox({ ...dependencies, assets, shelf }),
    sessions,
    qaRuns,
    qaBindings: new QaBindings({ ...dependencies, qaRuns, sessions }),
    phoneCodes: new PhoneCodes(dependencies),
    avatars,
    memberships,
    ...commerce,
    messenger,
    sharing: openSharing({ ...dependencies, ...messenger, accounts, objects, drive, assets, papers }),
    answerFeedback: openAnswerFeedback(dependencies),
    shelf,
    releaseKey,
    releases: new Releases({ ...dependencies, releaseKey }),
    announcements: new Announcements(dependencies),
    releasePolicy: new ReleasePolicy(dependencies),
    reports: new Reports(dependencies),
    relay,
    computers,
    planner: openPlanner({ ...dependencies, relay, computers, switches: commerce.switches }),
    billingNotices,
    methodNotes: new MethodNotes(dependencies),
  }
}

/** What is bought, earned and used up. */
function openCommerce(dependencies: BackOfficeDependencies & { accounts: Accounts; memberships: Memberships }) {
  // Opened here and returned, so that the planner can share these switches with orders and rewards
  // instead of getting its own.
  const switches = new Switches(dependencies)
  const quotas = new Quotas(dependencies)
  // Takes the same quotas that are returned, and is itself passed on to `Rewards`; hence quotas,
  // cards and rewards in this order.
  const refreshCards = new RefreshCards({ ...dependencies, quotas })
  const points = new Points(dependencies)
  const rewards = new Rewards({ ...dependencies, points, refreshCards })
  // Referrals, shop and activity codes share this one object, and with it the same points, rewards
  // and preview tokens.
  const rewarding = { ...dependencies, switches, points, rewards, previewTokens: new PreviewTokens(dependencies) }
  // `rewards` and `previewTokens` are left out of the result, so other code reaches them only
  // through the three objects built on `rewarding`.
  return {
    switches,
    quotas,
    refreshCards,
    points,
    orders: new Orders({ ...dependencies, switches }),
    invoices: new Invoices(dependencies),
    referrals: new Referrals(rewarding),
    shop: new Shop(rewarding),
    activityCodes: new ActivityCodes(rewarding),
  }
}
