import type { ItemFields, ItemStatus, ItemType, RuntimeItem } from '../../common/runtime/index.ts'
import type { Core } from '../core.ts'
import type { TurnKey } from '../store/turns.ts'
import { timeOrderedId } from '../time-ordered-id.ts'
import type { EndStatus, OpenItem } from '../tools/tool.ts'
import { DeltaGatherer } from './delta-gatherer.ts'
import { fitItem, itemTextLength } from './limits.ts'

/** A kill loses at most this much of a streaming item. */
const checkpointMs = 500
/** A command may print faster than anyone can read. Its finished item has the whole tail. */
const outputDeltaLength = 16_000

type DeltaChannel =
  | { method: 'item/agentMessage/delta' | 'item/commandExecution/outputDelta' }
  | { method: 'item/reasoning/summaryTextDelta'; summaryIndex: number }
  | { method: 'item/reasoning/textDelta'; contentIndex: number }

export function newItem<Type extends ItemType>(
  id: string,
  type: Type,
  status: ItemStatus,
  fields: ItemFields[Type],
): RuntimeItem {
  // The compiler can't see that `fields` belongs to this very `type`.
  return fitItem({ id, type, status, ...fields } as RuntimeItem)
}

/** Tells the client of an item that was stored as finished from the start. */
export function announceFinished({ connection }: Core, { threadId, turnId }: TurnKey, item: RuntimeItem): void {
  connection.notify('item/started', { threadId, turnId, item: { ...item, status: 'inProgress' } })
  connection.notify('item/completed', { threadId, turnId, item })
}

/** An item of a running turn. Whatever the client is told of its start and its end has been stored before. */
export class LiveItem<Type extends ItemType> implements OpenItem<Type> {
  readonly id: string
  private status: ItemStatus = 'inProgress'
  private output: string | undefined
  private nextSave: NodeJS.Timeout | undefined
  private readonly gatherers = new Map<string, DeltaGatherer>()

  constructor(
    private readonly core: Core,
    private readonly turn: TurnKey,
    private readonly type: Type,
    private fields: ItemFields[Type],
  ) {
    this.id = timeOrderedId(core.clock.now())
    core.connection.notify('item/started', { ...turn, item: this.save() })
  }

  get isOpen(): boolean {
    return this.status === 'inProgress'
  }

  update(fields: Partial<ItemFields[Type]>): void {
    this.fields = { ...this.fields, ...fields }
  }

  appendOutput(text: string): void {
    this.output = ((this.output ?? '') + text).slice(-itemTextLength)
    if (this.isOpen) this.stream({ method: 'item/commandExecution/outputDelta' }, text, outputDeltaLength)
  }

  stream(channel: DeltaChannel, piece: string, keptLength = itemTextLength): void {
    const key = JSON.stringify(channel)
    const { connection } = this.core
    const gatherer =
      this.gatherers.get(key) ??
      new DeltaGatherer(
        delta => this.sendDelta(channel, delta),
        () => connection.isCongested,
        keptLength,
      )
    this.gatherers.set(key, gatherer)
    gatherer.push(piece)
  }

  /** Brings the stored item and the client's to the same point, so that a page and later deltas fit together. */
  checkpoint(): void {
    for (const gatherer of this.gatherers.values()) gatherer.flush()
    this.save()
  }

  complete(status: EndStatus, fields: Partial<ItemFields[Type]> = {}): void {
    for (const gatherer of this.gatherers.values()) gatherer.flush()
    this.status = status
    this.update(fields)
    this.core.connection.notify('item/completed', { ...this.turn, item: this.save() })
  }

  private sendDelta({ method, ...position }: DeltaChannel, delta: string): void {
    this.core.connection.notify(method, { ...this.turn, itemId: this.id, delta, ...position })
    // By a timer, not with a later piece: a stream or a command may stay silent for an hour after this one.
    this.nextSave ??= setTimeout(() => this.save(), checkpointMs).unref()
  }

  private save(): RuntimeItem {
    clearTimeout(this.nextSave)
    this.nextSave = undefined
    const output = this.output === undefined ? {} : { aggregatedOutput: this.output }
    const item = newItem(this.id, this.type, this.status, { ...this.fields, ...output })
    const { database, items } = this.core.store
    database.withoutSync(() => items.save(this.turn, item))
    return item
  }
}
