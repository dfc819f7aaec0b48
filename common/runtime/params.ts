/*
 * Holds one valibot schema for each request method and derives the types of both ends from that
 * table. The short constants are shared pieces that the schemas reuse or spread into their
 * objects. `RequestMethod` comes from the table's keys and also indexes the table in `results.ts`,
 * so a method added here needs an entry there before the program type-checks. Plain `v.object`
 * drops keys it doesn't know, so a handler sees only what is declared here.
 */
import * as v from 'valibot'
import { dynamicToolSchema } from './dynamic-tools.ts'
import { inputPartSchema } from './items.ts'
import { approvalPolicySchema, sandboxModeSchema, sandboxPolicySchema } from './permissions.ts'

/**
 * Refuses the empty string but nothing else: a string of one space passes, and so does text that
 * is no UUID.
 */
const id = v.pipe(v.string(), v.nonEmpty())
/**
 * Takes a string, null or nothing. With no default given, null and undefined come out as they went
 * in, so handlers have to deal with both, and with the empty string.
 */
const text = v.nullish(v.string())
const flag = v.nullish(v.boolean())
const texts = v.nullish(v.array(v.string()))
/**
 * Each path must be non-empty, but the list itself may be empty.
 */
const roots = v.array(v.object({ path: id }))
/**
 * Allows an empty list. `turn/start` and `turn/steer` add `nonEmpty` on top, while `agent/control`
 * accepts an empty list and fills one in when `input` is left out.
 */
const input = v.array(inputPartSchema)
/**
 * Accepts one name only, matching the literal type of `approvalsReviewer` in `permissions.ts`;
 * another reviewer would need both changed.
 */
const reviewer = v.nullish(v.literal('user'))

/**
 * Still wants an object: `{}` passes, while a request with undefined or null params fails.
 */
const nothing = v.object({})
const ofThread = v.object({ threadId: id })
/**
 * A limit of 1 passes, while 0, -1 and 2.5 fail. No upper bound is set here, and the cursor is
 * checked for being text, not for its form.
 */
const paging = { limit: v.nullish(v.pipe(v.number(), v.integer(), v.minValue(1))), cursor: text }
/**
 * Plain objects of entries rather than schemas, so that they can be spread into a larger
 * `v.object` or wrapped in one by themselves.
 */
const sortedPaging = { ...paging, sortDirection: v.nullish(v.picklist(['asc', 'desc'])) }
/**
 * `itemsView` can be left out or be `notLoaded`; any other view is refused at this point, before a
 * handler runs.
 */
const turnPaging = { ...sortedPaging, itemsView: v.nullish(v.literal('notLoaded')) }

/** What starting, resuming and copying a thread may set. What is left out keeps its value. */
const threadSettings = {
  model: text,
  modelProvider: text,
  cwd: v.nullish(id),
  config: v.nullish(v.record(v.string(), v.unknown())),
  approvalPolicy: v.nullish(approvalPolicySchema),
  approvalsReviewer: reviewer,
  sandbox: v.nullish(sandboxModeSchema),
  baseInstructions: text,
  developerInstructions: text,
}

/** The parameters of every request that a client may send. */
export const paramSchemas = {
  initialize: v.object({
    clientInfo: v.object({ name: id, title: text, version: text }),
    capabilities: v.nullish(v.object({ experimentalApi: flag })),
  }),

  'thread/start': v.object({
    ...threadSettings,
    projectId: text,
    historyMode: v.nullish(v.literal('paginated')),
    experimentalRawEvents: flag,
    dynamicTools: v.nullish(v.array(dynamicToolSchema)),
  }),
  'thread/resume': v.object({
    threadId: id,
    ...threadSettings,
    excludeTurns: flag,
    initialTurnsPage: v.nullish(v.object(turnPaging)),
  }),
  'thread/read': v.object({ threadId: id, includeTurns: flag }),
  'thread/list': v.object({
    ...paging,
    projectId: text,
    archived: flag,
    sortKey: v.nullish(v.literal('updated_at')),
    searchTerm: text,
    ancestorThreadId: text,
    cwd: text,
    modelProviders: texts,
    sourceKinds: texts,
  }),
  'thread/turns/list': v.object({ threadId: id, ...turnPaging }),
  'thread/items/list': v.object({ threadId: id, turnId: text, ...sortedPaging }),
  'thread/name/set': v.object({ threadId: id, name: v.string() }),
  'thread/archive': ofThread,
  'thread/unarchive': ofThread,
  'thread/delete': ofThread,
  'thread/fork': v.object({
    threadId: id,
    operationId: id,
    lastTurnId: text,
    ...threadSettings,
    excludeTurns: flag,
    ephemeral: v.nullish(v.literal(false)),
    deferGoalContinuation: flag,
  }),
  'thread/forkReceipt/read': v.object({ operationId: id }),
  'thread/unsubscribe': ofThread,
  'thread/loaded/list': v.object(paging),
  'thread/backgroundTerminals/clean': ofThread,
  'thread/backgroundTerminals/list': v.object({ threadId: id, ...paging }),
  'thread/backgroundTerminals/terminate': v.object({ threadId: id, processId: id }),

  'turn/start': v.object({
    threadId: id,
    clientUserMessageId: v.nullish(id),
    input: v.pipe(input, v.nonEmpty()),
    model: text,
    effort: text,
    approvalPolicy: v.nullish(approvalPolicySchema),
    approvalsReviewer: reviewer,
    sandboxPolicy: v.nullish(sandboxPolicySchema),
  }),
  'turn/steer': v.object({
    threadId: id,
    expectedTurnId: id,
    clientUserMessageId: v.nullish(id),
    input: v.pipe(input, v.nonEmpty()),
  }),
  'turn/interrupt': v.object({ threadId: id, turnId: id }),
  'turn/receipt': v.object({ threadId: id, clientUserMessageId: id }),
  'turn/recover': v.object({
    threadId: id,
    turnId: text,
    generation: v.pipe(v.number(), v.safeInteger()),
    action: v.picklist(['check', 'resume', 'resumeAfterStop']),
  }),

  'agent/capabilities/read': nothing,
  'agent/control': v.object({
    rootThreadId: id,
    targetThreadId: id,
    operation: v.picklist(['message', 'followup', 'interrupt']),
    clientActionId: id,
    expectedTurnId: text,
    input: v.optional(input, () => []),
  }),
  'agent/control/read': v.object({ rootThreadId: id, clientActionId: id }),

  'memory/access/read': nothing,
  'memory/control': v.object({ operation: v.picklist(['enable', 'disable', 'reset']), clientActionId: id }),
  'memory/status': v.object({ minConsolidatedThreads: v.nullish(v.number()) }),
  'skills/list': v.object({ cwds: v.array(id), forceReload: flag }),

  'project/list': v.object(paging),
  'project/create': v.object({ name: v.string(), roots, idempotencyKey: id }),
  'project/import': v.object({ name: v.string(), roots, threads: v.array(id), idempotencyKey: id }),
  'project/update': v.object({ projectId: id, name: text, metadata: v.nullish(v.record(v.string(), v.string())) }),
  'project/move': v.object({ projectId: id, beforeProjectId: text }),
}

/**
 * Input and output types are kept apart below because defaults make them differ: a client may omit
 * `input` in `agent/control`, but its handler always gets a list.
 */
export type RequestMethod = keyof typeof paramSchemas

/** As the client writes them. */
export type RequestParams<Method extends RequestMethod> = v.InferInput<(typeof paramSchemas)[Method]>

/** As the runtime's handlers get them. */
export type CheckedParams<Method extends RequestMethod> = v.InferOutput<(typeof paramSchemas)[Method]>
