/*
 * Decides which user activity a request stands for, or `undefined` if it counts as none. Requests
 * to the service are first screened by method, initiator and reply, then matched by path, and for
 * operations by the `kind` in the body. Requests to the workbench are told apart by `kind`, in
 * some cases together with their operation. Neither function keeps any state.
 */
import type { ActivityAction } from '../../../common/updates/index.ts'
import { fieldsOf } from '../../../lib/pure/records.ts'

/**
 * Matches the whole path, so a longer one fails. `{hex}` is 32 lowercase hexadecimal digits and
 * `{id}` one segment without a slash; the rest of the pattern is plain regular expression syntax.
 */
const route = (pattern: string) =>
  new RegExp(`^(?:${pattern.replaceAll('{hex}', '[0-9a-f]{32}').replaceAll('{id}', '[^/]+')})$`)

const actionsByRoute: [RegExp, ActivityAction][] = [
  [route('chat/v1/conversations(?:/{hex}/turns)?'), 'agent_message'],
  [route('v1/collaboration/(?:direct-conversations|research-groups)/{id}/(?:messages|files)'), 'collaboration_message'],
  [route('v1/collaboration/conversation-features/(?:direct|group)/{id}/composed-messages'), 'collaboration_message'],
  [route('v1/drive/uploads/{hex}/complete'), 'file_upload'],
  [route('plans/v1/plans'), 'plan_created'],
  [route('plans/v1/plans/{hex}/runs'), 'plan_run'],
  [route('cloud-computers/v1/computers/{hex}/task-submissions'), 'agent_message'],
]

const operationsRoute = route('(?:mobile-control/v2/nodes|cloud-computers/v1/computers)/{id}/operations')
/**
 * An operation whose `kind` isn't listed counts as no activity.
 */
const actionsByOperation = new Map<unknown, ActivityAction>([
  ['session.send', 'agent_message'],
  ['project.create', 'project_created'],
])

const refusals: unknown[] = ['rejected', 'failed', 'cancelled']
const sendingOperations: unknown[] = ['enqueue', 'sendNow', 'sendEditedNow', 'dispatch']

/** What the user has done with a request that the service accepted, if that counts as an activity. */
export function classifyActivityRequest(
  path: string,
  method: string,
  body: unknown,
  response: unknown,
): ActivityAction | undefined {
  // A body that names no initiator counts as the user's.
  const { initiator = 'user', internalControl, kind } = fieldsOf(body)
  if (method !== 'POST' || initiator !== 'user' || internalControl) return undefined
  // Without a reply nothing is refused here, which lets the activity tracker ask once before it
  // parses the reply.
  if (refusals.includes(fieldsOf(response).status)) return undefined
  // Turns `/api/plans/v1/plans?x=1` into `plans/v1/plans`, the form that the routes expect.
  const bare = path.replace(/^\/?(?:api\/)?/, '').replace(/\?.*/s, '')
  if (operationsRoute.test(bare)) return actionsByOperation.get(kind)
  return actionsByRoute.find(([pattern]) => pattern.test(bare))?.[1]
}

/** The same for a request to the workbench. One that can be repeated has a key, by which it counts once. */
export function classifyWorkbenchRequest(
  request: Record<string, unknown>,
): { action: ActivityAction; key?: string } | undefined {
  const { kind, operation } = request
  const key = typeof request.key === 'string' ? request.key : undefined
  if (kind === 'projectCreate') return { action: 'project_created', key }
  if (kind === 'homeSubmit') return { action: 'agent_message', key }
  const isMessage =
    kind === 'send' ||
    (kind === 'composer' && sendingOperations.includes(fieldsOf(operation).type)) ||
    (kind === 'asyncAnswer' && operation === 'submit')
  // Passes on no key, so each of these messages counts by itself.
  return isMessage ? { action: 'agent_message' } : undefined
}
