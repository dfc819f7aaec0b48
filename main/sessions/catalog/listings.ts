/*
 * Reads projects and threads from the catalogue's runtime, page by page or one at a time. Both
 * lists go through runtimePages, which gets a function that requests the page at a cursor and one
 * that makes the error for a repeated cursor. threadPages hands its pages on as they come, so a
 * caller can stop early, while loadProjects gathers them all first.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import type { ProjectRecord, RequestParams, RuntimeThread } from '../../../common/runtime/index.ts'
import { RuntimeRpcError, runtimePages } from '../../agent/index.ts'
import type { SessionContext } from '../session-context.ts'

type ThreadQuery = RequestParams<'thread/list'>

const invalidResponse = (message: string) => new DesktopError('INVALID_RESPONSE', message)

interface PagingOptions {
  /** Stands around each request, for a caller with checks and words of its own. */
  guard?<T>(request: Promise<T>): Promise<T>
  repeatedCursorText?: string
}

export async function loadProjects(context: SessionContext): Promise<void> {
  // Pages gather here and replace the context's list only at the end, so a failure halfway leaves
  // the earlier list whole.
  const projects: ProjectRecord[] = []
  const readPage = (cursor: string | null) => context.request('project/list', { limit: 100, cursor })
  const repeatedCursor = () => invalidResponse('项目列表分页异常，请重试。')
  for await (const page of runtimePages(readPage, repeatedCursor)) projects.push(...page)
  context.projects = projects
}

/** One page, of every provider and source. */
export function listThreads(context: SessionContext, query: ThreadQuery) {
  // The query is spread last, so a caller's own limit or filters win over these defaults.
  return context.request('thread/list', { limit: 100, modelProviders: [], sourceKinds: [], ...query })
}

export async function* threadPages(
  context: SessionContext,
  query: ThreadQuery,
  { guard = request => request, repeatedCursorText = '项目会话分页异常，请重试。' }: PagingOptions = {},
): AsyncGenerator<RuntimeThread[]> {
  // The guard goes around each single request, so a caller's check runs again for every page and
  // not just once for the whole list.
  const readPage = (cursor: string | null) => guard(listThreads(context, { ...query, cursor }))
  for await (const threads of runtimePages(readPage, () => invalidResponse(repeatedCursorText))) {
    if (!Array.isArray(threads)) throw invalidResponse('项目会话统计暂时无法读取。')
    yield threads
  }
}

export async function readThread(context: SessionContext, threadId: string): Promise<RuntimeThread> {
  return (await context.request('thread/read', { threadId, includeTurns: false })).thread
}

/** Returns nothing for a thread that the runtime doesn't know. One that is out of reach says nothing about it. */
export async function findThread(context: SessionContext, threadId: string): Promise<RuntimeThread | undefined> {
  try {
    return await readThread(context, threadId)
  } catch (error) {
    // An error answer from the runtime counts as an unknown thread. Other failures, such as a lost
    // connection, are passed on so that nobody takes them for absence.
    if (error instanceof RuntimeRpcError) return undefined
    throw error
  }
}

export async function catalogContainsThread(
  context: SessionContext,
  threadId: string,
  projectId: string | null,
  archived: boolean,
): Promise<boolean> {
  // The fence also watches the catalogue's client, so pages of two different runtimes are never
  // joined into one answer.
  const fence = context.fence('ACCOUNT_CHANGED', '账号已切换，请重试。', () => [context.catalog])
  for await (const threads of threadPages(context, { projectId, archived }, { guard: work => fence.after(work) })) {
    if (threads.some(thread => thread.id === threadId && thread.projectId === projectId)) return true
  }
  return false
}
