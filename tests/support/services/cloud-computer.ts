import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { RemoteSessionSnapshot } from '../../../common/remote/index.ts'
import type { OfferId } from '../../../services/computers/offers.ts'
import { eventually } from '../eventually.ts'
import type { TestServices } from '../services.ts'

// biome-ignore lint/suspicious/noExplicitAny: tests read the service's answers as they come
export type Answer = Record<string, any>

const base = '/api/cloud-computers/v1'
const ends = ['applied', 'accepted_by_runtime', 'rejected', 'cancelled', 'expired']

/** The cloud computer service as a window of that account calls it. A refusal is returned as `{ refused: code }`. */
export class CloudCaller {
  private readonly token: string

  constructor(
    protected readonly services: TestServices,
    readonly account: { id: number } = services.trial,
  ) {
    this.token = services.tokenFor(account)
  }

  get consent() {
    return this.services.office.computers.tariff.consent
  }

  async call(address: string, body?: unknown): Promise<Answer> {
    const answer = await this.services.request(address.replace(' ', ` ${base}`), { token: this.token, body })
    const value = (await answer.json()) as Answer
    return answer.ok ? value : { refused: value.detail.code }
  }

  /** Posts an operation, and returns its last receipt. */
  async carryOut(path: string, fields: object): Promise<Answer> {
    const receipt = await this.call(`POST ${path}`, { operation_id: randomUUID(), ...fields })
    return receipt.refused ? receipt : this.outcomeOf(receipt)
  }

  outcomeOf({ operation_id, client_message_id }: Answer, statuses = ends): Promise<Answer> {
    return eventually(`the operation to be ${statuses.join(' or ')}`, async () => {
      const receipt = await this.call(`GET /${client_message_id ? 'task-submissions' : 'operations'}/${operation_id}`)
      return statuses.includes(receipt.status) && receipt
    })
  }
}

interface ComputerOptions {
  /** A `basic` one doesn't start for a message, and queues messages itself. */
  offer?: OfferId
  project?: string
  account?: { id: number }
}

/** A real, confined cloud computer with one project. It needs the build, and ends with its services. */
export class TestComputer extends CloudCaller {
  id = ''
  projectId = ''
  /** A draft's, until `send` has made a thread of it. */
  sessionId = ''
  /** The project's folder as this machine sees it. Files that a test puts there may belong to another user than the computer's. */
  folder = ''

  static async start(
    services: TestServices,
    { offer = 'standard', project = '云端低氧', account }: ComputerOptions = {},
  ) {
    const computer = new TestComputer(services, account)
    const wanted = { name: project, offer_id: offer, offer_revision: 1, ...computer.consent }
    const receipt = await computer.carryOut('/tasks', wanted)
    if (receipt.status !== 'applied') throw new Error(`The computer didn't start: ${JSON.stringify(receipt)}`)
    computer.id = receipt.computer_id
    computer.projectId = receipt.result.project_id
    computer.sessionId = receipt.result.session_id
    computer.folder = join(services.dataFolder, 'computers', computer.id, 'disk/projects', project)
    return computer
  }

  get path(): string {
    return `/computers/${this.id}`
  }

  get record() {
    return this.services.office.computers.registry.read(this.id)
  }

  get ids() {
    return { project_id: this.projectId, session_id: this.sessionId }
  }

  /** In its session, unless the fields name another. */
  operate(kind: string, fields: object = {}): Promise<Answer> {
    return this.carryOut(`${this.path}/operations`, { kind, ...this.ids, ...fields })
  }

  async send(text: string, fields: object = {}): Promise<void> {
    const receipt = await this.operate('session.send', { text, ...fields })
    if (receipt.status !== 'applied') throw new Error(`The message wasn't sent: ${JSON.stringify(receipt)}`)
    this.sessionId = receipt.result.session_id
  }

  /** Returns the first receipt of a message that the service holds until the computer can take it. */
  submit(text: string, fields: object = {}): Promise<Answer> {
    const message = {
      text,
      effort: 'medium',
      permission: 'workspace',
      attachment_ids: [],
      ...this.ids,
      ...this.consent,
    }
    return this.call(`POST ${this.path}/task-submissions`, { operation_id: randomUUID(), ...message, ...fields })
  }

  /** Returns the id by which a message names it. */
  async upload(file: File): Promise<string> {
    const form = new FormData()
    form.append('file', file)
    form.append('project_id', this.projectId)
    form.append('upload_id', randomUUID())
    return (await this.call(`POST ${this.path}/task-inputs`, form)).id
  }

  power(action: 'start' | 'stop'): Promise<Answer> {
    return this.carryOut(`${this.path}/lifecycle`, { action, ...(action === 'start' && this.consent) })
  }

  workspace(): Promise<Answer> {
    return this.call(`GET ${this.path}/workspace`)
  }

  /** Reads the session's newest page until that is as wanted. */
  page(isWanted: (page: RemoteSessionSnapshot) => unknown = () => true): Promise<RemoteSessionSnapshot> {
    return eventually('the session', async () => {
      const { snapshot, pending } = await this.call(`GET ${this.path}/sessions/${encodeURIComponent(this.sessionId)}`)
      return !pending && snapshot && isWanted(snapshot) && snapshot
    })
  }

  /** Returns the snapshot of a query about its session. */
  query(query: object): Promise<Answer> {
    return eventually('the query', async () => {
      const answer = await this.call(`POST ${this.path}/sessions/${encodeURIComponent(this.sessionId)}/query`, query)
      return !answer.pending && (answer.snapshot ?? answer)
    })
  }

  untilState(state: string): Promise<unknown> {
    return eventually(`the computer to be ${state}`, () => this.record.state === state)
  }

  /** As a power cut would. The service starts it again. */
  kill(): void {
    const pid = this.services.computerPid(this.id)
    if (pid) process.kill(pid, 'SIGKILL')
  }
}
