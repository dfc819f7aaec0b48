/*
 * Turns drive requests into checked nodes, list pages and leased cache files. The requests pass
 * through `json`, which checks before and after each wait and sends the account's current
 * revision. To get a file, `leaseNode` first obtains a ticket, then lets the cache find or
 * download the content that the ticket describes. A reader belongs to one call, since it keeps
 * that call's `check` and the cache's signal from the time it was made.
 */
import * as v from 'valibot'
import type { BusinessRequest } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { lenient } from '../../../lib/pure/lenient.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'
import type { AccountClient, AccountServices } from '../../account/index.ts'
import type { CloudFileCache, LeasedDriveFile } from '../cache/cloud-file-cache.ts'
import { readDriveReply } from '../drive-reply.ts'
import { storageUrl } from '../storage/storage-url.ts'
import type { ContentArguments, ListArguments } from './tool-arguments.ts'

export interface DriveReaderDependencies {
  account: Pick<AccountClient, 'requireSession' | 'state' | 'findAccountKey'>
  requests: Pick<AccountServices['businessRequests'], 'businessRequest'>
  cache: CloudFileCache
}

/**
 * An empty string is not accepted as a value, so an empty cursor can't pass for a further page.
 */
const optionalText = lenient(v.pipe(v.string(), v.nonEmpty()))

/** Loose, since the model is shown all that the service says of a node. */
const nodeSchema = v.looseObject({
  id: v.string(),
  name: v.string(),
  kind: v.picklist(['file', 'folder']),
  updated_at: optionalText,
  acl_revision: optionalText,
})

/**
 * One malformed node fails the whole page, and `listPage` then throws instead of leaving the node
 * out.
 */
const pageSchema = v.object({
  items: v.array(nodeSchema),
  next_cursor: optionalText,
  has_more: lenient(v.boolean()),
  total: lenient(v.number()),
})

const ticketSchema = v.object({
  download_url: v.string(),
  name: v.string(),
  size_bytes: v.pipe(v.number(), v.safeInteger()),
  content_md5: optionalText,
  acl_revision: optionalText,
})

export type ReadNode = v.InferOutput<typeof nodeSchema>

/**
 * `complete` tells whether the listing ends here. `items` can't tell, since they are filtered
 * after the page arrives.
 */
export interface DriveListPage {
  items: ReadNode[]
  next_cursor: string | null
  has_more: boolean
  complete: boolean
  total?: number
}

const pageSize = 100

/** The requests of one tool call or preview. After every wait it asks whether that is still wanted. */
export class DriveReader {
  /**
   * Taken when the reader is made, so a clearing of the cache at any time since then stops
   * `leaseNode`.
   */
  private readonly cacheCleared: AbortSignal

  constructor(
    private readonly dependencies: DriveReaderDependencies,
    readonly check: () => void,
  ) {
    this.cacheCleared = dependencies.cache.signal
  }

  /**
   * Gives undefined when the reply is no valid node; callers choose the error.
   */
  async findNode(nodeId: string): Promise<ReadNode | undefined> {
    const body = await this.json({ method: 'GET', path: `/v1/drive/nodes/${encodeURIComponent(nodeId)}` })
    // The node may come wrapped in a `node` field or as the body itself.
    const parsed = v.safeParse(nodeSchema, fieldsOf(body).node ?? body)
    return parsed.success ? parsed.output : undefined
  }

  async listPage({ parent_id, scope, kind, query, cursor }: ListArguments): Promise<DriveListPage> {
    const given = Object.entries({ parent_id, scope, kind, q: query, before: cursor, limit: String(pageSize) })
    // Arguments that were not given are dropped, since URLSearchParams would write them as the
    // word "undefined".
    const search = new URLSearchParams(given.filter((pair): pair is [string, string] => pair[1] !== undefined))
    const folder = parent_id ? `/${encodeURIComponent(parent_id)}/children` : ''
    const page = v.safeParse(pageSchema, await this.json({ method: 'GET', path: `/v1/drive/nodes${folder}?${search}` }))
    if (!page.success) throw new DesktopError('CLOUD_UNAVAILABLE', '云盘列表响应无效。')
    // Without `has_more` the cursor decides: a cursor means more, none means the end.
    const { items, next_cursor = null, has_more = next_cursor !== null, total } = page.output
    // Kind and name are matched here again, whatever the service did with them. A missing kind
    // compares with the node's own, and a missing query is found in each name. A page can thus be
    // short or empty while more pages follow.
    const isWanted = (node: ReadNode) =>
      node.kind === (kind ?? node.kind) && node.name.toLocaleLowerCase().includes(query?.toLocaleLowerCase() ?? '')
    // Both signs must agree for `complete`: a page with `has_more` but no cursor is still reported
    // as incomplete.
    return {
      items: items.filter(isWanted).slice(0, pageSize),
      next_cursor,
      has_more,
      complete: !has_more && !next_cursor,
      total,
    }
  }

  /** The service is asked each time, also for a cached file: the ticket is the proof that it may still be read. */
  async leaseNode(node: ReadNode, args: ContentArguments): Promise<LeasedDriveFile> {
    const ticket = await this.ticket(node, args)
    // The cache may have been cleared while the ticket was on its way. Going on would put a file
    // of the former account into the emptied cache.
    this.cacheCleared.throwIfAborted()
    const leased = await this.dependencies.cache.getOrFetchLeased({
      nodeId: node.id,
      // Without a digest only the time tells one content from the next.
      versionId: args.version_id ?? (ticket.content_md5 ? undefined : node.updated_at),
      aclRevision: ticket.acl_revision ?? node.acl_revision,
      contentDigest: ticket.content_md5,
      sizeBytes: ticket.size_bytes,
      name: ticket.name,
      downloadUrl: storageUrl(ticket.download_url, '云盘内容地址无效。'),
    })
    // The caller gets the lease only by the return. If the check fails, nobody else could release
    // it, and the entry would stay held.
    try {
      this.check()
      return leased
    } catch (error) {
      leased.release()
      throw error
    }
  }

  private async ticket({ id }: ReadNode, { agent_run_id, purpose, version_id }: ContentArguments) {
    const path = `/v1/drive/nodes/${encodeURIComponent(id)}/content-ticket`
    const ticket = v.safeParse(
      ticketSchema,
      await this.json({ method: 'POST', path, body: { agent_run_id, purpose, version_id } }),
    )
    // A ticket without a usable size or address ends the read here, before the cache is touched.
    if (!ticket.success) throw new DesktopError('CLOUD_UNAVAILABLE', '云盘文件票据无效。')
    return ticket.output
  }

  private async json(request: BusinessRequest): Promise<unknown> {
    const { account, requests } = this.dependencies
    this.check()
    await account.requireSession()
    this.check()
    // The revision is read after the session is ensured, with no wait between it and the request.
    // One taken earlier could be out of date by now.
    const reply = await requests.businessRequest({ ...request, revision: account.state().revision })
    this.check()
    return readDriveReply(reply, () => '云盘操作未完成。')
  }
}
