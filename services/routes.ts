/*
 * Joins the routes of every family into one flat list. Most families take their services from the
 * back office, and values from outside it, such as the clock, the effect recorder or the model
 * gateway, are added just where a family is given them. The developer pages receive a function
 * that builds their sections, not finished HTML, so the records are read when that function is
 * called. No request is handled in this code itself; the handlers belong to the families.
 */
import { accountRoutes } from './account/routes.ts'
import { ticketSection } from './answer-feedback/pages.ts'
import { answerFeedbackRoutes } from './answer-feedback/routes.ts'
import { avatarRoutes } from './avatars/routes.ts'
import type { BackOffice } from './back-office.ts'
import { billingRoutes } from './billing/routes.ts'
import { changeRoutes } from './changes/routes.ts'
import { collaborationRoutes } from './collaboration/routes.ts'
import { computerSection } from './computers/developer-section.ts'
import { computerRoutes } from './computers/routes.ts'
import type { Html } from './developers/html.ts'
import type { RecentActivity } from './developers/recent-activity.ts'
import { developerRoutes } from './developers/routes.ts'
import { directoryRoutes } from './directory/routes.ts'
import { downloadRoutes } from './downloads/routes.ts'
import { driveRoutes } from './drive/routes.ts'
import type { NoteEffect } from './effects.ts'
import type { Operations } from './http/operations.ts'
import type { Route } from './http/route.ts'
import { legalRoutes } from './legal/routes.ts'
import { libraryRoutes } from './library/routes.ts'
import { literatureRoutes } from './literature/routes.ts'
import { membershipRoutes } from './membership/routes.ts'
import type { Gateway } from './model/gateway.ts'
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
import { webRoutes } from './web/routes.ts'

/**
 * Holds the back office and what is passed beside it. Spreading office copies own enumerable
 * properties only, so a service defined as a getter on a class prototype would not reach the
 * families that get { ...office }.
 */
interface RoutesDependencies {
  office: BackOffice
  origin: string
  now(): number
  noteEffect: NoteEffect
  operations: Operations
  gateway: Gateway
  /**
   * webRoutes gets the whole model, developerRoutes only its description.
   */
  model: Model
  /**
   * qaRoutes and developerRoutes share this one instance.
   */
  activity: RecentActivity
  trialPhone: string
  runId: string
}

/** All that the services answer to, one line for each family of routes. */
export function allRoutes(dependencies: RoutesDependencies): Route[] {
  // In the merged objects below the later key wins, so now and noteEffect, written last, would
  // replace members of the same name from office or its parts.
  const { office, origin, now, noteEffect, operations, gateway, model, activity, trialPhone, runId } = dependencies
  // Wrapped in a function so that each call builds the sections anew. A ready array would keep
  // showing the records as they stood when the routes were put together.
  const sections = () => developerSections(office)
  return [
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
      // Looks up planStore at each call and calls hasActivePlan as its method, which keeps its
      // this. Passing the bare method would lose it.
      hasActivePlan: (...place) => office.planner.planStore.hasActivePlan(...place),
    }),
    ...planRoutes({ ...office, operations }),
    ...billingRoutes(office),
    ...modelRoutes({ ...office, gateway }),
    ...webRoutes({ ...office, model, noteEffect }),
    ...siteRoutes(origin),
    ...developerRoutes({ trialPhone, model: model.description, activity, sections }, runId),
  ]
}

/** What `/developers` shows of the records, for whoever plays the maker's staff. */
function developerSections(office: BackOffice): Html[] {
  // Each call gives one Html value, even where the name is plural, so nothing is spread.
  // ticketSection takes office.answerFeedback alone, the others the whole office.
  return [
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
}
