/*
 * Checks changes to the resource library against a table of operations. The method and path choose
 * a row, and the row says which body keys are allowed and whether the scope must be given. The
 * checks run from path to query to body, and the first to fail throws its own message; returning
 * normally means acceptance.
 */
import type { BusinessMethod } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { hasOnlyKeys, isIntegerBetween, matches } from '../../../lib/pure/records.ts'
import { under } from './path-patterns.ts'
import { everyParameter, type RequestParts } from './request-parts.ts'

interface AssetOperation {
  method: BusinessMethod
  path: RegExp
  /**
   * The keys the body may have. Without this the body has to be empty.
   */
  bodyKeys?: string[]
  /** It names no asset, so it has to name the library. */
  needsScope?: boolean
}

const root = '/v1/assets/'

const operations: AssetOperation[] = [
  { method: 'POST', path: under(root, 'folders'), bodyKeys: ['name', 'parent_id'], needsScope: true },
  { method: 'POST', path: under(root, 'recycled/(restore_all|purge_all)'), needsScope: true },
  { method: 'POST', path: under(root, '{n}/(recycle|restore|reparse)', 'folders/{n}/(recycle|restore)') },
  { method: 'PATCH', path: under(root, 'folders/{n}'), bodyKeys: ['name'] },
  { method: 'PATCH', path: under(root, 'folders/{n}/move'), bodyKeys: ['parent_id'] },
  { method: 'PATCH', path: under(root, '(placements/)?{n}/folder'), bodyKeys: ['folder_id'] },
  { method: 'DELETE', path: under(root, '(folders/|placements/)?{n}') },
]

/** For a request that changes the resource library. */
export function checkAssetOperation(request: RequestParts): void {
  const operation = operations.find(({ method, path }) => method === request.method && path.test(request.bare))
  if (!operation || request.form !== undefined) throw invalidInput('不支持的资源操作。')
  // The scope is optional for most operations, but it is the one parameter allowed and library its
  // one value.
  if (!everyParameter(request, (name, value) => name === 'scope' && value === 'library')) {
    throw invalidInput('资源操作范围无效。')
  }
  if (operation.needsScope && !request.query?.has('scope')) throw invalidInput('请选择资源库。')
  // A null or absent body counts as empty, so a delete may send either.
  checkBody(operation, request.body ?? {})
}

function checkBody({ method, bodyKeys = [] }: AssetOperation, body: unknown): void {
  if (!hasOnlyKeys(body, bodyKeys)) throw invalidInput('资源参数无效。')
  // Where a name is listed it is also required, because undefined is no folder name.
  if (bodyKeys.includes('name') && !isFolderName(body.name)) throw invalidInput('请输入有效目录名称。')
  // Null is the top level.
  const folder = body.folder_id ?? body.parent_id ?? null
  // No row lists both folder keys, so the two cannot compete above. NaN is not nullish, so it
  // arrives here and is refused.
  if (folder !== null && !isIntegerBetween(folder, 1)) throw invalidInput('目录无效。')
  // An absent folder and an explicit null look the same in the check above. A new folder may leave
  // parent_id out, but a move has to say null to mean the top level.
  if (method === 'PATCH' && bodyKeys.some(key => body[key] === undefined)) throw invalidInput('缺少资源参数。')
}

function isFolderName(name: unknown): boolean {
  // The pattern alone would accept a name of spaces, hence the second test.
  return matches(name, /^[^\u0000-\u001f]{1,255}$/) && name.trim() !== ''
}
