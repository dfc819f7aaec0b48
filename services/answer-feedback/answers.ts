import * as v from 'valibot'
import { matching, textUpTo } from '../http/schemas.ts'
import { sha256 } from '../store/tokens.ts'

const digest = matching(/^[a-f0-9]{64}$/)
const name = v.pipe(v.string(), v.maxLength(240))

/** Names one answer of the agent, without its text. */
export const answerRecord = v.pipe(
  v.strictObject({
    source: v.literal('vrd'),
    origin_device_id: textUpTo(200),
    session_id: textUpTo(200),
    thread_id: textUpTo(200),
    turn_id: textUpTo(200),
    items: v.pipe(v.array(v.strictObject({ id: textUpTo(200), sha256: digest })), v.minLength(1), v.maxLength(64)),
    revision: digest,
    project_name: name,
    session_name: name,
    terminal_status: v.picklist(['completed', 'interrupted', 'failed']),
  }),
  v.check(({ items, revision }) => sha256(JSON.stringify(items)) === revision, 'must have the revision of its items'),
)

export type Answer = v.InferOutput<typeof answerRecord>

/** What a user quotes to the staff, and the answer's key here. Renaming its session or project doesn't change it. */
export function requestIdOf(accountId: number, answer: Answer): string {
  const { origin_device_id, session_id, thread_id, turn_id, revision } = answer
  const identity = [accountId, origin_device_id, session_id, thread_id, turn_id, revision]
  return `req_${sha256(JSON.stringify(identity)).slice(0, 32)}`
}
