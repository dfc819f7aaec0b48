/*
 * Stands in for a desktop in tests by calling the relay's own methods, without a network between
 * them. The constructor registers the host, makes a first claim and publishes its project and
 * sessions; after that a test claims an operation, acknowledges it and reports its progress. The
 * host keeps its own copy of each catalogue and sends it whole after a change. The relay comes
 * from a function, asked at each call, so the host can outlive a restart of the services.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import type { Operation } from '../../relay/host-operations.ts'
import type { Relay } from '../../relay/relay.ts'
import type { CatalogPage, Receipt } from '../../relay/schemas.ts'

type Item = Record<string, unknown>
export type PlanOperation = Operation & { text: string; plan_context: { plan_id: string; execution_id: string } }

/** A desktop with one project and two sessions, played directly against the relay. */
export class PlayedHost {
  readonly id = randomUUID()
  readonly token = randomBytes(32).toString('hex')
  readonly place = { kind: 'desktop', target_id: this.id, project_id: 'lab' } as const
  private readonly instance = randomUUID()
  private readonly catalogs = new Map<string, Map<unknown, Item>>()
  /**
   * One counter for all kinds, raised with each page sent, so a later catalogue has a higher
   * generation than an earlier one.
   */
  private generation = 0

  constructor(
    private readonly relay: () => Relay,
    private readonly accountId: number,
  ) {
    // Registering has to come first: claiming and publishing both authenticate with the token
    // given here.
    this.register()
    this.claim()
    this.publish('projects', { id: 'lab', name: '培养箱', archived: false })
    for (const id of ['own', 'other']) this.publish('sessions', { id, title: id, project_id: 'lab', status: 'idle' })
  }

  register({ enabled = true, plans_v1 = true } = {}) {
    const registration = { node_id: this.id, device_id: this.id, name: '实验台', workspace: '', enabled }
    return this.relay().hosts.register(this.accountId, this.token, { ...registration, capabilities: { plans_v1 } })
  }

  /**
   * Notes that the host asked for work even when there is none to deliver, which is how a test
   * shows the host to be alive.
   */
  claim(): PlanOperation | undefined {
    this.relay().hosts.noteClaim(this.host, this.instance)
    return this.relay().operations.deliver(this.id) as PlanOperation | undefined
  }

  acknowledge({ operation_id }: Operation, status: Receipt['status'] = 'applied', result: Item = {}): void {
    this.relay().operations.receive(this.id, operation_id, { status, result })
  }

  /** Adds or changes one item, and sends its whole catalogue. */
  publish(kind: CatalogPage['kind'], item?: Item): void {
    const items = this.catalogs.get(kind) ?? new Map()
    // New fields are laid over the old item with the same id. A run reported as running and then
    // as success stays one item, with the later state.
    if (item) items.set(item.id, { ...items.get(item.id), ...item })
    this.catalogs.set(kind, items)
    const page = { generation: ++this.generation, page: 0, complete: true, items: [...items.values()] }
    this.relay().catalogs.receive(this.host, kind, page)
  }

  report({ plan_context: { plan_id, execution_id: id } }: PlanOperation, state: string, fields: Item = {}): void {
    // The turn id is derived from the run, so a test can end that very turn and see whether the
    // plan reacts to itself.
    this.publish('plan_runs', { id, plan_id, state, session_id: 'own', turn_id: `turn-${id}`, ...fields })
  }

  endTurn(turn_id: string, at: number, fields: Item = {}): void {
    // For 90,500 ms this gives 90 and 90.5: the end in whole seconds, and the time of noting it
    // with its fraction.
    const times = { finished_at: Math.floor(at / 1000), updated_at: at / 1000 }
    this.publish('plan_events', { id: turn_id, turn_id, session_id: 'other', status: 'completed', ...times, ...fields })
  }

  forget(kind: CatalogPage['kind']): void {
    // Nothing is sent. The relay keeps the old items until the next publish, which then starts
    // from an empty catalogue.
    this.catalogs.delete(kind)
  }

  private get host() {
    return this.relay().hosts.authenticate(this.accountId, this.id, this.token)
  }
}
