/*
 * Keeps the deliveries through which a sender gives a snapshot to a friendship or a group.
 * Creating one stores a row that nobody has been told about; publishing sends the messages and
 * stores their receipts in that same row. A forwarded delivery is a new row that points at its
 * parent, so whether it still stands depends on the whole chain above it. Permissions and
 * publication are kept as JSON text and parsed on reading.
 */
import type { Member } from '../../collaboration/conversations/conversations.ts'
import type { NewMessage, Origin } from '../../collaboration/messages/messages.ts'
import type { Messenger } from '../../collaboration/messenger.ts'
import type { RecordDependencies } from '../../store/record-dependencies.ts'
import { newId } from '../../store/tokens.ts'
import { refusal } from '../refusals.ts'
import type { Artifacts } from '../snapshots/artifacts.ts'
import type { Snapshot, Snapshots } from '../snapshots/snapshots.ts'
import { type Receipt, reach, receiptOf, requireRecipient } from './recipients.ts'

export type Permission = 'download' | 'forward' | 'save_copy'

/** As a card that opens the snapshot, or as its one file in an ordinary message. */
export type PublicationForm = 'card' | 'attachment'

/**
 * Both times are in the unit of `now()`, and null means no expiry or not revoked. `publication`
 * stays null until the messages are sent; from then on its form is fixed.
 */
export interface Delivery {
  id: string
  snapshotId: string
  senderId: number
  recipientId: string
  permissions: Permission[]
  expiresAt: number | null
  revokedAt: number | null
  /** The delivery whose card was forwarded. This one ends with it. */
  parentId: string | null
  publication: { form: PublicationForm; receipts: Receipt[] } | null
}

type NewDelivery = Pick<Delivery, 'snapshotId' | 'recipientId' | 'permissions' | 'expiresAt'>

/**
 * The row as SQLite returns it, with the two structured fields still JSON text.
 */
type Row = Omit<Delivery, 'permissions' | 'publication'> & { permissions: string; publication: string }

/**
 * `publication` can be NOT NULL because an unpublished delivery holds the JSON text `null`, not an
 * SQL NULL. The insert fills the columns by position, so their order here must match it.
 */
export const deliveryTables = `
  CREATE TABLE share_deliveries (
    id TEXT PRIMARY KEY, snapshot_id TEXT NOT NULL REFERENCES share_snapshots,
    sender_id INTEGER NOT NULL REFERENCES accounts, recipient_id TEXT NOT NULL, permissions TEXT NOT NULL,
    expires_at INTEGER, parent_id TEXT REFERENCES share_deliveries, revoked_at INTEGER, publication TEXT NOT NULL)`

interface DeliveriesDependencies extends RecordDependencies, Messenger {
  snapshots: Snapshots
  artifacts: Artifacts
}

/** A delivery gives one recipient one snapshot. Nobody sees it until it is published. */
export class Deliveries {
  constructor(private readonly dependencies: DeliveriesDependencies) {}

  /** Returns its id. */
  create(senderId: number, delivery: NewDelivery): string {
    const { snapshots } = this.dependencies
    // Both checks come before the insert, so a refused request leaves no row behind.
    if (snapshots.readOwn(senderId, delivery.snapshotId).status !== 'active') throw refusal('SNAPSHOT_NOT_READY')
    requireRecipient(this.dependencies, senderId, delivery.recipientId)
    return this.insert(senderId, delivery, null)
  }

  read(id: string): Delivery {
    const row = this.dependencies.database.find<Row>(
      `SELECT id, snapshot_id AS snapshotId, sender_id AS senderId, recipient_id AS recipientId, permissions,
         expires_at AS expiresAt, revoked_at AS revokedAt, parent_id AS parentId, publication
       FROM share_deliveries WHERE id = ?`,
      id,
    )
    if (!row) throw refusal('SHARE_NOT_FOUND')
    return { ...row, permissions: JSON.parse(row.permissions), publication: JSON.parse(row.publication) }
  }

  readOwn(senderId: number, id: string): Delivery {
    const delivery = this.read(id)
    // Someone else's delivery gets the same refusal as an unknown id, so the answer doesn't reveal
    // that it exists.
    if (delivery.senderId !== senderId) throw refusal('SHARE_NOT_FOUND')
    return delivery
  }

  /** Refuses one that has expired, or that was revoked anywhere on its way. */
  requireStanding(delivery: Delivery): Delivery {
    // Revocation is reported ahead of expiry. The end itself is already too late: with `expiresAt`
    // 1000, a call at 1000 is refused and one at 999 passes. The call on the parent repeats this
    // up to the first delivery, so revoking one ends all that were forwarded from it.
    if (delivery.revokedAt !== null) throw refusal('SHARE_REVOKED')
    if (delivery.expiresAt !== null && delivery.expiresAt <= this.dependencies.now()) throw refusal('SHARE_EXPIRED')
    if (delivery.parentId) this.requireStanding(this.read(delivery.parentId))
    return delivery
  }

  /** Writes its messages, the first time only. Returns their receipts. */
  publish(senderId: number, id: string, form: PublicationForm, forwardedFrom?: Origin): Receipt[] {
    const { database, snapshots, messages } = this.dependencies
    const delivery = this.readOwn(senderId, id)
    // A repeated call returns the stored receipts and sends nothing. This comes before the check
    // that the delivery still stands, so a retry gets its receipts even after a revocation. Asking
    // for the other form is refused in `receiptsOf`.
    if (delivery.publication) return receiptsOf(delivery, form)
    const snapshot = snapshots.read(this.requireStanding(delivery).snapshotId)
    // Messages and receipts belong in one transaction: if a later step fails, no message may
    // remain that the row doesn't know of, or a retry would send it twice. Opening a direct
    // conversation in `reach` is part of it too.
    return database.transaction(() => {
      const sender = reach(this.dependencies, senderId, delivery.recipientId)
      const written =
        form === 'card' ? [{ cardTitle: snapshot.title, deliveryId: id }] : this.attachmentMessages(sender, snapshot)
      // Messages are sent in list order, and each is read back for its receipt, so the receipts
      // keep that order.
      const receipts = written.map(message =>
        receiptOf(this.dependencies, sender, messages.send(sender, { ...message, forwardedFrom })),
      )
      database.run('UPDATE share_deliveries SET publication = ? WHERE id = ?', JSON.stringify({ form, receipts }), id)
      return receipts
    })
  }

  /** Hands a share on with the permissions and the expiry that it came with. */
  forward(senderId: number, parentId: string, recipientId: string, forwardedFrom: Origin): Receipt[] {
    // The spread brings all of the parent's fields, but `insert` picks out four, so its id,
    // revocation and publication aren't carried over. Since the new row names its parent,
    // `publish` also checks that the parent still stands.
    const id = this.insert(senderId, { ...this.read(parentId), recipientId }, parentId)
    return this.publish(senderId, id, 'card', forwardedFrom)
  }

  revoke(senderId: number, id: string): void {
    const { database, now } = this.dependencies
    this.readOwn(senderId, id)
    // `ifnull` keeps the first revocation time when this is called again. Forwarded deliveries
    // aren't touched; they fail through their parent.
    database.run('UPDATE share_deliveries SET revoked_at = ifnull(revoked_at, ?) WHERE id = ?', now(), id)
  }

  private insert(senderId: number, delivery: NewDelivery, parentId: string | null): string {
    const { database, noteEffect } = this.dependencies
    const { snapshotId, recipientId, permissions, expiresAt } = delivery
    const id = newId('delivery')
    const row = [id, snapshotId, senderId, recipientId, JSON.stringify(permissions), expiresAt, parentId]
    // Values go in by column position. The last two are `revoked_at` as SQL NULL and `publication`
    // as the JSON text `null`, which `read` parses back to null.
    database.run(`INSERT INTO share_deliveries VALUES (?, ?, ?, ?, ?, ?, ?, NULL, 'null')`, ...row)
    noteEffect({ name: 'share-delivery.created', accountId: senderId, detail: id })
    return id
  }

  private attachmentMessages(sender: Member, { content, note }: Snapshot): NewMessage[] {
    const { attachments, artifacts } = this.dependencies
    const [file] = content.files
    // An ordinary message can stand for one file and nothing else. One entry with one file passes;
    // a folder holding one file has two entries and is refused, as is a file shared along with a
    // paper.
    if (!file || content.entries.length !== 1 || content.literatures.length > 0) throw refusal('SHARE_FORM_CONFLICT')
    const fileMessage = { file: attachments.store(sender, artifacts.read(file)) }
    // The file goes first and the note follows as its own message, so there are one or two
    // receipts. A note of blanks alone is dropped.
    return note.trim() ? [fileMessage, { text: note.trim() }] : [fileMessage]
  }
}

/** None while it isn't published. */
export function receiptsOf({ publication }: Delivery, form: PublicationForm): Receipt[] {
  // A delivery published as a card has no answer for the attachment form, and the other way round.
  if (publication && publication.form !== form) throw refusal('SHARE_FORM_CONFLICT')
  return publication?.receipts ?? []
}
