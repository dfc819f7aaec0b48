/*
 * Joins the node, grant and upload routes into one list and gives them the same sign-in settings.
 * Every handler is wrapped so that overdue uploads are expired first, even for a plain read such
 * as the usage figures; the addresses stay as they were.
 */
import type { Accounts } from '../account/accounts.ts'
import type { Sessions } from '../account/sessions.ts'
import type { Route } from '../http/route.ts'
import type { Drive } from './drive.ts'
import { grantRoutes } from './rights/grant-routes.ts'
import { nodeRoutes } from './tree/node-routes.ts'
import { uploadRoutes } from './uploads/upload-routes.ts'

interface DriveRouteDependencies {
  accounts: Accounts
  sessions: Sessions
  drive: Drive
}

export function driveRoutes({ accounts, sessions, drive }: DriveRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required, traced: true }
  const routes = [
    ...nodeRoutes(drive, signedIn),
    ...grantRoutes(drive, accounts, signedIn),
    ...uploadRoutes(drive, signedIn),
  ]
  // No timer ends an overdue upload: it ends before anyone could notice it.
  return routes.map(({ address, serve }) => ({
    address,
    serve(request, operations) {
      drive.versions.expireOverdue()
      return serve(request, operations)
    },
  }))
}
