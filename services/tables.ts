import { accountTables } from './account/accounts.ts'
import { phoneCodeTables } from './account/phone-codes.ts'
import { sessionTables } from './account/sessions.ts'
import { answerFeedbackTables } from './answer-feedback/answer-feedback.ts'
import { avatarTables } from './avatars/avatars.ts'
import { billingNoticeTables } from './billing/billing-notices.ts'
import { changeTables } from './changes/change-log.ts'
import { messengerTables } from './collaboration/messenger.ts'
import { computerTables } from './computers/computers.ts'
import { driveTables } from './drive/tables.ts'
import { operationTables } from './http/operations.ts'
import { assetTables } from './library/assets.ts'
import { literatureTables } from './literature/tables.ts'
import { membershipTables } from './membership/memberships.ts'
import { quotaTables } from './membership/quotas.ts'
import { refreshCardTables } from './membership/refresh-cards.ts'
import { modelRequestTables } from './model/request-log.ts'
import { announcementTables } from './notices/announcements.ts'
import { releasePolicyTables } from './notices/release-policy.ts'
import { objectTables } from './objects/object-store.ts'
import { invoiceTables } from './payments/invoices.ts'
import { orderTables } from './payments/orders.ts'
import { planTables } from './plans/records/tables.ts'
import { qaBindingTables } from './qa/qa-bindings.ts'
import { qaRunTables } from './qa/qa-runs.ts'
import { relayTables } from './relay/relay.ts'
import { reportTables } from './reports/reports.ts'
import { activityCodeTables } from './rewards/activity-codes.ts'
import { pointTables } from './rewards/points.ts'
import { previewTokenTables } from './rewards/preview-tokens.ts'
import { referralTables } from './rewards/referrals.ts'
import { shopTables } from './rewards/shop.ts'
import { sandboxTables } from './sandbox/sandbox.ts'
import { sharingTables } from './sharing/sharing.ts'
import { switchTables } from './switches.ts'
import { methodNoteTables } from './web/method-notes.ts'

/** The whole database. After any change to these, the next start begins with a new data folder. */
export const tables = [
  accountTables,
  sessionTables,
  phoneCodeTables,
  avatarTables,
  membershipTables,
  quotaTables,
  refreshCardTables,
  orderTables,
  invoiceTables,
  pointTables,
  referralTables,
  previewTokenTables,
  shopTables,
  activityCodeTables,
  switchTables,
  qaRunTables,
  qaBindingTables,
  changeTables,
  objectTables,
  driveTables,
  assetTables,
  literatureTables,
  sandboxTables,
  messengerTables,
  sharingTables,
  answerFeedbackTables,
  announcementTables,
  releasePolicyTables,
  reportTables,
  relayTables,
  computerTables,
  billingNoticeTables,
  modelRequestTables,
  methodNoteTables,
  planTables,
  operationTables,
]
