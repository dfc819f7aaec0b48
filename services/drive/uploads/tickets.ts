/*
 * Turns stored versions and nodes into the replies that clients get. Replies about an upload share
 * one path: itemsOf reads the node, madeNode settles which status to tell, and access.recordOf
 * gives the record for one account. Addresses come from the object store under the version's id,
 * bound to a method, part, size and digest.
 */
import { HttpRefusal } from '../../http/http-refusal.ts'
import type { ObjectStore } from '../../objects/object-store.ts'
import { isoTime } from '../../store/durations.ts'
import { refusal } from '../refusals.ts'
import type { Access } from '../rights/access.ts'
import type { DriveNode, Nodes } from '../tree/nodes.ts'
import type { Creations } from './creations.ts'
import type { Version, Versions } from './versions.ts'

interface TicketsDependencies {
  nodes: Nodes
  access: Access
  versions: Versions
  creations: Creations
  objects: ObjectStore
}

/** What clients are told about uploads and downloads, with the signed addresses for their bytes. */
export class Tickets {
  constructor(private readonly dependencies: TicketsDependencies) {}

  /**
   * The read right is required before the version is looked up. Size and digest come from that
   * version and not from the node, so they fit the bytes behind the address also for an older
   * version.
   */
  download(accountId: number, nodeId: string, versionId?: string) {
    const { access, versions, objects } = this.dependencies
    const file = access.require(accountId, nodeId, 'read', 'file')
    const { id, sizeBytes, contentMd5 } = versions.read(file, versionId)
    return {
      name: file.name,
      size_bytes: sizeBytes,
      content_md5: contentMd5,
      acl_revision: access.recordOf(accountId, file).acl_revision,
      download_url: objects.addressFor({ method: 'GET', objectId: id, part: 0, sizeBytes, md5: contentMd5 }),
    }
  }

  upload(upload: Version) {
    const { objects } = this.dependencies
    const { id, status, sizeBytes, contentMd5, layout, expiresAt } = upload
    const ticket = { ...this.itemsOf(upload), already_complete: status === 'active', expires_at: isoTime(expiresAt) }
    // An upload in parts gets no address here, just the parts already stored. The client asks for
    // the others one by one through part().
    if (layout) return { ...ticket, part_size: layout.partSize, completed: objects.storedParts(id) }
    const permit = { method: 'PUT', objectId: id, part: 1, sizeBytes, md5: contentMd5 } as const
    return { ...ticket, upload_url: status === 'pending' ? objects.addressFor(permit) : null }
  }

  part({ id, layout, sizeBytes: totalBytes }: Version, part: number) {
    // Parts count from 1, so 0 or a number past the last finds no digest and is refused.
    const md5 = layout?.partMd5[part - 1]
    if (!layout || !md5) throw new HttpRefusal(422, 'REQUEST_INVALID', `This upload has no part ${part}`)
    // The last part may be shorter: for 1 MiB and 10 bytes in parts of 1 MiB, part 2 gets min(1
    // MiB, 10) = 10 bytes.
    const sizeBytes = Math.min(layout.partSize, totalBytes - (part - 1) * layout.partSize)
    return {
      part_number: part,
      upload_url: this.dependencies.objects.addressFor({ method: 'PUT', objectId: id, part, sizeBytes, md5 }),
      headers: { 'Content-MD5': md5, 'Content-Length': String(sizeBytes) },
    }
  }

  /** The node of a new file, or node and version of a later one. */
  receipt(upload: Version) {
    const items = this.itemsOf(upload)
    return upload.isFirst ? items.node : items
  }

  operation(accountId: number, operationId: string) {
    const { creations, versions, nodes } = this.dependencies
    const made = creations.find(accountId, operationId)
    if (!made) throw refusal('CLOUD_OPERATION_NOT_FOUND')
    const upload = versions.find(made.versionId ?? '')
    // Without a version, as for a folder, the node is the whole answer.
    if (!upload) return { node: this.madeNode(accountId, nodes.read(made.nodeId)) }
    const { partSize, protocolVersion } = upload.layout ?? {}
    return { ...this.itemsOf(upload), part_size: partSize, protocol_version: protocolVersion }
  }

  /** To the operation that made it, a node in the recycle bin is as void as a deleted one. */
  madeNode(accountId: number, node: DriveNode) {
    const { access, nodes } = this.dependencies
    // isPresent is also false for a pending node, so it is asked about active ones alone.
    // Otherwise an upload on its way would be told as deleted.
    const isGone = node.status === 'recycled' || (node.status === 'active' && !nodes.isPresent(node))
    return access.recordOf(accountId, isGone ? { ...node, status: 'deleted' } : node)
  }

  /**
   * The record is made for the uploader, whoever calls.
   */
  private itemsOf({ id, nodeId, uploaderId, isFirst, status, sizeBytes, contentMd5 }: Version) {
    const node = this.madeNode(uploaderId, this.dependencies.nodes.read(nodeId))
    // An operation is told of the content that it sent, also when a later version has followed.
    const content = { size_bytes: sizeBytes, content_md5: contentMd5 }
    if (isFirst) return { node: { ...node, ...content } }
    // The node keeps its current size and digest here, and what was sent is told in the version.
    return { node, version: { id, status, kind: node.kind, name: node.name, parent_id: node.parent_id, ...content } }
  }
}
