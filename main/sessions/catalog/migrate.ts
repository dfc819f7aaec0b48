/*
 * Gathers the account's recent folders and the threads without a project, imports one project for
 * each folder that has none, and then marks the state as migrated. The mark comes after the last
 * import, so a run that fails earlier can be repeated.
 */
import { realpath } from 'node:fs/promises'
import { basename } from 'node:path'
import { sha256Hex } from '../../../lib/sha256.ts'
import { RecentWorkspaces } from '../../files/index.ts'
import type { SessionContext } from '../session-context.ts'
import { loadProjects, threadPages } from './listings.ts'

/** Makes projects of the folders in which the account worked before there were any. */
export async function migrate(context: SessionContext): Promise<void> {
  const fence = context.fence()
  for (const [path, threads] of await fence.after(threadsByFolder(context))) {
    // A folder that is already a project's root is skipped, which relies on the context's projects
    // being loaded beforehand.
    if (context.projects.some(({ roots }) => roots.some(root => root.path === path))) continue
    // The key depends on the path alone, so a repeated import of the same folder carries the same
    // key.
    const idempotencyKey = `vrd-workspaces-v1:${sha256Hex(path)}`
    await context.request('project/import', {
      name: basename(path) || path,
      roots: [{ path }],
      threads,
      idempotencyKey,
    })
  }
  context.data.migrated = true
  await loadProjects(context)
  context.data.projectId ??= context.activeProjects[0]?.id ?? null
  await context.persist()
}

async function threadsByFolder(context: SessionContext): Promise<Map<string, string[]>> {
  const recent = await new RecentWorkspaces(context.dependencies.agentHost.homeRoot).list(context.owner)
  // Recent folders start with no threads, so they become projects even if no thread is found for
  // them.
  const folders = new Map(recent.map(({ path }): [string, string[]] => [path, []]))
  for (const archived of [false, true]) {
    for await (const threads of threadPages(context, { archived })) {
      for (const { id, cwd } of threads.filter(thread => !thread.projectId && thread.cwd)) {
        // Links to one folder come together under its real path. A folder that can't be resolved,
        // for instance because it was deleted, keeps the path as recorded.
        const path = await realpath(cwd).catch(() => cwd)
        folders.set(path, [...(folders.get(path) ?? []), id])
      }
    }
  }
  return folders
}
