/*
 * Builds the objects of the drive and wires them to one another. The order of construction follows
 * their needs: Access reads nodes, and Versions and Grants need both. The four objects built last
 * receive all of these records, so they share the same instances, and none of the four is handed
 * another of them.
 */
import type { Accounts } from '../account/accounts.ts'
import type { ChangeLog } from '../changes/change-log.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Access } from './rights/access.ts'
import { Grants } from './rights/grants.ts'
import { Folders } from './tree/folders.ts'
import { Listings } from './tree/listings.ts'
import { Nodes } from './tree/nodes.ts'
import { Creations } from './uploads/creations.ts'
import { Quota } from './uploads/quota.ts'
import { Tickets } from './uploads/tickets.ts'
import { Uploads } from './uploads/uploads.ts'
import { Versions } from './uploads/versions.ts'

interface DriveDependencies extends RecordDependencies {
  accounts: Accounts
  memberships: Memberships
  changes: ChangeLog
  objects: ObjectStore
}

/**
 * Derived from the returned object, so a new member there reaches the users of this type by
 * itself.
 */
export type Drive = ReturnType<typeof openDrive>

export function openDrive(dependencies: DriveDependencies) {
  const nodes = new Nodes(dependencies)
  const quota = new Quota(dependencies)
  const creations = new Creations(dependencies)
  const access = new Access({ ...dependencies, nodes })
  const versions = new Versions({ ...dependencies, nodes, access, quota })
  const grants = new Grants({ ...dependencies, nodes, access })
  // Spread into the result and into the later constructors alike; a record left out here is
  // missing from both.
  const records = { nodes, quota, creations, access, versions, grants }
  return {
    ...records,
    listings: new Listings({ ...dependencies, ...records }),
    folders: new Folders({ ...dependencies, ...records }),
    uploads: new Uploads({ ...dependencies, ...records }),
    tickets: new Tickets({ ...dependencies, ...records }),
  }
}
