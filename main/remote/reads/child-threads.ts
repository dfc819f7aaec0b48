/*
 * Decides whether a thread counts as a child of a session before a remote read goes on to it. The
 * thread's spawn metadata, its project and its real folder must agree with the root, and readChild
 * turns a refusal into an error.
 */
import type { ChildAgentMetadata } from '../../../common/conversation/index.ts'
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import { childAgentMetadata } from '../../agent/index.ts'
import { findThread } from '../../sessions/index.ts'
import { findRealPath, type RemoteAccess, type ScopedSession } from '../workspace/remote-access.ts'

type Root = Pick<RuntimeThread, 'id' | 'projectId' | 'cwd'>

export const rootOf = ({ id, project, cwd }: ScopedSession): Root => ({ id, projectId: project.id, cwd })

/** Returns nothing unless the root has spawned the thread, and it works in the same project and folder. */
export async function childOf(root: Root, thread: RuntimeThread): Promise<ChildAgentMetadata | undefined> {
  const metadata = childAgentMetadata(thread, root.id)
  // A thread that carries no project id passes here and is held to its folder alone.
  if (!metadata || (thread.projectId && thread.projectId !== root.projectId)) return undefined
  const [own, roots] = await Promise.all([findRealPath(thread.cwd), findRealPath(root.cwd)])
  // Without the test of own, two folders that both lack a real path would count as the same one.
  return own && own === roots ? metadata : undefined
}

export async function readChild(access: RemoteAccess, session: ScopedSession, threadId: unknown) {
  const thread = typeof threadId === 'string' && (await access.after(findThread(access.context, threadId)))
  if (!thread || !(await childOf(rootOf(session), thread))) throw new Error('CLOUD_AGENT_SCOPE')
  return thread
}

export const isChildWaiting = ({ status }: RuntimeThread): boolean =>
  status.activeFlags?.some(flag => flag === 'waitingOnApproval' || flag === 'waitingOnUserInput') ?? false
