/*
 * Wires up the sharing services and gathers their table definitions. Construction follows need:
 * the artifact and snapshot stores come first, deliveries are built on them, two of the sources on
 * deliveries, and the services that create or copy content get all of these together. Single
 * instances are passed around, so what one service stores the others find.
 */
import type { Accounts } from '../account/accounts.ts'
import type { Sessions } from '../account/sessions.ts'
import type { Messenger } from '../collaboration/messenger.ts'
import type { Drive } from '../drive/drive.ts'
import type { Assets } from '../library/assets.ts'
import type { Papers } from '../literature/papers.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { Deliveries, deliveryTables } from './deliveries/deliveries.ts'
import { LibraryCopies, libraryCopyTables } from './deliveries/library-copies.ts'
import { ReceivedShares } from './deliveries/received-shares.ts'
import { ForwardBatches, forwardBatchTables } from './forwarding/forward-batches.ts'
import { ForwardSources } from './forwarding/forward-sources.ts'
import { MergedRecords } from './forwarding/merged-records.ts'
import { Artifacts } from './snapshots/artifacts.ts'
import { FolderSnapshots } from './snapshots/folder-snapshots.ts'
import { LibrarySnapshots } from './snapshots/library-snapshots.ts'
import { LibrarySources } from './snapshots/library-sources.ts'
import { Snapshots, snapshotTables } from './snapshots/snapshots.ts'

export const sharingTables = [snapshotTables, deliveryTables, forwardBatchTables, libraryCopyTables].join(';')

interface SharingDependencies extends RecordDependencies, Messenger {
  accounts: Accounts
  objects: ObjectStore
  drive: Drive
  assets: Assets
  papers: Papers
  dataFolder: string
}

/**
 * Inferred from the returned object, so a service added there is at once part of the type that
 * routes and samples use.
 */
export type Sharing = ReturnType<typeof openSharing>

export interface SharingRouteDependencies extends Sharing, Messenger {
  sessions: Sessions
  now(): number
}

export function openSharing(dependencies: SharingDependencies) {
  // Constructing `Artifacts` creates its folder under `dataFolder`, so that path must be writable
  // before this runs.
  const stores = { artifacts: new Artifacts(dependencies.dataFolder), snapshots: new Snapshots(dependencies) }
  const deliveries = new Deliveries({ ...dependencies, ...stores })
  const sources = {
    receivedShares: new ReceivedShares({ ...dependencies, ...stores, deliveries }),
    forwardSources: new ForwardSources({ ...dependencies, deliveries }),
    librarySources: new LibrarySources(dependencies),
  }
  // In these spreads a later key wins, so a store or source would replace a dependency of the same
  // name.
  const shared = { ...dependencies, ...stores, ...sources, deliveries }
  // Outside dependencies are left out; routes get the messenger, sessions and clock beside this
  // object.
  return {
    ...stores,
    ...sources,
    deliveries,
    folderSnapshots: new FolderSnapshots(shared),
    librarySnapshots: new LibrarySnapshots(shared),
    mergedRecords: new MergedRecords(shared),
    forwardBatches: new ForwardBatches(shared),
    libraryCopies: new LibraryCopies(shared),
  }
}
