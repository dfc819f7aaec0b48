/*
 * Checks a request to run a plan against a fixed shape and the present time, and returns its plan
 * context; one wrong field refuses the whole.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import type { PlanRunContext } from '../../../common/remote/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'

const hexId = v.pipe(v.string(), v.regex(/^[0-9a-f]{32}$/))
const count = integerFrom(1)

/**
 * Fields not named here neither fail the check nor get removed, as `v.is` only tests the value.
 */
const authorization = v.object({
  kind: v.literal('plan.run'),
  plan_context: v.object({
    plan_id: hexId,
    execution_id: hexId,
    binding_revision: count,
    /** Unix seconds. */
    expires_at: v.pipe(v.number(), v.finite()),
    max_run_minutes: v.pipe(count, v.maxValue(1440)),
    result_required: v.boolean(),
  }),
  project_id: v.pipe(v.string(), v.nonEmpty()),
  text: v.pipe(v.string(), v.maxLength(12_000), v.regex(/\S/)),
  permission: v.picklist(['read_only', 'workspace', 'workspace_auto']),
})

/** For a run that the cloud or the phone asks for. */
export function checkPlanRunAuthorization(request: unknown, nowSeconds: number): PlanRunContext {
  // The second of expiry is already too late: 101 holds at 100, but not at 101.
  if (!v.is(authorization, request) || request.plan_context.expires_at <= nowSeconds) {
    throw new DesktopError('PLAN_INVALID_AUTHORIZATION', '计划授权已过期或执行配置无效。')
  }
  return request.plan_context
}
