/*
 * Accepts requests to the cloud computer service by a table that pairs each path with a rule for
 * its method, query and body. Small factories build the rules, and valibot schemas describe the
 * larger bodies and forms. A request that fits no pair gives false without a message of its own,
 * and the caller's general rules then refuse it. Ids are decoded just for the comparison, so the
 * path that goes out keeps its original spelling.
 */
import * as v from 'valibot'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { pattern, under } from './path-patterns.ts'
import {
  bodyLength,
  distinctList,
  everyParameter,
  fileBytes,
  hasBodyWithin,
  isFormOf,
  isPlainRead,
  type RequestParts,
  textMatching,
  textPart,
} from './request-parts.ts'

const root = '/cloud-computers/v1/'
const computer = `${root}computers/{hex32}/`
const hex32 = pattern('{hex32}')
const operationId = pattern('{op}')
const contextId = pattern('{cid}')

/**
 * A strict object refuses unknown keys, so an added price fails the whole submission.
 */
const taskSubmission = v.pipe(
  v.strictObject({
    operation_id: textMatching(operationId),
    project_id: textMatching(contextId),
    session_id: v.nullish(textMatching(contextId)),
    text: v.pipe(v.string(), v.maxLength(12_000)),
    effort: v.picklist(['low', 'medium', 'high']),
    permission: v.picklist(['read_only', 'workspace', 'workspace_auto']),
    attachment_ids: distinctList(textMatching(hex32), 0, 8),
    billing_rules_version: v.optional(v.pipe(v.string(), v.maxLength(80))),
    tariff_version: v.optional(integerFrom(1)),
  }),
  v.check(task => task.text.trim() !== '' || task.attachment_ids.length > 0),
)

const shutdown = v.strictObject({
  operation_id: textMatching(operationId),
  epoch: integerFrom(1),
  expected_revision: integerFrom(0),
  after_minutes: v.nullable(v.pipe(integerFrom(1), v.maxValue(1440))),
})

const taskInputParts = {
  file: v.object({ bytes: fileBytes(20 * MiB), filename: textMatching(/^[^\u0000-\u001f\u007f/\\]{0,255}$/) }),
  project_id: textPart(contextId),
  upload_id: textPart(operationId),
}

type Rule = (request: RequestParts) => boolean

const read: Rule = request => isPlainRead(request) && !request.query

function readWith(name: string, accepts: (value: string) => boolean): Rule {
  // Each parameter is checked by itself, so the accepted name may occur more than once.
  return request => isPlainRead(request) && everyParameter(request, (given, value) => given === name && accepts(value))
}

function post(accepts: (body: unknown) => boolean): Rule {
  return ({ method, query, form, body }) => method === 'POST' && !query && form === undefined && accepts(body)
}

function upload(parts: Record<string, v.GenericSchema>): Rule {
  // An upload carries its data in the form, and a body beside it is refused.
  return ({ method, query, form, body }) => method === 'POST' && !query && body === undefined && isFormOf(form, parts)
}

/**
 * One fitting pair is enough, so a looser row added for a path already listed would override the
 * stricter one. The claim of notices allows a body of two characters, which {} fills and [1]
 * exceeds.
 */
const rules: [path: RegExp, accepts: Rule][] = [
  [under(root, 'billing/usage'), readWith('before', value => hex32.test(value))],
  [under(root, 'billing/snapshot', 'catalog', 'computers', '(operations|task-submissions)/{op}'), read],
  [under(root, 'billing/preferences'), post(body => hasBodyWithin(body, 1024))],
  [under(root, 'billing/notices/claim'), post(body => bodyLength(body) <= 2)],
  [under(root, 'tasks', 'computers/{hex32}/(operations|lifecycle)'), post(body => hasBodyWithin(body, 64_000))],
  [under(computer, 'task-inputs'), upload(taskInputParts)],
  [under(computer, 'attachments'), upload({ ...taskInputParts, session_id: textPart(contextId) })],
  [under(computer, 'projects/{cid}/files/query', 'sessions/{cid}/query'), post(body => hasBodyWithin(body, 8192))],
  [under(computer, 'sessions/{cid}'), readWith('cursor', value => value.length <= 512)],
  [under(computer, 'task-submissions'), post(body => v.is(taskSubmission, body))],
  [under(computer, 'shutdown'), post(body => v.is(shutdown, body))],
  [under(computer, 'workspace', 'attachments/{hex32}/content'), read],
]

/** The path is checked as it will be sent. Dot segments, however they are spelt, are never resolved and fit no rule. */
export function isCloudComputerRequest(request: RequestParts): boolean {
  if (!request.bare.startsWith(root)) return false
  const path = withDecodedId(request.bare)
  return rules.some(([form, accepts]) => form.test(path) && accepts(request))
}

/** Project and session ids may come percent-encoded. Any other escape stays, and fits no rule. */
function withDecodedId(path: string): string {
  // One segment is decoded, and once only. local%3A1 is compared as local:1, but %253A yields %3A,
  // which is no id, so the segment stays as it was. a%2Fquery would gain a slash and stays encoded
  // for the same reason.
  return path.replace(/(?<=\/(?:projects|sessions)\/)[^/]+/, segment => {
    const id = segment.replace(/%([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(Number.parseInt(hex, 16)))
    return contextId.test(id) ? id : segment
  })
}
