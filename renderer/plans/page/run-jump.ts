import * as v from 'valibot'
import { type CloudPlanRun, executionTargetSchema } from '../../../common/plans/index.ts'
import { parseJson } from '../../../lib/pure/records.ts'

const storageKey = 'vrd-plan-run-jump'

const runJumpSchema = v.object({
  target: v.nullish(executionTargetSchema),
  sessionId: v.string(),
  revision: v.number(),
})

/** For the workspace page, which is made only once the navigation has happened. */
export function leavePlanRunJump({ execution_target: target, session_id: sessionId }: CloudPlanRun, revision: number) {
  sessionStorage.setItem(storageKey, JSON.stringify({ target, sessionId, revision }))
}

/** The run whose session the user wants to see. One that was left under another account revision is dropped. */
export function takePlanRunJump(revision: number): v.InferOutput<typeof runJumpSchema> | 'unreadable' | undefined {
  const text = sessionStorage.getItem(storageKey)
  if (text === null) return undefined
  sessionStorage.removeItem(storageKey)
  const jump = parseJson(text)
  if (!v.is(runJumpSchema, jump)) return 'unreadable'
  return jump.revision === revision ? jump : undefined
}
