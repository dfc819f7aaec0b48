/*
 * Lists the families of paths open to the window outside the special groups, each with a rule for
 * the request. Paths are compared without their query, so a query matters just where a rule looks
 * at it. Most rules answer true or false, but those for assets and for moving drive nodes throw a
 * message of their own. The caller has already limited the characters of the path and tried the
 * account operations.
 */
import * as v from 'valibot'
import type { BusinessMethod } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { checkAssetOperation } from './asset-operations.ts'
import { pattern, under } from './path-patterns.ts'
import { distinctList, isPlainRead, type RequestParts, textMatching } from './request-parts.ts'

/** Returns whether the family takes the request, or fails with a message of its own. */
type Rule = (request: RequestParts) => boolean

const anyMethod: Rule = () => true

/**
 * This looks at the method alone; the query, form and body are not examined.
 */
function methods(...allowed: BusinessMethod[]): Rule {
  return request => allowed.includes(request.method)
}

/**
 * An empty query is refused as well, so capabilities? does not pass.
 */
function transfer(allowed: BusinessMethod): Rule {
  return ({ method, query, form }) => method === allowed && !query && form === undefined
}

const nodeId = textMatching(pattern('{hex32}'))
/**
 * The parent must be given, with null allowed. Two equal ids fail, as does an object with further
 * keys.
 */
const batchMove = v.strictObject({ node_ids: distinctList(nodeId, 1, 100), parent_id: v.nullable(nodeId) })

/**
 * A row that gives false does not end the search, so a broad row that also fits the path would
 * undo a narrower one. The literature row shuts out analysis-drafts and analysis-batches and
 * whatever lies below them, yet still takes /v1/literature/analysis.
 */
const families: [path: RegExp, accepts: Rule][] = [
  [under('/v1/collaboration/', 'sticker-packs', 'changes'), isPlainRead],
  [
    under(
      '/v1/collaboration/',
      '(conversation-features|media-leases|bootstrap|principals|notifications|unread-summary){below}',
      '(friends|friend-requests|direct-conversations|direct-messages|direct-file-grants){below}',
      '(research-groups|research-group-member-candidates|research-messages){below}',
    ),
    anyMethod,
  ],
  [pattern('/v1/literature(?!/analysis-(drafts|batches)(/|$)){below}'), anyMethod],
  [pattern('/v1/assets{below}'), acceptsAssetRequest],

  [under('/v1/drive/', 'changes', 'bootstrap', 'acl-candidates', 'nodes/{hex32}/audit'), isPlainRead],
  [under('/v1/drive/', 'nodes/batch-move'), acceptsBatchMove],
  [under('/v1/drive/', 'nodes/{hex32}/acl/{n}'), methods('PATCH', 'DELETE')],
  [under('/v1/drive/', 'nodes/{hex32}/versions'), methods('GET', 'POST')],
  [
    under(
      '/v1/drive/',
      'nodes/{hex32}/versions/{hex32}/complete',
      'multipart/versions(/{hex32}/(parts/{part}|{hex32}/complete))?',
    ),
    methods('POST'),
  ],
  [under('/v1/drive/transfers/', 'capabilities', 'operations/{uuid36}'), transfer('GET')],
  [under('/v1/drive/transfers/', 'preflight', 'prepare', '(node|version)/{hex32}/(renew|cancel)'), transfer('POST')],
  [
    under(
      '/v1/drive/',
      'usage',
      'folders',
      'multipart(/{hex32}/(complete|parts/{part}))?',
      'nodes(/{hex32}(/(children|download|recycle|restore|delete|content-ticket|acl))?)?',
      'uploads(/{hex32}/(complete|abort))?',
    ),
    anyMethod,
  ],

  [under('/v1/payments/', 'invoices(/{n}/download)?'), methods('GET')],
  [under('/v1/payments/', 'orders/{hex32}/invoice'), methods('GET', 'POST', 'PATCH')],
  [
    under('/v1/subscriptions/', 'plans', 'current', 'payments/orders(/{hex32}(/(reconcile|close|checkout))?)?'),
    anyMethod,
  ],
  [pattern('/v1/usage/limits', '/v1/benefits/cards(/{hex32}/(preview|redeem))?'), anyMethod],
  [pattern('/v1/conversation-files/[0-9]+/(content|status|archive)'), anyMethod],
  [pattern('/v1/journal-directory', '/auth/avatar', '/auth/me'), methods('GET')],
]

export function isInPathFamily(request: RequestParts): boolean {
  // The path is tested first, so a rule that throws is asked solely about its own paths.
  return families.some(([path, accepts]) => path.test(request.bare) && accepts(request))
}

function acceptsAssetRequest(request: RequestParts): boolean {
  // Reads pass anywhere below /v1/assets. For other methods the check throws on a refusal, so
  // reaching the return means the operation was accepted.
  if (request.method !== 'GET') checkAssetOperation(request)
  return true
}

function acceptsBatchMove({ method, query, form, body }: RequestParts): boolean {
  // The wrong method gets the same message as a wrong body. Returning false would let the search
  // go on and end in the general refusal, which says nothing about the limit of 100.
  if (method !== 'PATCH' || query || form !== undefined || !v.is(batchMove, body)) {
    throw invalidInput('请选择 1 至 100 个云盘项目及有效目标目录。')
  }
  return true
}
