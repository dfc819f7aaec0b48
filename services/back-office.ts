import { Accounts } from './account/accounts.ts'
import { PhoneCodes, type TextMessage } from './account/phone-codes.ts'
import { Sessions } from './account/sessions.ts'
import { Avatars } from './avatars/avatars.ts'
import { BillingNotices } from './billing/billing-notices.ts'
import { ChangeLog } from './changes/change-log.ts'
import { Conversations } from './collaboration/conversations.ts'
import type { Ground } from './ground.ts'
import { Memberships } from './membership/memberships.ts'
import { Announcements } from './notices/announcements.ts'
import { ReleasePolicy } from './notices/release-policy.ts'
import { Reports } from './reports/reports.ts'

interface OfficeSettings {
  passwordCost: number
  companionFolder: string
  sendTextMessage(message: TextMessage): void
}

/** The records behind the routes. Tests use them to do what the maker's staff, or another user, would do. */
export type BackOffice = ReturnType<typeof openBackOffice>

export function openBackOffice(ground: Ground, settings: OfficeSettings) {
  const accounts = new Accounts(ground, settings.passwordCost)
  const changes = new ChangeLog(ground)
  return {
    accounts,
    changes,
    sessions: new Sessions(ground, accounts),
    phoneCodes: new PhoneCodes(ground, settings.sendTextMessage),
    avatars: new Avatars(ground, settings.companionFolder),
    memberships: new Memberships(ground),
    conversations: new Conversations(ground, changes),
    announcements: new Announcements(ground),
    releasePolicy: new ReleasePolicy(ground),
    reports: new Reports(ground),
    billingNotices: new BillingNotices(ground),
  }
}
