/*
 * Checks what clients send to the cloud computer routes and gives the handlers their types. Small
 * pieces, such as the id patterns and the fields of consent and of a message, are spread into
 * several requests, so a change to a piece reaches each request that uses it. The request objects
 * are strict and refuse keys they don't name. The exported types are inferred from the schemas, so
 * the two can't drift apart.
 */
import * as v from 'valibot'
import { hexId, integerIn, matching, textUpTo } from '../http/schemas.ts'

/**
 * Chosen by the client, for uploads too.
 */
export const operationId = matching(/^[\w-]{12,100}$/)
/** Of a project or a session. */
const contextId = matching(/^[\w:-]{1,150}$/)
/**
 * A colon may arrive percent-encoded, in either case: 'a%3Ab' and 'a%3ab' both become 'a:b'. The
 * replacement has to come before the check, because `contextId` allows a colon but no percent
 * sign.
 */
export const encodedId = v.pipe(
  v.string(),
  v.transform(id => id.replaceAll(/%3a/gi, ':')),
  contextId,
)

const consent = { billing_rules_version: v.optional(textUpTo(80)), tariff_version: v.optional(integerIn(1)) }
/**
 * Trimmed before it is matched, so the limit of 100 doesn't count blanks around the name, and a
 * name of blanks alone is refused as empty.
 */
const projectName = v.pipe(v.string(), v.trim(), matching(/^[^\u0000-\u001f\u007f]{1,100}$/))

/**
 * The text may be empty here. `submission` adds the rule that a text or a file must be there,
 * while `operation` takes these fields as optional.
 */
const message = {
  text: v.pipe(v.string(), v.maxLength(12_000)),
  effort: v.picklist(['low', 'medium', 'high']),
  permission: v.picklist(['read_only', 'workspace', 'workspace_auto']),
  attachment_ids: v.pipe(
    v.array(hexId),
    v.maxLength(8),
    v.check(ids => new Set(ids).size === ids.length, 'must be distinct'),
  ),
}

const ofNewProject = { operation_id: operationId, name: projectName, ...consent }
/**
 * Names either an existing computer or an offer with its revision. Both variants are strict, so a
 * body with both, or with neither, fits none.
 */
export const newProject = v.union([
  v.strictObject({ ...ofNewProject, computer_id: hexId }),
  v.strictObject({ ...ofNewProject, offer_id: textUpTo(80), offer_revision: integerIn(1) }),
])
export type NewProject = v.InferOutput<typeof newProject>

export const lifecycle = v.strictObject({
  operation_id: operationId,
  action: v.picklist(['start', 'stop']),
  ...consent,
})
export type Lifecycle = v.InferOutput<typeof lifecycle>

/**
 * The epoch begins at 1 because a computer that was never started is still at 0. `after_minutes`
 * may be null but not left out, and reaches 24 hours at most.
 */
export const shutdown = v.strictObject({
  operation_id: operationId,
  epoch: integerIn(1),
  expected_revision: integerIn(0),
  after_minutes: v.nullable(integerIn(1, 1440)),
})

/**
 * Blanks don't count as text: '  ' without attachments is refused, but passes with one attachment
 * id.
 */
export const submission = v.pipe(
  v.strictObject({
    operation_id: operationId,
    project_id: contextId,
    session_id: v.nullish(contextId),
    ...message,
    ...consent,
  }),
  v.check(({ text, attachment_ids }) => text.trim() !== '' || attachment_ids.length > 0, 'must have a text or a file'),
)
export type Submission = v.InferOutput<typeof submission>

/** The computer checks these itself. */
const passedOn = v.entriesFromList(
  [
    ...['name', 'patch', 'max_concurrent_subagents', 'paths', 'path', 'target', 'version', 'file_text'],
    ...['turn_id', 'approval_id', 'decision', 'question_key', 'answers', 'queue_action', 'queue_item_id', 'before_id'],
  ] as const,
  v.optional(v.unknown()),
)

/** Without the kinds that only this service and the plans may send. */
export const operation = v.strictObject({
  operation_id: operationId,
  kind: v.picklist<string[]>([
    ...['project.update', 'project.archive', 'project.restore', 'session.create', 'session.restore', 'session.files'],
    ...['session.send', 'session.approve', 'session.answer', 'session.stop'],
    ...['queue.enqueue', 'queue.update', 'files.rename', 'files.save'],
  ]),
  project_id: contextId,
  session_id: v.optional(contextId),
  expected_revision: v.optional(integerIn(0)),
  ...v.partial(v.object(message)).entries,
  ...passedOn,
})
export type WorkspaceOperation = v.InferOutput<typeof operation>

const fileKinds = ['files.list', 'files.read', 'files.chunk'] as const
const ofFiles = {
  path: v.optional(v.pipe(v.string(), v.maxLength(2048))),
  offset: v.optional(integerIn(0)),
  version: v.optional(textUpTo(150)),
}
export const projectQuery = v.strictObject({ kind: v.picklist(fileKinds), ...ofFiles })
export const sessionQuery = v.strictObject({
  kind: v.picklist([...fileKinds, 'agents', 'agent.history', 'image']),
  ...ofFiles,
  item_id: v.optional(textUpTo(240)),
  thread_id: v.optional(contextId),
  cursor: v.nullish(textUpTo(512)),
})

/**
 * Slashes and backslashes are refused along with control characters, so the name can't carry a
 * path.
 */
const file = v.object({
  name: matching(/^[^\u0000-\u001f\u007f/\\]{1,255}$/),
  type: v.string(),
  bytes: v.instance(Uint8Array),
})
export const taskInput = v.strictObject({ file, project_id: contextId, upload_id: operationId })
export const attachment = v.strictObject({ ...taskInput.entries, session_id: contextId })

export const preferences = v.strictObject({ revision: integerIn(0), allow_advance: v.boolean() })
