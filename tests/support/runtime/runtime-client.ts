/*
 * Starts the runtime as a child process and exchanges JSON messages with it, one to a line. Each
 * line read is stored in `messages`; an answer also settles the pending request with its id, while
 * notifications and the runtime's own requests wait there until `take` hands them out. `arrival`
 * wakes the waiting takers at each new message. The first failure, be it a bad line or the end of
 * the process, is kept and rejects what is pending and what is asked later. `initialize` has to
 * come before other requests, which `start` sees to.
 */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { resolve } from 'node:path'
import { createInterface } from 'node:readline'
import type {
  ItemEntry,
  NotificationMethod,
  Notifications,
  RequestMethod,
  RequestParams,
  RequestResult,
  ServerRequest,
  ServerRequestMethod,
} from '../../../common/runtime/index.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { type Deferred, deferred } from '../../../lib/pure/waiting/deferred.ts'

export const runtimeProgram = resolve('resources/runtime/bin/virelo-runtime')

export interface Launch {
  home: string
  /** The `-c` lines. */
  lines?: string[]
  env?: Record<string, string>
  /** A program, with its arguments, that starts the runtime in its turn. */
  launcher?: string[]
  /** Sees every message, those to the runtime as '>' and those from it as '<'. */
  watch?: (direction: '>' | '<', message: Message) => void
}

/**
 * One shape for all traffic: a `method` with an `id` is a request, a `method` alone is a
 * notification, and a message without a `method` is an answer.
 */
export interface Message {
  id?: number | string | null
  method?: string
  params?: unknown
  result?: unknown
  error?: { code: number; message: string }
}

class RuntimeRefusal extends Error {
  constructor(
    readonly code: number,
    message: string,
  ) {
    super(message)
  }
}

/** Drives the built runtime over its standard streams, and is as strict about its lines as the desktop. */
export class RuntimeClient {
  /** All that the runtime wrote, in order. */
  readonly messages: Message[] = []
  /** Resolves with the exit code once the streams have closed too. */
  readonly ended: Promise<number | null>
  readonly child: ChildProcessWithoutNullStreams
  private readonly pending = new Map<Message['id'], Deferred<unknown>>()
  /**
   * Marks what `take` has handed out. The messages themselves stay in `messages`, so `all` still
   * finds them.
   */
  private readonly taken = new WeakSet<Message>()
  private readonly watch: Launch['watch']
  private arrival = deferred()
  private lastId = 0
  private failure: Error | undefined

  constructor({ home, lines = [], env = {}, launcher = [], watch }: Launch) {
    this.watch = watch
    // The launcher goes in front of the runtime's own command line: `['a', 'b']` runs `a` with
    // `b`, the runtime's path, `app-server` and `--stdio`. Without one, the runtime itself is the
    // program.
    const [program = runtimeProgram, ...args] = [...launcher, runtimeProgram, 'app-server', '--stdio']
    // The environment is built afresh, so of the test process's variables only PATH gets through
    // unless `env` adds more. Entries in `env` win over the three set here.
    this.child = spawn(program, [...args, ...lines.flatMap(line => ['-c', line])], {
      env: { PATH: process.env.PATH, HOME: home, DIVUR_HOME: home, ...env },
      detached: true,
    })
    // Several runtimes may share this stderr, so the end of one must not close it.
    this.child.stderr.pipe(process.stderr, { end: false })
    // Writing to a killed process fails, and its end is reported below.
    this.child.stdin.on('error', () => {})
    this.readLines()
    // A normal exit counts as a failure too, or requests without an answer would wait forever. The
    // code is null when a signal ended the process.
    this.ended = once(this.child, 'close').then(([code]) => {
      this.fail(new Error('The runtime has ended'))
      return code
    })
  }

  static async start(launch: Launch): Promise<RuntimeClient> {
    const client = new RuntimeClient(launch)
    await client.initialize()
    return client
  }

  get pid(): number {
    return this.child.pid ?? Number.NaN
  }

  async initialize(): Promise<void> {
    const clientInfo = { name: 'virelo_desktop', title: 'Virelo Desktop', version: '0.1.0' }
    await this.request('initialize', { clientInfo, capabilities: { experimentalApi: true } })
    this.send({ method: 'initialized', params: {} })
  }

  request<Method extends RequestMethod>(method: Method, params: RequestParams<Method>) {
    return this.requestUnchecked(method, params) as Promise<RequestResult<Method>>
  }

  /**
   * The entry is in `pending` before the message is sent, so the answer finds it. After a failure
   * nothing would settle a new entry, hence the early rejection.
   */
  requestUnchecked(method: string, params: unknown): Promise<unknown> {
    if (this.failure) return Promise.reject(this.failure)
    const answer = deferred<unknown>()
    this.pending.set(++this.lastId, answer)
    this.send({ id: this.lastId, method, params })
    return answer.promise
  }

  send(message: Message): void {
    this.watch?.('>', message)
    this.child.stdin.write(`${JSON.stringify(message)}\n`)
  }

  /** The parameters of every such notification so far. */
  all<Method extends NotificationMethod>(method: Method): Notifications[Method][] {
    return this.messages.flatMap(message =>
      message.method === method ? [message.params as Notifications[Method]] : [],
    )
  }

  /** The first such notification that no earlier call took, whether it has come already or not. */
  async next<Method extends NotificationMethod>(
    method: Method,
    matches: (params: Notifications[Method]) => boolean = () => true,
  ): Promise<Notifications[Method]> {
    const message = await this.take(each => each.method === method && matches(each.params as Notifications[Method]))
    return message.params as Notifications[Method]
  }

  async nextRequest<Method extends ServerRequestMethod>(method: Method) {
    const request = (await this.take(message => message.method === method)) as ServerRequest<Method>
    return {
      id: request.id,
      params: request.params as ServerRequest<Method>['params'],
      // Both replies carry the runtime's own id back, and nothing is sent until the caller picks
      // one.
      answer: (result: unknown) => this.send({ id: request.id, result }),
      refuse: (code: number, message: string) => this.send({ id: request.id, error: { code, message } }),
    }
  }

  /**
   * Searches from the first message at each call, so one that an earlier matcher passed over can
   * still be found. A failure is thrown only when the stored messages are used up, so what came
   * before the end can still be taken. No await lies between the check and the mark, so two
   * waiting callers cannot get the same message.
   */
  async take(matches: (message: Message) => boolean): Promise<Message> {
    for (let index = 0; ; index++) {
      while (index === this.messages.length) {
        if (this.failure) throw this.failure
        await this.arrival.promise
      }
      const message = this.messages[index]
      if (!message || this.taken.has(message) || !matches(message)) continue
      this.taken.add(message)
      return message
    }
  }

  /** A thread's whole history, the oldest first. */
  async history(threadId: string): Promise<ItemEntry[]> {
    const entries: ItemEntry[] = []
    let cursor: string | null = null
    // Pages hold up to 100 entries, so 250 entries in full pages take three requests.
    do {
      const params: RequestParams<'thread/items/list'> = { threadId, cursor, limit: 100, sortDirection: 'asc' }
      const page = await this.request('thread/items/list', params)
      entries.push(...page.data)
      cursor = page.nextCursor
    } while (cursor)
    return entries
  }

  /** As the desktop does it. */
  stop(): Promise<number | null> {
    this.child.stdin.end()
    this.child.kill('SIGTERM')
    return this.ended
  }

  /** The process alone, as a crash would. */
  kill(): Promise<number | null> {
    this.child.kill('SIGKILL')
    return this.ended
  }

  private readLines(): void {
    createInterface({ input: this.child.stdout }).on('line', line => {
      try {
        // Counts bytes, not characters: a Chinese character is one in `length` but three in UTF-8.
        if (Buffer.byteLength(line) > 8 * MiB) throw new Error('The runtime wrote a line of more than 8 MiB')
        this.receive(JSON.parse(line))
      } catch (error) {
        this.fail(new Error('The runtime broke the framing', { cause: error }))
      }
    })
  }

  private receive(message: Message): void {
    this.watch?.('<', message)
    this.messages.push(message)
    // The runtime numbers its own requests, so an id alone does not make an answer. An answer with
    // an unknown id is stored but settles nothing.
    if (!message.method) {
      const answer = this.pending.get(message.id)
      this.pending.delete(message.id)
      if (message.error) answer?.reject(new RuntimeRefusal(message.error.code, message.error.message))
      else answer?.resolve(message.result)
    }
    // Wakes those who wait now, then puts a fresh promise in place for the next message. The
    // message is already stored, so they find it on waking.
    this.arrival.resolve()
    this.arrival = deferred()
  }

  private fail(error: Error): void {
    // Keeps the first cause, so the end of the process does not hide a framing error that came
    // before it.
    this.failure ??= error
    for (const answer of this.pending.values()) answer.reject(this.failure)
    this.pending.clear()
    this.arrival.resolve()
  }
}
