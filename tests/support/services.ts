import { randomBytes, randomUUID } from 'node:crypto'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { enrol, type NewAccount } from '../../services/account/enrolment.ts'
import type { TextMessage } from '../../services/account/phone-codes.ts'
import type { BackOffice } from '../../services/back-office.ts'
import type { Change, ChangeDomain } from '../../services/changes/change-log.ts'
import type { Effect, EffectName } from '../../services/effects.ts'
import { holdAnswer } from '../../services/faults/fault.ts'
import { FaultSwitches, matches, type RequestMatch } from '../../services/faults/fault-switches.ts'
import type { ReceivedRequest } from '../../services/http/request.ts'
import type { Model } from '../../services/model/model.ts'
import { ScriptedModel } from '../../services/model/scripted-model.ts'
import { type RunningServer, startServer } from '../../services/server.ts'
import { readSettings } from '../../services/settings.ts'
import { Clock } from '../../services/store/clock.ts'
import type { SampleName } from '../../services/trial-account.ts'
import type { Watcher } from '../../services/watcher.ts'

export * as faults from '../../services/faults/fault.ts'
export * as steps from '../../services/model/scripts/language.ts'

export interface TestAccount {
  id: number
  phone: string
  password: string
  nickname: string
  principalId: string
}

export interface SeenRequest extends ReceivedRequest {
  /** The body, parsed. */
  json(): unknown
}

export interface ServiceOptions {
  /** The route families whose samples the trial account has; none unless named. */
  samples?: SampleName[]
  /** In place of the scripted one. */
  model?: Model
}

interface RequestOptions {
  token?: string
  /** Sent as JSON, unless it is a form or a blob. */
  body?: unknown
  headers?: Record<string, string>
  signal?: AbortSignal
}

/** Far too cheap for real passwords; it saves every test a tenth of a second. */
const testPasswordCost = 16

/** The local services inside this process, on a free port and with a data folder of their own. */
export class TestServices {
  private readonly clock = new Clock()
  /** `faults.next('POST /api/auth/login', faults.loseAnswer())`. Orders outlast a restart, as do all records here. */
  readonly faults = new FaultSwitches()
  /** `model.next([steps.say('你好')])` orders answers; `model.script` gives all others. */
  readonly model = new ScriptedModel({ clock: this.clock })
  readonly textMessages: TextMessage[] = []
  /** Every refusal as `<status> <code> <method> <path>: <message>`: the place to look when a request fails. */
  readonly refusals: string[] = []
  private readonly seen: SeenRequest[] = []
  private readonly happened: Effect[] = []
  private readonly failures: unknown[] = []
  private readonly settings = readSettings([], {})
  private server?: RunningServer
  private running = false
  private accountCount = 0

  private constructor(
    readonly dataFolder: string,
    private readonly options: ServiceOptions,
  ) {}

  /** The caller closes them. In a test, `startServices` does that. */
  static async start(options: ServiceOptions = {}): Promise<TestServices> {
    const services = new TestServices(await mkdtemp(join(tmpdir(), 'virelo-services-')), options)
    await services.resume()
    return services
  }

  get origin(): string {
    return this.latest.origin
  }

  /** Accounts, sessions, memberships, conversations, announcements and the rest, from the server's side. */
  get office(): BackOffice {
    return this.latest.office
  }

  /** Of the outermost process of a cloud computer that runs. */
  computerPid(computerId: string): number | undefined {
    return this.latest.supervisor.findPid(computerId)
  }

  get trial(): TestAccount {
    return { ...this.latest.trial, password: this.settings.trialPassword }
  }

  /** An outage: connections are refused until `resume`. */
  async stop(): Promise<void> {
    this.running = false
    await this.server?.close()
    // Clients in this process need a whole turn of the event loop to see that their pooled connections have ended.
    await setImmediate()
    await setImmediate()
  }

  /** Starts again on the same port with the same data. */
  async resume(): Promise<void> {
    if (this.running) return
    this.server = await startServer({
      ...this.settings,
      port: this.server ? Number(new URL(this.origin).port) : 0,
      dataFolder: this.dataFolder,
      passwordCost: testPasswordCost,
      model: this.options.model ?? this.model,
      faults: this.faults,
      samples: this.options.samples ?? [],
      clock: this.clock,
      watcher: this.watcher(),
    })
    this.running = true
  }

  /** Throws when the services themselves failed on some request. */
  async close(): Promise<void> {
    await this.stop()
    await rm(this.dataFolder, { recursive: true, force: true })
    if (this.failures.length > 0) throw new AggregateError(this.failures.splice(0), 'The local services failed')
  }

  /** Moves the server's clock: past a code's lifetime or a lock, and past the end of a long poll, a delay or a silence. */
  advanceClock(ms: number): void {
    this.clock.advance(ms)
  }

  addAccount(given: Partial<NewAccount> = {}): TestAccount {
    const { phone = `139${String(++this.accountCount).padStart(8, '0')}`, password = 'a-good-password' } = given
    return { ...enrol(this.office, { ...given, phone, password }), password }
  }

  /** A bearer token, without a request. */
  tokenFor({ id }: { id: number } = this.trial): string {
    return this.office.sessions.open(id)
  }

  /** Signs the account out everywhere: its next request, and each long poll that it holds, is answered 401. */
  endSessions({ id }: { id: number } = this.trial): void {
    this.office.sessions.endAll(id)
  }

  publishChange(domain: ChangeDomain, change: Partial<Change> = {}, { id }: { id: number } = this.trial): void {
    const entity = { entity_type: 'node', entity_id: randomBytes(16).toString('hex') }
    this.office.changes.publish(id, domain, { ...entity, change_kind: 'updated', ...change })
  }

  /** The code of the latest text message to this number. */
  codeFor(phone: string): string {
    const message = this.textMessages.findLast(sent => sent.phone === phone)
    if (!message) throw new Error(`No text message was sent to ${phone}`)
    return message.code
  }

  /** What has arrived, answered or not. */
  requests(match: RequestMatch = /./): SeenRequest[] {
    return this.seen.filter(request => matches(match, request))
  }

  /** What has really happened: a repeated operation counts once. */
  effects(name?: EffectName): Effect[] {
    return this.happened.filter(effect => name === undefined || effect.name === name)
  }

  /** The batches, events and receipts that didn't fit their schemas. An ended session is no such refusal. */
  refusedReports(): unknown[] {
    const isOfReport = /^(?:400|413|415|422) \S+ POST \/api\/v1\/(?:observability|telemetry|client\/announcements)\//
    return [...this.refusals.filter(refusal => isOfReport.test(refusal)), ...this.effects('observation.rejected')]
  }

  /** Keeps the answer to the next matching request back. `arrived` settles when its work is done. */
  hold(match: RequestMatch): { arrived: Promise<void>; release(): void } {
    const arrived = deferred()
    const released = deferred()
    const untilReleased = () => {
      arrived.resolve()
      return released.promise
    }
    this.faults.next(match, holdAnswer(untilReleased))
    return { arrived: arrived.promise, release: () => released.resolve() }
  }

  /** A well-formed request past the application, as in `request('GET /api/auth/me', { token })`. */
  request(address: string, { token, body, headers, signal }: RequestOptions = {}): Promise<Response> {
    const [method, path] = address.split(' ')
    const isJson = body !== undefined && !(body instanceof FormData || body instanceof Blob)
    return fetch(this.origin + path, {
      method,
      signal,
      body: isJson ? JSON.stringify(body) : body,
      headers: {
        ...traceHeaders(),
        ...(token && { authorization: `Bearer ${token}` }),
        ...(isJson && { 'content-type': 'application/json' }),
        ...headers,
      },
    })
  }

  private get latest(): RunningServer {
    if (!this.server) throw new Error('The local services were never started')
    return this.server
  }

  private watcher(): Watcher {
    return {
      received: request => this.seen.push({ ...request, json: () => JSON.parse(request.body.toString()) }),
      refused: ({ method, path }, { status, code, message }) =>
        this.refusals.push(`${status} ${code} ${method} ${path}: ${message}`),
      failed: error => this.failures.push(error),
      computerFailed: (name, complaints) => console.error(`${name} has ended by itself. ${complaints}`),
      textMessage: message => this.textMessages.push(message),
      effect: effect => this.happened.push(effect),
    }
  }
}

/** Services that go away with the running test. */
export async function startServices(options?: ServiceOptions): Promise<TestServices> {
  // Loaded here, since benches and the tour use this file without the test runner.
  const { onTestFinished } = await import('vitest')
  const services = await TestServices.start(options)
  onTestFinished(() => services.close())
  return services
}

/** The three headers that account and business routes insist on. */
export function traceHeaders(): Record<string, string> {
  return {
    'x-request-id': randomUUID(),
    'x-vrd-operation-id': randomUUID(),
    traceparent: `00-${randomBytes(16).toString('hex')}-${randomBytes(8).toString('hex')}-01`,
  }
}
