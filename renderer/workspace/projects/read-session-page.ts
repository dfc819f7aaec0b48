import type { DesktopApi } from '../../../common/bridge/index.ts'
import { hasCode } from '../../../common/errors/index.ts'
import type { SidebarPage } from '../../../common/workbench/index.ts'
import { askDesktopOrThrow } from '../../base/index.ts'

export type PageScope = Pick<SidebarPage, 'projectId' | 'archived' | 'search'> & {
  /** Of a cloud project, whose sessions are never read from the desktop. */
  computerId?: string
}

interface PageRead {
  desktop: DesktopApi
  revision: number
  scope: PageScope
  /** What the list shows now. */
  held: SidebarPage | undefined
  append: boolean
}

const firstLimit = 5
const appendLimit = 20
const maxLimit = 100

/** Returns the whole list that is to be shown. Rejects with the words to show. */
export async function readSessionPage(read: PageRead): Promise<SidebarPage> {
  const { held, append } = read
  const shownCount = held?.sessions.length || firstLimit
  try {
    if (append && held?.nextCursor) return joined(held, await request(read, appendLimit, held.nextCursor))
    return await readFromStart(read, Math.max(shownCount, firstLimit))
  } catch (error) {
    if (!hasCode(error, 'SIDEBAR_CURSOR_EXPIRED')) throw error
    return readFromStart(read, shownCount + appendLimit)
  }
}

/** Reads on until it has `wanted` sessions, so that a list never shrinks under the user for being read again. */
async function readFromStart(read: PageRead, wanted: number): Promise<SidebarPage> {
  let page = await request(read, wanted)
  const cursors = new Set<string>()
  while (read.held && page.nextCursor && page.sessions.length < wanted) {
    if (cursors.has(page.nextCursor)) throw new Error('会话列表已更新，请重新读取。')
    cursors.add(page.nextCursor)
    page = joined(page, await request(read, wanted - page.sessions.length, page.nextCursor))
  }
  return page
}

async function request({ desktop, revision, scope }: PageRead, count: number, cursor?: string): Promise<SidebarPage> {
  const limit = Math.min(count, maxLimit)
  const { sidebarPage: page } = await askDesktopOrThrow(
    () => desktop.workbench({ kind: 'sidebarSessions', revision, ...scope, limit, ...(cursor && { cursor }) }),
    '会话暂时无法读取。',
  )
  if (!page) throw new Error('项目会话目录暂不可用，请重试。')
  if (pageKeyOf(page) !== pageKeyOf(scope)) throw new Error('会话查询范围已变化，请重试。')
  return page
}

export function pageKeyOf({ projectId, archived, search }: PageScope): string {
  return JSON.stringify([projectId, archived, search])
}

/** A session that is in both keeps its first place and takes its later data. */
function joined(earlier: SidebarPage, later: SidebarPage): SidebarPage {
  const byId = new Map([...earlier.sessions, ...later.sessions].map(session => [session.id, session]))
  return { ...later, sessions: [...byId.values()] }
}
