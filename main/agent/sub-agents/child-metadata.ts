/*
 * Recognises the threads that a root has spawned directly and turns their raw records into
 * metadata. `claimsToBeChild` is the looser test, and `childAgentMetadata` builds on it with the
 * remaining fields.
 */
import type { ChildAgentMetadata } from '../../../common/conversation/index.ts'
import { fieldsOf, matches } from '../../../lib/pure/records.ts'
import { cutText } from '../../../lib/pure/text/cut-text.ts'

const maxNameLength = 120

const spawnOf = (thread: unknown) => fieldsOf(fieldsOf(fieldsOf(fieldsOf(thread).source).subAgent).thread_spawn)

/** Also true while the rest of a child's record is still incomplete. */
export function claimsToBeChild(thread: unknown, rootThreadId: string): boolean {
  const { parentThreadId, ephemeral } = fieldsOf(thread)
  // The depth of 1 leaves out children of children, and ephemeral threads are left out as well.
  return parentThreadId === rootThreadId && spawnOf(thread).depth === 1 && !ephemeral
}

/** Returns nothing unless every field of the thread agrees that the root has spawned it. */
export function childAgentMetadata(thread: unknown, rootThreadId: string): ChildAgentMetadata | undefined {
  const { id, sessionId, name, updatedAt } = fieldsOf(thread)
  const { parent_thread_id: spawnedBy, agent_path: agentPath } = spawnOf(thread)
  if (typeof id !== 'string' || id === rootThreadId || !claimsToBeChild(thread, rootThreadId)) return undefined
  if (sessionId !== rootThreadId || spawnedBy !== rootThreadId) return undefined
  // Exactly one name may follow the root: `/root/reader` passes, `/root/reader/helper` does not.
  if (!matches(agentPath, /^\/root\/[^/]+$/)) return undefined
  // A blank name falls back to the last part of the path, so `/root/reader` shows as `reader`.
  const displayName = (typeof name === 'string' && name.trim()) || agentPath.slice('/root/'.length)
  return {
    threadId: id,
    parentThreadId: rootThreadId,
    agentPath,
    displayName: cutText(displayName, maxNameLength),
    updatedAt: typeof updatedAt === 'number' ? updatedAt * 1000 : 0,
  }
}
