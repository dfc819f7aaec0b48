/*
 * Runs several lanes at once on one home, each taking a single thread through a series of runtimes
 * that are killed at random moments. Every new runtime first opens the thread and compares what is
 * stored with what earlier clients were told, and then works until the next kill. The lanes write
 * to one shared result, and when all have finished, both databases are checked for integrity.
 * Faults are collected instead of thrown, so the caller has to look at the list.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import type { RuntimeItem } from '../../../common/runtime/index.ts'
import { seededRandom } from '../random.ts'
import { gatewayLaunch } from './desktop-launch.ts'
import { query, readRollout } from './home-files.ts'
import { RuntimeClient } from './runtime-client.ts'
import { newSleeper } from './sleeper.ts'
import { call, type ModelRequest, type Step, say, TestModel, textsOf, think } from './test-model.ts'
import { TestThread, textInput } from './test-thread.ts'

/** About as many as a whole turn sends. */
const messagesPerTurn = 36
const childrenGoneWithinMs = 20_000

interface Trial {
  home: string
  cwd: string
  /** Kills inside a turn. Those that come just before or after one are checked too, but not counted. */
  kills: number
  /** So many sessions work on the home at once, every second one outside the sandbox. */
  lanes: number
}

interface TrialResult {
  faults: string[]
  /**
   * Counts every kill, also those outside a turn, so it can be higher than the number asked for.
   */
  kills: number
  /** How many of all kills found a command running: without any, the trial says nothing of children. */
  cutCommands: number
}

/** Kills runtimes at random moments of their turns, and checks in each next one what the last left behind. */
export async function runKillTrial({ home, cwd, kills, lanes }: Trial): Promise<TrialResult> {
  const result: TrialResult = { faults: [], kills: 0, cutCommands: 0 }
  // Rounding up gives each lane the same share and never too few in all: 10 kills on 4 lanes make
  // 3 each, so 12.
  await Promise.all(
    Array.from({ length: lanes }, (_, lane) => new Lane(home, cwd, lane, result).run(Math.ceil(kills / lanes))),
  )
  for (const file of ['state', 'history'] as const) {
    const verdict = query(home, file, 'PRAGMA integrity_check')
    if (!isDeepStrictEqual(verdict, [{ integrity_check: 'ok' }])) result.faults.push(JSON.stringify(verdict))
  }
  return result
}

class Lane {
  private readonly sleeper = newSleeper()
  private readonly random: () => number
  /**
   * Items by id, as the clients of all earlier lives last heard of them. It is never emptied, so
   * an old item is compared again in each life.
   */
  private readonly told = new Map<string, RuntimeItem>()
  /** The message whose answer the kill may have swallowed. Its text is its id. */
  private unconfirmed: string | undefined
  private threadId: string | undefined
  private cutTurns = 0

  constructor(
    private readonly home: string,
    private readonly cwd: string,
    private readonly lane: number,
    private readonly result: TrialResult,
  ) {
    // Each lane draws a sequence of its own, lane 0 from seed 1. The moment of a kill still
    // depends on how fast the messages arrive.
    this.random = seededRandom(lane + 1)
  }

  async run(kills: number): Promise<void> {
    const model = await TestModel.start()
    model.otherwise = request => this.answer(request)
    let client: RuntimeClient | undefined
    try {
      // The check comes before the way out, so what the last kill left behind is examined too: 2
      // counted kills take at least 3 runtimes.
      for (let life = 0; ; life++) {
        client = await RuntimeClient.start({ home: this.home, ...gatewayLaunch(model) })
        const thread = await this.open(client)
        await this.check(thread)
        if (this.cutTurns === kills) break
        await this.workAndDie(thread, life)
      }
    } finally {
      await client?.stop()
      model.close()
      this.sleeper.killAll()
    }
  }

  /**
   * Chooses the step by the tool results since the last user message: none starts the sleepers,
   * one runs a short command, more end the turn. A steering message therefore starts the sequence
   * again. Messages are random ids, so two equal texts mean that one was delivered twice.
   */
  private answer(request: ModelRequest): Step[] {
    const messages = textsOf(request, 'user').filter(text => !text.startsWith('<runtime_note>'))
    if (new Set(messages).size < messages.length) this.fault('the model heard a message twice')
    const { input } = request.body
    const results = input.slice(input.findLastIndex(item => item.role === 'user')).filter(item => item.output).length
    const { command } = this.sleeper
    if (results === 0) {
      // `setsid` gives one of the two sleepers a session of its own, so ending only the command's
      // process group would miss it.
      return [
        think('Plan.'),
        say('Starting', '.'),
        call('run_command', { command: `setsid ${command} & ${command}`, wait_ms: 60 }),
      ]
    }
    if (results === 1) return [say('Next', '.'), call('run_command', { command: 'seq 2000; sleep 0.02; seq 5' })]
    return [think('Sum up.'), say('All ', 'done.')]
  }

  private async open(client: RuntimeClient): Promise<TestThread> {
    if (this.threadId) return new TestThread(client, this.threadId).resumeIn(client)
    const sandbox = this.lane % 2 === 0 ? 'workspace-write' : 'danger-full-access'
    const thread = await TestThread.start(client, { cwd: this.cwd, sandbox, approvalPolicy: 'never' })
    this.threadId = thread.id
    // A thread without a turn can't be resumed.
    await thread.run(randomUUID())
    // The first turn starts sleepers as well, and the check that follows would report any that are
    // still there.
    await client.request('thread/backgroundTerminals/clean', { threadId: thread.id })
    return thread
  }

  private async check(thread: TestThread): Promise<void> {
    const items = await thread.items()
    const stored = new Map(items.map(item => [item.id, item]))
    for (const [id, item] of this.told) {
      // An item last heard of as in progress only has to exist, since the kill may have changed
      // how it ended. Any other must be stored exactly as the client was told.
      if (!stored.has(id)) this.fault(`a ${item.type} that the client was told of is missing`)
      else if (item.status !== 'inProgress' && !isDeepStrictEqual(stored.get(id), item)) {
        this.fault(`a ${item.type} changed`)
      }
    }
    const messageIds = items.flatMap(item => (item.type === 'userMessage' ? [item.clientId] : []))
    if (new Set(messageIds).size < messageIds.length) this.fault('a message stands twice')
    if ([...items, ...(await thread.turns())].some(({ status }) => status === 'inProgress')) {
      this.fault('something still runs')
    }
    if (this.unconfirmed) {
      const receipt = await thread.client.request('turn/receipt', {
        threadId: thread.id,
        clientUserMessageId: this.unconfirmed,
      })
      // A receipt other than `rejected` must go with a stored message, and `rejected` with a
      // missing one. A rejected message that is stored gives `false !== true`, which is a fault.
      if ((receipt.state !== 'rejected') !== messageIds.includes(this.unconfirmed)) this.fault('a receipt is wrong')
    }
    this.checkRollout((await thread.read()).path, items)
    // Children may need a moment to go, so this looks again every 20 ms, at most 1000 times.
    for (let waitedMs = 0; this.sleeper.count() > 0 && waitedMs < childrenGoneWithinMs; waitedMs += 20) await delay(20)
    if (this.sleeper.count() > 0) this.fault("a command's children are still there")
  }

  private checkRollout(path: string, items: RuntimeItem[]): void {
    const written = new Set(readRollout(path).map(line => line.payload.item?.id))
    if (items.some(item => !written.has(item.id))) this.fault('the rollout lacks an item')
  }

  private async workAndDie(thread: TestThread, generation: number): Promise<void> {
    const { client } = thread
    const last = (await thread.turns()).at(-1)
    // Picks a message count from 0 to 35 beyond what this client has seen: after 50 messages, a
    // draw of 0.5 gives 50 + 18 = 68.
    const killAt = client.messages.length + Math.floor(this.random() * messagesPerTurn)
    const endsBefore = client.all('turn/completed').length
    const work =
      last?.status === 'interrupted' && this.random() < 0.3
        ? client.request('turn/recover', {
            threadId: thread.id,
            turnId: last.id,
            generation,
            action: 'resumeAfterStop',
          })
        : this.sendMessages(thread)
    // Whether it was answered is what the kill decides.
    work.catch(() => {})

    // A turn may end before the chosen count is reached, and without the second condition the wait
    // could then go on with no more messages to come.
    await client.take(() => client.messages.length >= killAt || client.all('turn/completed').length > endsBefore)
    await delay(this.random() * 4)
    // Counted before the kill, which may take the sleepers with it.
    if (this.sleeper.count() > 0) this.result.cutCommands++
    await client.kill()
    if (client.all('turn/started').length > client.all('turn/completed').length) this.cutTurns++
    this.result.kills++
    // Completed items come second, so that they replace their started form under the same id.
    for (const method of ['item/started', 'item/completed'] as const) {
      for (const { item } of client.all(method)) this.told.set(item.id, item)
    }
  }

  /** As the desktop does, it sends a message that it got no answer to again under the same id. */
  private async sendMessages(thread: TestThread): Promise<void> {
    this.unconfirmed ??= randomUUID()
    const expectedTurnId = await thread.send(this.unconfirmed, { clientUserMessageId: this.unconfirmed })
    const id = randomUUID()
    // The first message has its answer by now, so the steering message becomes the one in doubt.
    // Its id is noted before the request goes out, because a kill may cut off the wait, and the
    // next life must know what to ask about and send again.
    this.unconfirmed = id
    const steer = { threadId: thread.id, expectedTurnId, clientUserMessageId: id, input: textInput(id) }
    await thread.client.request('turn/steer', steer)
    // Now and then the desktop itself dies before it has noted the answer.
    if (this.random() < 0.9) this.unconfirmed = undefined
  }

  private fault(text: string): void {
    this.result.faults.push(`lane ${this.lane}: ${text}`)
  }
}
