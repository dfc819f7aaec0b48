/*
 * Wraps the drive's HTTP routes for listing, reading, creating, renaming and moving nodes, for the
 * recycle bin, and for access grants. Reads share one private method that fetches an answer,
 * checks it against a schema and casts it to the caller's type. Writes go straight to the request
 * client, and their answers are ignored. Requests carry the revision given to the constructor, and
 * failures reach the caller as rejected promises.
 */
import * as v from 'valibot'
import type {
  DriveAclCandidate,
  DriveAclList,
  DriveNode,
  DriveNodeList,
  DrivePermission,
  DriveScope,
  DriveUsage,
} from '../../../common/drive/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { dropMisfits } from '../../../lib/pure/drop-misfits.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { DesktopRequestClient } from '../../base/index.ts'

export type NodeQuery = {
  /**
   * The key is required even when its value is undefined, so a caller can't forget to name the
   * folder. At a scope's root it is undefined.
   */
  parent_id: string | undefined
  status: 'active' | 'recycled'
  scope: DriveScope
  q?: string
  kind?: DriveNode['kind']
  limit?: number
  /** The cursor of the page before. */
  before?: string
}

export interface FolderMember {
  user_id: number
  permission: DrivePermission
}

export interface FolderSharing {
  members: FolderMember[]
  inherit: true
}

/**
 * Tied to `method`, so adding or changing a grant needs a permission and removing one has none.
 */
export type GrantChange =
  { method: 'POST' | 'PATCH'; userId: number; permission: DrivePermission } | { method: 'DELETE'; userId: number }

/**
 * The words are also the last segment of the route, so they can't be renamed here alone.
 */
export type BinAction = 'recycle' | 'restore' | 'delete'

/**
 * Fields of `DriveNode` that aren't listed, such as `effective_permission`, go unchecked but stay
 * on the answer, because `read` returns the answer itself and not a parsed copy.
 */
const nodeSchema = v.object({
  id: v.string(),
  name: v.string(),
  kind: v.picklist(['file', 'folder']),
  size_bytes: v.number(),
  updated_at: v.string(),
})
const listSchema = v.object({ items: v.array(nodeSchema), next_cursor: v.nullish(v.string()) })
const usageSchema = v.object({ stored_bytes: v.number(), reserved_bytes: v.number(), limit_bytes: v.number() })
/**
 * The revision is left out because `grants` checks it separately, with a message for the user.
 */
const grantsSchema = v.object({ items: v.optional(v.array(v.object({ user_id: v.number() }))) })
const candidatesSchema = v.object({ items: v.array(v.object({ user_id: v.number(), name: v.string() })) })

const root = '/v1/drive'
/**
 * Encoding keeps an id with a slash or question mark within one path segment.
 */
const nodePath = (nodeId: string) => `${root}/nodes/${encodeURIComponent(nodeId)}`

/** The drive's routes, for one account revision, or for whoever is signed in. Of an answer, only what would break a view is checked. */
export class DriveApi {
  constructor(private readonly revision?: number) {}

  list(query: NodeQuery, signal: AbortSignal): Promise<DriveNodeList> {
    return this.read(listSchema, `${root}/nodes`, signal, query)
  }

  usage(signal: AbortSignal): Promise<DriveUsage> {
    return this.read(usageSchema, `${root}/usage`, signal)
  }

  node(nodeId: string, signal?: AbortSignal): Promise<DriveNode> {
    return this.read(nodeSchema, nodePath(nodeId), signal)
  }

  async grants(nodeId: string, signal: AbortSignal): Promise<DriveAclList> {
    const list = await this.read<DriveAclList>(grantsSchema, `${nodePath(nodeId)}/acl`, signal)
    // Changing a grant needs an expected revision, so a list without an integer of at least 1 is
    // refused.
    if (!isIntegerBetween(list.acl_revision, 1)) throw new Error('当前服务不支持权限版本，请升级后重试。')
    return list
  }

  candidates(q: string, limit: number, signal: AbortSignal): Promise<{ items: DriveAclCandidate[] }> {
    return this.read(candidatesSchema, `${root}/acl-candidates`, signal, { q, limit })
  }

  async createFolder(name: string, parentId: string | null, sharing?: FolderSharing): Promise<void> {
    // Each call makes its own `operation_id`, so calling again doesn't repeat the id of an earlier
    // attempt. `sharing` is left out entirely when not given.
    const body = { name, parent_id: parentId, operation_id: newId(), ...(sharing && { sharing }) }
    await DesktopRequestClient.post(`${root}/folders`, body, { revision: this.revision })
  }

  /** The request places the node too, which another device may have moved since it was listed. */
  async rename(nodeId: string, name: string): Promise<void> {
    // If this read fails, the rename isn't sent.
    const { parent_id } = await this.node(nodeId)
    await DesktopRequestClient.patch(nodePath(nodeId), { name, parent_id }, { revision: this.revision })
  }

  async move(nodeIds: string[], parentId: string | null): Promise<void> {
    const body = { node_ids: nodeIds, parent_id: parentId }
    await DesktopRequestClient.patch(`${root}/nodes/batch-move`, body, { revision: this.revision })
  }

  async applyBinAction(nodeId: string, action: BinAction): Promise<void> {
    await DesktopRequestClient.post(`${nodePath(nodeId)}/${action}`, undefined, { revision: this.revision })
  }

  /**
   * The key comes from the caller, because only the caller knows whether an attempt repeats an
   * earlier one. A retry of the same change has to pass the same key.
   */
  async changeGrant(
    nodeId: string,
    change: GrantChange,
    expected_revision: number,
    idempotencyKey: string,
  ): Promise<void> {
    const { userId } = change
    const grants = `${nodePath(nodeId)}/acl`
    const options = { revision: this.revision, headers: { 'Idempotency-Key': idempotencyKey } }
    // A deletion sends the expected revision in the query, while the other methods send it in the
    // body. Returning here also narrows `change`, so `permission` exists below.
    if (change.method === 'DELETE') {
      await DesktopRequestClient.delete(`${grants}/${userId}`, { ...options, params: { expected_revision } })
      return
    }
    const body = { user_id: userId, permission: change.permission, expected_revision }
    if (change.method === 'POST') await DesktopRequestClient.post(grants, body, options)
    else await DesktopRequestClient.patch(`${grants}/${userId}`, body, options)
  }

  /**
   * `Answer` is the caller's claim: the compiler doesn't compare it with the schema, and only the
   * fields in the schema are checked at run time.
   */
  private async read<Answer>(
    schema: v.GenericSchema,
    path: string,
    signal?: AbortSignal,
    params?: Record<string, string | number | undefined>,
  ): Promise<Answer> {
    const answer = await DesktopRequestClient.get(path, { params, signal, revision: this.revision })
    // Works on the answer in place, as its result isn't used. It has to come before the assertion,
    // which throws on whatever still doesn't fit.
    dropMisfits(schema, answer)
    v.assert(schema, answer)
    return answer as Answer
  }
}
