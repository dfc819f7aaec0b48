/*
 * Stores versions as database rows and moves their bytes between the reserved and stored counts of
 * the owner's quota. `begin` reserves and opens an object, `activate` turns the reservation into
 * stored bytes and makes the version current, and `discard` gives the bytes back and removes the
 * object. Those steps trust the status in the version passed to them, so it has to be freshly
 * read.
 */
import type { ObjectStore } from '../../objects/object-store.ts'
import { dayMs } from '../../store/durations.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newHexId } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'
import type { Access } from '../rights/access.ts'
import type { DriveNode, Nodes } from '../tree/nodes.ts'
import type { Quota } from './quota.ts'

export interface PartLayout {
  protocolVersion: number
  partSize: number
  /**
   * Its length is the number of parts with which the object is opened.
   */
  partMd5: string[]
}

export interface Content {
  sizeBytes: number
  contentMd5: string
  /** Null for an upload in one request. */
  layout: PartLayout | null
}

/** One content of a file; while it is pending, an upload. Its id is also that of its object in the store. */
export interface Version extends Content {
  id: string
  nodeId: string
  ownerId: number
  uploaderId: number
  /** Its upload makes the file, which comes and goes with it. */
  isFirst: boolean
  /** The version that must still be the file's current one when this one is completed. */
  followsId: string | null
  /**
   * Starts as pending. `activate` makes it active, and `discard` ends it as deleted or expired
   * while the row stays.
   */
  status: 'pending' | 'active' | 'deleted' | 'expired'
  /**
   * Looked at only while the version is pending; `expireOverdue` passes over the rest.
   */
  expiresAt: number
}

/**
 * The row as the database gives it: `isFirst` as a number and `layout` as JSON text, both
 * converted in `where`.
 */
type Row = Omit<Version, 'isFirst' | 'layout'> & { isFirst: number; layout: string | null }

const uploadLifetimeMs = dayMs

interface VersionsDependencies extends RecordDependencies {
  nodes: Nodes
  access: Access
  quota: Quota
  objects: ObjectStore
}

/** Keeps a version's row, its object and its share of the quota in step. */
export class Versions {
  constructor(private readonly dependencies: VersionsDependencies) {}

  find(id: string): Version | undefined {
    return this.where('id = ?', id)[0]
  }

  findFirstOf(nodeId: string): Version | undefined {
    return this.where('node_id = ? AND is_first', nodeId)[0]
  }

  /** A complete version of a file: its current one unless another is named. */
  read(file: DriveNode, id = file.versionId): Version {
    const version = this.find(id ?? '')
    // Also refuses a version of another file, and a file that has no current version yet.
    if (version?.nodeId !== file.id || version.status !== 'active') throw refusal('CLOUD_VERSION_NOT_FOUND')
    return version
  }

  begin(file: DriveNode, uploaderId: number, content: Content, followsId: string | null = null): string {
    const { database, now, quota, objects } = this.dependencies
    const { sizeBytes, contentMd5, layout } = content
    const id = newHexId()
    // Comes first, so that if it throws, neither a row nor an object has been made.
    quota.reserve(file.ownerId, sizeBytes)
    // The values go in by position, so their order must match the table's columns.
    database.run(
      `INSERT INTO drive_versions VALUES (?, ?, ?, ?, ?, ?, 'pending', ?, ?, ?, ?)`,
      ...[id, file.id, file.ownerId, uploaderId, Number(file.status === 'pending'), followsId],
      ...[sizeBytes, contentMd5, layout && JSON.stringify(layout), now() + uploadLifetimeMs],
    )
    // A layout with three checksums opens three parts; without a layout there is one.
    objects.open(id, layout?.partMd5.length ?? 1)
    return id
  }

  renew({ id }: Version): number {
    // Counts from now and not from the old deadline, so repeated renewals don't add up.
    const expiresAt = this.dependencies.now() + uploadLifetimeMs
    this.dependencies.database.run('UPDATE drive_versions SET expires_at = ? WHERE id = ?', expiresAt, id)
    return expiresAt
  }

  activate({ id, nodeId, ownerId, uploaderId, sizeBytes, contentMd5 }: Version): void {
    const { nodes, access, quota, now, noteEffect } = this.dependencies
    this.setStatus(id, 'active')
    // For 10 bytes, stored grows by 10 and reserved shrinks by 10, so the sum stays the same.
    quota.count(ownerId, { stored: sizeBytes, reserved: -sizeBytes })
    // Replaces the file's current version. The row and the quota share of the one before are left
    // as they are here.
    const { name } = nodes.update(nodeId, { status: 'active', versionId: id, sizeBytes, contentMd5, updatedAt: now() })
    access.announce(nodeId)
    noteEffect({ name: 'drive-upload.completed', accountId: uploaderId, detail: { nodeId, versionId: id, name } })
  }

  discard(version: Version, status: 'deleted' | 'expired'): void {
    const { nodes, quota, objects } = this.dependencies
    const wasPending = version.status === 'pending'
    this.setStatus(version.id, status)
    // The status from before the change decides which count shrinks; a stale version would take
    // its bytes from the wrong one.
    quota.count(version.ownerId, { [wasPending ? 'reserved' : 'stored']: -version.sizeBytes })
    // Only an unfinished first upload takes its node along. For an active version the node is left
    // to the caller.
    if (wasPending && version.isFirst) nodes.update(version.nodeId, { status })
    // Last, so that the object is still there if a database step throws.
    objects.remove(version.id)
  }

  discardAllOf(nodeId: string): void {
    // Leaves out deleted and expired versions, whose bytes have already been given back.
    for (const version of this.where(`node_id = ? AND status IN ('pending', 'active')`, nodeId)) {
      this.discard(version, 'deleted')
    }
  }

  expireOverdue(): void {
    for (const version of this.where(`status = 'pending' AND expires_at <= ?`, this.dependencies.now())) {
      // One transaction for each version, so that its row, quota and node change together. An
      // error ends the loop and leaves the later ones pending.
      this.dependencies.database.transaction(() => this.discard(version, 'expired'))
    }
  }

  private setStatus(id: string, status: Version['status']): void {
    this.dependencies.database.run('UPDATE drive_versions SET status = ? WHERE id = ?', status, id)
  }

  /**
   * The condition becomes part of the SQL text, so it must be fixed text with a single
   * placeholder; whatever varies goes in `value`.
   */
  private where(condition: string, value: string | number): Version[] {
    const sql = `
      SELECT id, node_id AS nodeId, owner_id AS ownerId, uploader_id AS uploaderId, is_first AS isFirst,
        follows_id AS followsId, status, size_bytes AS sizeBytes, content_md5 AS contentMd5, layout,
        expires_at AS expiresAt
      FROM drive_versions WHERE ${condition}`
    return this.dependencies.database
      .all<Row>(sql, value)
      .map(row => ({ ...row, isFirst: row.isFirst === 1, layout: JSON.parse(row.layout ?? 'null') }))
  }
}
