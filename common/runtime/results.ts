/*
 * Gives the answer type of each request, as the counterpart of the schemas in `params.ts`. Callers
 * go through `RequestResult`, which looks a method up in the private table `Results`. These are
 * compile-time types only: params are checked by a schema, answers are not checked here.
 */
import type { RequestMethod } from './params.ts'
import type {
  ControlOperation,
  ControlReceipt,
  ForkReceipt,
  ItemEntry,
  MemoryAccess,
  Page,
  ProjectRecord,
  RuntimeThread,
  RuntimeTurn,
  SkillListing,
  TurnReceipt,
  TurnRecovery,
} from './records.ts'

/**
 * An empty object rather than null or undefined, so an answer without content is still an object.
 */
type Done = Record<string, never>

interface Results {
  initialize: { protocolVersion: string }

  'thread/start': { thread: RuntimeThread }
  'thread/resume': { thread: RuntimeThread; initialTurnsPage?: Page<RuntimeTurn> }
  'thread/read': { thread: RuntimeThread }
  'thread/list': Page<RuntimeThread>
  'thread/turns/list': Page<RuntimeTurn>
  'thread/items/list': Page<ItemEntry>
  'thread/name/set': Done
  'thread/archive': Done
  'thread/unarchive': Done
  'thread/delete': Done
  'thread/fork': { thread: RuntimeThread }
  'thread/forkReceipt/read': ForkReceipt
  'thread/unsubscribe': { status: 'unsubscribed' | 'notSubscribed' | 'notLoaded' }
  'thread/loaded/list': Page<string>
  'thread/backgroundTerminals/clean': Done
  'thread/backgroundTerminals/list': Page<{ processId: string }>
  'thread/backgroundTerminals/terminate': Done

  'turn/start': { turn: RuntimeTurn }
  'turn/steer': Done
  'turn/interrupt': Done
  'turn/receipt': TurnReceipt
  'turn/recover': TurnRecovery

  'agent/capabilities/read': { protocolVersion: 1; observesChildren: boolean; controlOperations: ControlOperation[] }
  'agent/control': { receipt: ControlReceipt }
  'agent/control/read': { receipt: ControlReceipt | null }

  'memory/access/read': MemoryAccess
  'memory/control': { state: MemoryAccess }
  'memory/status': { v2Ready: boolean }
  'skills/list': { data: SkillListing[] }

  'project/list': Page<ProjectRecord>
  'project/create': { project: ProjectRecord }
  'project/import': Done
  'project/update': Done
  'project/move': Done
}

/**
 * `RequestResult<'thread/loaded/list'>` is `Page<string>`. The lookup compiles only while
 * `Results` has a key for every `RequestMethod`.
 */
export type RequestResult<Method extends RequestMethod> = Results[Method]
