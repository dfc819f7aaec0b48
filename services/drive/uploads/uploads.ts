/*
 * Takes an upload from reservation to completion, with the version's status as the state that the
 * steps share. The begin methods check rights and reserve inside the callback given to
 * `creations.once`, the bytes then go to the object store under the version's id, and `complete`
 * checks everything again before it activates. Reading, completing and cancelling go through
 * `read`, which ties an upload to the account that began it. `preflight` only estimates, and
 * `saveFile` runs the whole path in one call.
 */
import { createHash, randomUUID } from 'node:crypto'
import { extname } from 'node:path'
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { ObjectStore } from '../../objects/object-store.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { refusal } from '../refusals.ts'
import type { Access } from '../rights/access.ts'
import type { DriveNode, Nodes, Place } from '../tree/nodes.ts'
import type { Creation, Creations } from './creations.ts'
import type { Quota } from './quota.ts'
import type { Content, Version, Versions } from './versions.ts'

interface NewFile extends Content {
  operationId: string
  parentId: string | null
  name: string
}

interface NewVersion extends Content {
  operationId: string
  nodeId: string
  /**
   * Null skips the conflict check, so the new version then follows whatever is current.
   */
  followsId: string | null
}

interface PlannedUpload {
  operation_id: string
  parent_id: string | null
  size_bytes: number
  /**
   * When it is set, the owner of this file pays and `parent_id` is not looked at.
   */
  version_node_id?: string | null
}

/** How routes name an upload: a new file by its node, a later version by its own id. */
export interface UploadName {
  /**
   * On its own it finds the file's first version. If both ids are given, `versionId` does the
   * finding and this one must agree with it.
   */
  nodeId?: string
  versionId?: string
}

interface UploadsDependencies extends RecordDependencies {
  nodes: Nodes
  access: Access
  quota: Quota
  versions: Versions
  creations: Creations
  objects: ObjectStore
}

/** An upload reserves its name and its space, takes its bytes through the object store, and is then completed. */
export class Uploads {
  constructor(private readonly dependencies: UploadsDependencies) {}

  beginFile(accountId: number, file: NewFile): Version {
    const { nodes, access, versions, creations } = this.dependencies
    const { operationId, parentId, name, sizeBytes, contentMd5, layout } = file
    // Holds each field that the callback uses, apart from the account and operation id, which are
    // passed separately. The leading word keeps a file request distinct from a version request.
    const request = ['file', parentId, name, sizeBytes, contentMd5, layout]
    const made = creations.once(accountId, operationId, request, () => {
      const place = access.requirePlace(accountId, parentId)
      // The node has to be pending before `versions.begin` sees it, because that status is what
      // marks the version as the file's first.
      const node = nodes.create(place, { name, kind: 'file', status: 'pending', sizeBytes, contentMd5 })
      return { nodeId: node.id, versionId: versions.begin(node, accountId, file) }
    })
    // Runs on whatever `once` returned, so an operation whose upload was deleted or expired is
    // refused here, while a completed one is returned.
    return this.requireAlive(made)
  }

  beginVersion(accountId: number, version: NewVersion): Version {
    const { access, versions, creations } = this.dependencies
    const { operationId, nodeId, followsId, sizeBytes, contentMd5, layout } = version
    const request = ['version', nodeId, followsId, sizeBytes, contentMd5, layout]
    const made = creations.once(accountId, operationId, request, () => {
      const file = access.require(accountId, nodeId, 'write', 'file')
      // Comes before the reservation, so a conflict takes no space. `complete` repeats it, since
      // another version may become current in the meantime.
      requireCurrent(file, followsId)
      return { nodeId, versionId: versions.begin(file, accountId, version, followsId) }
    })
    return this.requireAlive(made)
  }

  /** An upload that this account began, whatever has become of it. */
  read(accountId: number, { nodeId, versionId }: UploadName): Version {
    const { versions } = this.dependencies
    const upload = versionId ? versions.find(versionId) : versions.findFirstOf(nodeId ?? '')
    // A missing upload gives undefined here, which equals no account id, so it gets the same
    // refusal as an upload of another account.
    if (upload?.uploaderId !== accountId || (nodeId && upload.nodeId !== nodeId)) {
      throw refusal('CLOUD_UPLOAD_NOT_FOUND')
    }
    return upload
  }

  readPending(accountId: number, name: UploadName): Version {
    const upload = this.read(accountId, name)
    // Stricter than `requireAlive`: an active upload is refused too.
    if (upload.status !== 'pending') throw refusal('CLOUD_UPLOAD_NOT_PENDING')
    return upload
  }

  /** Rights are checked again: they may have gone while the bytes came. */
  complete(accountId: number, name: UploadName): Version {
    const { nodes, access, versions, objects } = this.dependencies
    const upload = this.requireAlive({ versionId: this.read(accountId, name).id })
    // Repeating a completion succeeds without a second activation, which would move the same bytes
    // from reserved to stored again.
    if (upload.status === 'active') return upload
    // A first version belongs to a file that is still pending, so the right to its parent place
    // counts, read from the node as it is now. A later version needs write access to the file
    // itself.
    if (upload.isFirst) access.requirePlace(accountId, nodes.read(upload.nodeId).parentId)
    else requireCurrent(access.require(accountId, upload.nodeId, 'write'), upload.followsId)
    if (!objects.isWhole(upload.id)) throw refusal(upload.layout ? 'CLOUD_PARTS_INCOMPLETE' : 'CLOUD_OBJECT_NOT_READY')
    versions.activate(upload)
    // `activate` changes the database and not the object in hand, so the copy gets its new status
    // here.
    return { ...upload, status: 'active' }
  }

  cancel(accountId: number, name: UploadName): { already_complete: boolean } {
    const upload = this.read(accountId, name)
    // Only a pending upload is discarded. Doing it again for a deleted or expired one would give
    // its bytes back twice; such a call just answers false.
    if (upload.status === 'pending') this.dependencies.versions.discard(upload, 'deleted')
    return { already_complete: upload.status === 'active' }
  }

  /** The space that a batch still needs, for each drive that it goes to. */
  preflight(accountId: number, planned: PlannedUpload[]) {
    const required = new Map<number, number>()
    for (const upload of planned) {
      const ownerId = this.findPayer(accountId, upload)
      if (ownerId === undefined) continue
      // An upload already begun needs nothing more. With files of 10 and 5 bytes for one drive,
      // the first begun, the sum is 5. A zero still enters the drive in the map, so its available
      // space is reported.
      const neededBytes = this.holdsSpace(accountId, upload.operation_id) ? 0 : upload.size_bytes
      required.set(ownerId, (required.get(ownerId) ?? 0) + neededBytes)
    }
    return [...required].map(([ownerId, required_bytes]) => {
      const available_bytes = this.dependencies.quota.availableBytes(ownerId)
      return { scope: `user:${ownerId}`, required_bytes, available_bytes }
    })
  }

  /** Saves bytes that the services hold themselves. A name that is taken gets a number. */
  saveFile(accountId: number, file: { name: string; bytes: Uint8Array; parentId?: string | null }): DriveNode {
    const { nodes, access, objects, database } = this.dependencies
    const { bytes, parentId = null } = file
    const name = this.freeName(access.requirePlace(accountId, parentId), file.name)
    const content = {
      sizeBytes: bytes.length,
      contentMd5: createHash('md5').update(bytes).digest('base64'),
      layout: null,
    }
    return database.transaction(() => {
      // The fresh operation id makes each call a creation of its own. The order is fixed:
      // beginning opens the object, writing fills it, and completion demands that it is whole.
      const { id, nodeId } = this.beginFile(accountId, { operationId: randomUUID(), parentId, name, ...content })
      objects.write(id, bytes)
      this.complete(accountId, { nodeId })
      // Read again after completion, as the node was created pending and without this version as
      // its current one.
      return nodes.read(nodeId)
    })
  }

  freeName(place: Place, wanted: string): string {
    // Only the last extension is split off: 'a.tar.gz' becomes 'a.tar (2).gz', and '.env', which
    // has none, becomes '.env (2)'.
    const extension = extname(wanted)
    const stem = wanted.slice(0, wanted.length - extension.length)
    let name = wanted
    // Each try starts from the stem, so if 'a.txt' and 'a (2).txt' are taken, the result is 'a
    // (3).txt' and not 'a (2) (3).txt'.
    for (let count = 2; this.dependencies.nodes.findNamed(place, name); count++) name = `${stem} (${count})${extension}`
    return name
  }

  /** An upload that will be refused needs no space, and mustn't hold up the rest of its batch. */
  private findPayer(accountId: number, { parent_id, version_node_id }: PlannedUpload): number | undefined {
    const { access } = this.dependencies
    try {
      return (
        version_node_id
          ? access.require(accountId, version_node_id, 'write')
          : access.requirePlace(accountId, parent_id)
      ).ownerId
    } catch (error) {
      // Other errors are passed on, so that a failure doesn't look like an upload that needs no
      // space.
      if (error instanceof HttpRefusal) return undefined
      throw error
    }
  }

  private holdsSpace(accountId: number, operationId: string): boolean {
    // An active upload counts as well, since its bytes are already in the stored share.
    return this.findAlive(this.dependencies.creations.find(accountId, operationId)?.versionId) !== undefined
  }

  private requireAlive({ versionId }: Pick<Creation, 'versionId'>): Version {
    const upload = this.findAlive(versionId)
    if (!upload) throw refusal('CLOUD_UPLOAD_NOT_PENDING')
    return upload
  }

  private findAlive(versionId?: string | null): Version | undefined {
    const upload = this.dependencies.versions.find(versionId ?? '')
    return upload?.status === 'pending' || upload?.status === 'active' ? upload : undefined
  }
}

function requireCurrent(file: DriveNode, followsId: string | null): void {
  // If the upload follows v1 and the file's current version is by now v2, it is refused.
  if (followsId !== null && followsId !== file.versionId) throw refusal('CLOUD_VERSION_CONFLICT')
}
