/*
 * Reads a node list by following its cursor and joins the pages into one list.
 */
import type { DriveNode, DriveNodeList } from '../../../common/drive/index.ts'
import type { DriveApi, NodeQuery } from './drive-api.ts'

/** Page after page, until they are enough or all. */
export async function readNodes(
  api: Pick<DriveApi, 'list'>,
  query: NodeQuery,
  isEnough: (nodes: DriveNode[]) => boolean,
  signal: AbortSignal,
): Promise<DriveNodeList> {
  let list = await api.list(query, signal)
  while (list.next_cursor && !isEnough(list.items)) {
    const next = await api.list({ ...query, before: list.next_cursor }, signal)
    // An unchanged cursor would fetch the same page for ever.
    if (next.next_cursor === list.next_cursor) throw new Error('文件分页没有前进，请重试。')
    // The cursor is the newest page's, so a later read can go on from there.
    list = { ...next, items: [...list.items, ...next.items] }
  }
  return list
}
