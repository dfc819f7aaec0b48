import { Accounts } from './account/accounts.ts'
import { PhoneCodes, type TextMessage } from './account/phone-codes.ts'
import { Sessions } from './account/sessions.ts'
import { Avatars } from './avatars/avatars.ts'
import { BillingNotices } from './billing/billing-notices.ts'
import { ChangeLog } from './changes/change-log.ts'
import { Conversations } from './collaboration/conversations.ts'
import { openDrive } from './drive/drive.ts'
import { Assets } from './library/assets.ts'
import { Papers } from './literature/papers.ts'
import { Memberships } from './membership/memberships.ts'
import { Announcements } from './notices/announcements.ts'
import { ReleasePolicy } from './notices/release-policy.ts'
import { ObjectStore } from './objects/object-store.ts'
import { Reports } from './reports/reports.ts'
import type { RecordDependencies } from './store/record-dependencies.ts'
import { MethodNotes } from './web/method-notes.ts'

interface BackOfficeDependencies extends RecordDependencies {
  passwordCost: number
  dataFolder: string
  companionFolder: string
  sendTextMessage(message: TextMessage): void
}

/** The records behind the routes. Tests use them to do what the maker's staff, or another user, would do. */
export type BackOffice = ReturnType<typeof openBackOffice>

export function openBackOffice(dependencies: BackOfficeDependencies) {
  const accounts = new Accounts(dependencies)
  const changes = new ChangeLog(dependencies)
  const memberships = new Memberships(dependencies)
  const objects = new ObjectStore(dependencies)
  const drive = openDrive({ ...dependencies, accounts, memberships, changes, objects })
  return {
    accounts,
    changes,
    objects,
    drive,
    assets: new Assets({ ...dependencies, objects }),
    papers: new Papers({ ...dependencies, drive, objects }),
    sessions: new Sessions({ ...dependencies, accounts }),
    phoneCodes: new PhoneCodes(dependencies),
    avatars: new Avatars(dependencies),
    memberships,
    conversations: new Conversations({ ...dependencies, changes }),
    announcements: new Announcements(dependencies),
    releasePolicy: new ReleasePolicy(dependencies),
    reports: new Reports(dependencies),
    billingNotices: new BillingNotices(dependencies),
    methodNotes: new MethodNotes(dependencies),
  }
}
