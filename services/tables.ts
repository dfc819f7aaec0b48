import { accountTables } from './account/accounts.ts'
import { phoneCodeTables } from './account/phone-codes.ts'
import { sessionTables } from './account/sessions.ts'
import { avatarTables } from './avatars/avatars.ts'
import { billingNoticeTables } from './billing/billing-notices.ts'
import { changeTables } from './changes/change-log.ts'
import { conversationTables } from './collaboration/conversations.ts'
import { driveTables } from './drive/tables.ts'
import { operationTables } from './http/operations.ts'
import { assetTables } from './library/assets.ts'
import { literatureTables } from './literature/tables.ts'
import { membershipTables } from './membership/memberships.ts'
import { modelRequestTables } from './model/request-log.ts'
import { announcementTables } from './notices/announcements.ts'
import { releasePolicyTables } from './notices/release-policy.ts'
import { objectTables } from './objects/object-store.ts'
import { reportTables } from './reports/reports.ts'
import { methodNoteTables } from './web/method-notes.ts'

/** The whole database. After any change to these, the next start begins with a new data folder. */
export const tables = [
  accountTables,
  sessionTables,
  phoneCodeTables,
  avatarTables,
  membershipTables,
  changeTables,
  objectTables,
  driveTables,
  assetTables,
  literatureTables,
  conversationTables,
  announcementTables,
  releasePolicyTables,
  reportTables,
  billingNoticeTables,
  modelRequestTables,
  methodNoteTables,
  operationTables,
]
