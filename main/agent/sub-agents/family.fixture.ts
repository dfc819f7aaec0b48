/*
 * Builds child threads for tests, with parent, session and spawn source all naming the same root.
 */
import type { RuntimeThread } from '../../../common/runtime/index.ts'
import type { ScriptedRuntime } from '../../../tests/support/scripted-runtime/index.ts'

/** A thread as the runtime records one that the root has spawned. */
export function addChild(runtime: ScriptedRuntime, rootId: string, name: string, given: Partial<RuntimeThread> = {}) {
  // `given` is spread last, so a test can override any single field to make the record disagree
  // with itself.
  return runtime.addThread({
    id: name,
    parentThreadId: rootId,
    sessionId: rootId,
    source: spawnedBy(rootId, name),
    ...given,
  })
}

export function spawnedBy(rootId: string, name: string, depth = 1): RuntimeThread['source'] {
  return { subAgent: { thread_spawn: { parent_thread_id: rootId, depth, agent_path: `/root/${name}` } } }
}
