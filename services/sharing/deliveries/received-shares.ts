import type { Messenger } from '../../collaboration/messenger.ts'
import { isoTime } from '../../store/durations.ts'
import { refusal } from '../refusals.ts'
import type { Artifact } from '../snapshots/content.ts'
import type { Snapshot, Snapshots } from '../snapshots/snapshots.ts'
import type { Deliveries, Delivery, Permission } from './deliveries.ts'

/** A share, or a record inside it, that its reader may see at this moment. */
export interface OpenedShare {
  /** The outermost one, also for a nested record. */
  deliveryId: string
  snapshot: Snapshot
  permissions: Permission[]
  expiresAt: number | null
}

interface ReceivedSharesDependencies extends Pick<Messenger, 'conversations' | 'messages'> {
  deliveries: Deliveries
  snapshots: Snapshots
}

/** The one way to a share's content. Nothing is remembered, so every read is checked anew. */
export class ReceivedShares {
  constructor(private readonly dependencies: ReceivedSharesDependencies) {}

  /** `nestedPath` holds the indexes that lead to a record inside a record, as in `0_2`. */
  open(accountId: number, deliveryId: string, nestedPath = ''): OpenedShare {
    const { deliveries, snapshots } = this.dependencies
    const delivery = deliveries.read(deliveryId)
    if (!this.seesCard(accountId, delivery)) throw refusal('SHARE_NOT_FOUND')
    const { snapshotId, permissions, expiresAt } = deliveries.requireStanding(delivery)
    const indexes = nestedPath ? nestedPath.split('_').map(Number) : []
    const whole = { deliveryId, snapshot: snapshots.read(snapshotId), permissions, expiresAt }
    return indexes.reduce((outer: OpenedShare, index) => this.openNested(outer, index), whole)
  }

  private seesCard(accountId: number, { publication }: Delivery): boolean {
    const { conversations, messages } = this.dependencies
    const [card] = publication?.form === 'card' ? publication.receipts : []
    const reader = card && conversations.findMember(card.conversation_id, accountId)
    return reader !== undefined && messages.find(reader, card?.message_id ?? '')?.recalledAt === null
  }

  /** Wrapping a share in a record neither widens what its sender allowed nor makes it last longer. */
  private openNested(outer: OpenedShare, index: number): OpenedShare {
    const { deliveries, snapshots } = this.dependencies
    const inner = deliveries.requireStanding(deliveries.read(outer.snapshot.content.nested[index] ?? ''))
    const ends = [outer.expiresAt, inner.expiresAt].filter(end => end !== null)
    return {
      deliveryId: outer.deliveryId,
      snapshot: snapshots.read(inner.snapshotId),
      permissions: inner.permissions.filter(name => name !== 'download' || outer.permissions.includes(name)),
      expiresAt: ends.length > 0 ? Math.min(...ends) : null,
    }
  }
}

export function contentJson({ deliveryId, snapshot, permissions, expiresAt }: OpenedShare) {
  const { kind, title, note, createdAt } = snapshot
  const { messages, files, entries, literatures, source_context } = snapshot.content
  return {
    delivery_id: deliveryId,
    source_kind: `vrd_${kind}`,
    title,
    ...(note && { note }),
    source_context,
    created_at: isoTime(createdAt),
    expires_at: expiresAt === null ? null : isoTime(expiresAt),
    allow_download: permissions.includes('download'),
    permissions,
    conversations: messages.length > 0 ? [{ title: source_context?.conversation_title ?? title, messages }] : [],
    files,
    entries,
    literatures,
  }
}

export function requirePermission(share: OpenedShare, permission: Permission): OpenedShare {
  if (!share.permissions.includes(permission)) throw refusal('SHARE_PERMISSION_DENIED')
  return share
}

export function fileOf({ snapshot }: OpenedShare, artifactId: string): Artifact {
  const file = snapshot.content.files.find(({ artifact_id }) => artifact_id === artifactId)
  if (!file) throw refusal('SHARE_FILE_NOT_FOUND')
  return file
}

/** A picture that stands in a message belongs to its text, and needs no permission to download. */
export function pictureOf(share: OpenedShare, artifactId: string): Artifact {
  const parts = share.snapshot.content.messages.flatMap(message => message.parts ?? [])
  if (!parts.some(part => part.kind === 'image' && part.artifact_id === artifactId))
    throw refusal('SHARE_FILE_NOT_FOUND')
  return fileOf(share, artifactId)
}
