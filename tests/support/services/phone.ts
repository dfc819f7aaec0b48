/*
 * Steers a desktop by queueing operations, reads and commands in the relay's records and waiting
 * there for what the desktop reports. Nothing here answers for the desktop, so one must be
 * connected for most waits to end. The target is looked up anew at each step: if another desktop
 * registers between `submit` and `receipt`, the receipt is sought under the wrong host.
 */
import { randomUUID } from 'node:crypto'
import {
  type DirectoryListing,
  type OperationFailure,
  type OperationResult,
  type RemoteSessionSnapshot,
  type RemoteWorkspaceOperation,
  resourceCursorPrefix,
} from '../../../common/remote/index.ts'
import type { CatalogKind } from '../../../services/relay/catalogs.ts'
import type { Host } from '../../../services/relay/hosts.ts'
import type { Command } from '../../../services/relay/phone-tasks.ts'
import { eventually } from '../eventually.ts'
import type { TestServices } from '../services.ts'

/**
 * A caller may set the id itself, for instance to submit the same operation twice.
 */
export type PhoneOperation = Omit<RemoteWorkspaceOperation, 'operation_id'> & { operation_id?: string }

/**
 * Lets tests read any field without narrowing first. It is only a cast, so fields of another kind
 * of result are undefined at run time.
 */
type AnyResult = Required<OperationResult> & OperationFailure & DirectoryListing

/** The phone of one account. The relay has no route for it, so it works from the services' own side. */
export class Phone {
  constructor(
    private readonly services: TestServices,
    private readonly accountId = services.trial.id,
  ) {}

  /** Oldest first. */
  get desktops(): Host[] {
    return this.relay.hosts.list(this.accountId).filter(({ kind }) => kind === 'desktop')
  }

  /** The one that has registered last. */
  get desktop(): Host {
    const host = this.desktops.at(-1)
    if (!host) throw new Error('No desktop has registered')
    return host
  }

  untilOnline(): Promise<unknown> {
    // The length comes first, since `desktop` throws while none has registered.
    return eventually('a desktop online', () => this.desktops.length > 0 && this.relay.hosts.isOnline(this.desktop))
  }

  /** Doesn't wait for the host. Returns the operation's id. */
  submit({ operation_id = randomUUID(), ...fields }: PhoneOperation): string {
    this.relay.operations.enqueue(this.desktop.id, { operation_id, ...fields })
    return operation_id
  }

  untilCarried(operationId: string): Promise<unknown> {
    // Satisfied by `dispatched` already, whereas `receipt` waits beyond it.
    const isCarried = () => this.relay.operations.find(this.desktop.id, operationId)?.status !== 'pending'
    return eventually(`a claim for ${operationId}`, isCarried)
  }

  async receipt(operationId: string): Promise<{ status: string; result: AnyResult }> {
    const { status, result } = await eventually(`the receipt of ${operationId}`, () => {
      const found = this.relay.operations.find(this.desktop.id, operationId)
      // Ends in `found`, so an operation that isn't there yields undefined and the wait goes on.
      return found?.status !== 'pending' && found?.status !== 'dispatched' && found
    })
    return { status, result: result as unknown as AnyResult }
  }

  /** Throws unless it is applied. */
  async perform(operation: PhoneOperation): Promise<AnyResult> {
    const { status, result } = await this.receipt(this.submit(operation))
    if (status !== 'applied') throw new Error(`${operation.kind} is ${status}: ${result.code} ${result.message}`)
    return result
  }

  async read(session_id: string, cursor?: string | null): Promise<RemoteSessionSnapshot> {
    const read = this.relay.reads.ask(this.desktop.id, { session_id, cursor })
    // The property is looked up afresh on each attempt, on the object that `ask` returned.
    return (await eventually(`a read of ${session_id}`, () => read.snapshot)) as unknown as RemoteSessionSnapshot
  }

  readUntil(sessionId: string, holds: (snapshot: RemoteSessionSnapshot) => unknown): Promise<RemoteSessionSnapshot> {
    // The condition's source text becomes part of the description.
    return eventually(`a session with ${holds}`, async () => {
      // Each attempt asks the desktop for a new read, because an earlier snapshot wouldn't show
      // later changes.
      const snapshot = await this.read(sessionId)
      return Boolean(holds(snapshot)) && snapshot
    })
  }

  async readFile(sessionId: string, path: string): Promise<Buffer> {
    const chunks: Buffer[] = []
    // The first cursor carries no version. Each later one returns the version that came with the
    // chunk before, and a null offset ends the loop: offsets of 0, 1000 and null mean two reads.
    let next: { offset: unknown; version?: unknown } = { offset: 0 }
    while (next.offset !== null) {
      const cursor = resourceCursorPrefix + JSON.stringify({ kind: 'files.chunk', path, ...next })
      const { bytes, version, next_offset, error }: Record<string, unknown> = {
        ...(await this.read(sessionId, cursor)),
      }
      // Checked before the bytes, or a missing `bytes` would be decoded from the word "undefined".
      if (error) throw new Error(String(error))
      // Chunks stay bytes until the end, so a character split between two of them survives.
      chunks.push(Buffer.from(String(bytes), 'base64'))
      next = { offset: next_offset, version }
    }
    return Buffer.concat(chunks)
  }

  /**
   * Looks once, without waiting. `Item` is the caller's claim, which nothing checks.
   */
  catalog<Item = Record<string, unknown>>(kind: CatalogKind): Item[] | undefined {
    return this.relay.catalogs.find(this.desktop.id, kind)
  }

  /** For a desktop that has opened one folder. Returns the receipt. */
  command(given: Pick<Command, 'kind' | 'task_id'> & Partial<Command>) {
    const { id, registration } = this.desktop
    const target = { node_id: id, workspace: registration?.workspace ?? '' }
    // `given` comes last, so a test can replace the id, the sequence or the target. The receipt is
    // then sought by the merged `command_id`, but still under this desktop.
    const command = { command_id: randomUUID(), sequence: 0, ...target, ...given }
    this.relay.phoneTasks.enqueue(id, command)
    return eventually(`the receipt of ${given.kind}`, () => this.relay.phoneTasks.findReceipt(id, command.command_id))
  }

  /** Waits for a snapshot of the task with that status, whose last item has that text. */
  untilTask(taskId: string, status: string, lastText: string) {
    return eventually(`a task that is ${status} with ${lastText}`, () => {
      const snapshot = this.relay.phoneTasks.findSnapshot(this.desktop.id, taskId)
      // Without a snapshot or items this is undefined, which matches no text.
      const last = (snapshot?.items as { text: string }[] | undefined)?.at(-1)
      return snapshot?.status === status && last?.text === lastText && snapshot
    })
  }

  /**
   * Fetched on every use, since a restart of the services brings a new office.
   */
  private get relay() {
    return this.services.office.relay
  }
}
