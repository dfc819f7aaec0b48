/*
 * Brings the runtime's memory switch in line with the setting and carries out resets. Status and
 * reset share one queue, and each reads a fresh context when its turn comes. A status first
 * finishes what the runtime reports as pending, and only then compares the switch with the
 * setting. While an action stays pending, snapshots say so and a timer asks for another status,
 * which sends the action again.
 */
import type { MemorySnapshot } from '../../../common/agent/index.ts'
import { DesktopError, hasCode, invalidInput } from '../../../common/errors/index.ts'
import type { MemoryAccess, MemoryOperation } from '../../../common/runtime/index.ts'
import { fieldsOf, hasOnlyKeys, isIntegerBetween, matches, oneOf } from '../../../lib/pure/records.ts'
import { SerialQueue } from '../../../lib/pure/waiting/serial-queue.ts'
import type { RuntimeClient } from '../runtime-client.ts'

export interface MemoryContext {
  accountRevision: number
  settingsRevision: number
  /** The user's setting. */
  enabled: boolean
  /** The account's model service offers it. */
  available: boolean
  /** Fails once the account or its runtime is another, also when that happens while it waits. */
  rpc: RuntimeClient['request']
}

const retryMs = 10_000
/**
 * A pending operation outside this list isn't sent again.
 */
const operations: MemoryOperation[] = ['enable', 'disable', 'reset']

export const staleMemoryReset = () => invalidInput('清空请求已过期，请重新打开设置。')

/** Keeps the runtime's long-term memory in line with the user's setting. The runtime alone remembers where it stands. */
export class MemoryControl {
  /**
   * Reading the access state and acting on it are separate calls, so without the queue two
   * requests could decide on the same old state.
   */
  private readonly queue = new SerialQueue()
  /**
   * Set while a retry is due, so there is one timer at most.
   */
  private retry: NodeJS.Timeout | undefined

  constructor(private readonly readContext: () => Promise<MemoryContext>) {}

  status(): Promise<MemorySnapshot> {
    return this.queue.run(async () => {
      const context = await this.readContext()
      return this.snapshot(context, await synchronise(context))
    })
  }

  reset(request: unknown): Promise<MemorySnapshot> {
    return this.queue.run(async () => {
      const context = await this.readContext()
      const actionId = resetActionId(request, context.accountRevision)
      // An unfinished reset isn't a failure for the caller: the state is read again and the
      // snapshot reports it as pending.
      const access = await unlessPending(control(context, 'reset', actionId))
      return this.snapshot(context, access ?? (await readAccess(context)))
    })
  }

  /** It can be used again, for the next account. */
  close(): void {
    clearTimeout(this.retry)
    this.retry = undefined
  }

  private async snapshot(context: MemoryContext, access: MemoryAccess): Promise<MemorySnapshot> {
    const { accountRevision, available, enabled, rpc } = context
    const pending = access.pendingActionId !== null
    // The runtime is asked for readiness only when memory is on and nothing is pending; otherwise
    // ready is false.
    const status = access.enabled && !pending ? await rpc('memory/status', { minConsolidatedThreads: 1 }) : undefined
    // A timer that is already running is kept, and unref lets the process exit without waiting for
    // it.
    if (pending) this.retry ??= setTimeout(() => this.tryAgain(), retryMs).unref()
    return { accountRevision, available, enabled, ready: status?.v2Ready === true, pending }
  }

  private tryAgain(): void {
    this.retry = undefined
    // The action stays pending in the runtime, so the next status takes it up.
    this.status().catch(() => {})
  }
}

async function synchronise(context: MemoryContext): Promise<MemoryAccess> {
  const access = await finishPendingAction(context, await readAccess(context))
  // The pending action failed again, so the setting has to wait; switching now would overtake it.
  if (!access) return readAccess(context)
  // The switch follows both flags: a setting that is on still leads to disable when the service
  // doesn't offer memory.
  const isWanted = context.enabled && context.available
  if (access.enabled === isWanted) return access
  // The runtime acts once on an id, so the same switch asked for twice raises its epoch once.
  const actionId = `settings-${context.settingsRevision}-${access.epoch}-${isWanted ? 'on' : 'off'}`
  return control(context, isWanted ? 'enable' : 'disable', actionId)
}

/** Sends an unfinished action once more. Returns nothing when it is still unfinished. */
async function finishPendingAction(context: MemoryContext, access: MemoryAccess): Promise<MemoryAccess | undefined> {
  if (access.pendingActionId === null) return access
  const operation = oneOf(access.pendingOperation, operations)
  if (!operation) throw new DesktopError('MEMORY_PENDING', '记忆更新尚未完成。')
  // The runtime's own id is used again, so this counts as the same action and not as a new one.
  return unlessPending(control(context, operation, access.pendingActionId))
}

async function control(context: MemoryContext, operation: MemoryOperation, clientActionId: string) {
  try {
    return checkAccess((await context.rpc('memory/control', { operation, clientActionId })).state)
  } catch (cause) {
    // A failed call may still have been accepted. If the runtime now names this id as pending, the
    // error becomes MEMORY_PENDING; otherwise the cause is thrown on. If this read fails, its own
    // error takes the place of the cause.
    if ((await readAccess(context)).pendingActionId !== clientActionId) throw cause
    throw new DesktopError('MEMORY_PENDING', '记忆清理尚未完成，稍后会继续处理。', undefined, { cause })
  }
}

function unlessPending(action: Promise<MemoryAccess>): Promise<MemoryAccess | undefined> {
  return action.catch(error => {
    if (!hasCode(error, 'MEMORY_PENDING')) throw error
    return undefined
  })
}

async function readAccess({ rpc }: MemoryContext): Promise<MemoryAccess> {
  return checkAccess(await rpc('memory/access/read', {}))
}

/**
 * Each state from the runtime passes here before use. An unknown protocol version, a negative
 * epoch or a missing flag makes memory unavailable instead of being read as off.
 */
function checkAccess(access: MemoryAccess): MemoryAccess {
  const { protocolVersion, epoch, enabled, readable, pendingActionId } = fieldsOf(access)
  const hasFlags = typeof enabled === 'boolean' && typeof readable === 'boolean'
  const hasActionId = pendingActionId === null || typeof pendingActionId === 'string'
  if (protocolVersion === 1 && isIntegerBetween(epoch, 0) && hasFlags && hasActionId) return access
  throw new DesktopError('MEMORY_UNAVAILABLE', '长期记忆暂不可用。')
}

function resetActionId(request: unknown, currentRevision: number): string {
  // An extra key is refused too, so a request that asks for more than a plain reset isn't carried
  // out in part.
  if (!hasOnlyKeys(request, ['operation', 'accountRevision', 'clientActionId'])) throw staleMemoryReset()
  const { operation, accountRevision, clientActionId } = request
  const isCurrent = operation === 'reset' && accountRevision === currentRevision
  if (!isCurrent || !matches(clientActionId, /^[A-Za-z0-9-]{16,128}$/)) throw staleMemoryReset()
  return clientActionId
}
