/*
 * Puts load on one home from two runtimes and reports the finished rounds, the faults and the
 * longest wait. Each session repeatedly runs a turn on its own client, then forks the thread,
 * reads the copy and deletes it through the other client. Beside the sessions, one probe for each
 * client times small writes until the sessions are over. All of them add to the one `result`.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as delay } from 'node:timers/promises'
import { gatewayLaunch } from './desktop-launch.ts'
import { RuntimeClient } from './runtime-client.ts'
import { call, say, TestModel, think } from './test-model.ts'
import { TestThread } from './test-thread.ts'

const sessionsPerProcess = 3
const messagesPerAnswer = 20
const probePauseMs = 5

interface Trial {
  home: string
  cwd: string
  /** Asked before every round of every session. */
  goesOn(rounds: number): boolean
}

/**
 * Two runtimes start on one new home at the same moment and write as fast as they can. Any refused request rejects.
 * The database is used synchronously, so a request's round trip is an upper bound of every wait for it.
 */
export async function runSharedHomeTrial({ home, cwd, goesOn }: Trial) {
  const model = await TestModel.start()
  // A request whose last input item carries a tool's output ends the turn. Any other gets 20 pairs
  // of reasoning and message and then a tool call, 41 steps in one answer, and the call's result
  // brings the next request.
  model.otherwise = ({ body }) =>
    body.input.at(-1)?.output
      ? say('Done.')
      : [
          ...Array.from({ length: messagesPerAnswer }, () => [think('Hm.'), say('word '.repeat(200))]).flat(),
          call('update_plan', { plan: [{ step: 'Work', status: 'completed' }] }),
        ]
  const clients = [0, 1].map(() => new RuntimeClient({ home, ...gatewayLaunch(model) }))
  const result = { rounds: 0, faults: [] as string[], longestWaitMs: 0 }

  async function session(client: RuntimeClient, other: RuntimeClient): Promise<void> {
    for (let rounds = 0; goesOn(rounds); rounds++) {
      const { project } = await client.request('project/create', { name: 'Shared', roots: [], idempotencyKey: 'one' })
      const thread = await TestThread.start(client, { cwd, projectId: project.id })
      const { status, error } = await thread.run('Work')
      // A turn that ends badly is noted and the round goes on, whereas a refused request rejects
      // the whole trial.
      if (status !== 'completed') result.faults.push(error?.message ?? status)
      const copy = await other.request('thread/fork', {
        threadId: thread.id,
        operationId: randomUUID(),
        excludeTurns: true,
      })
      const [original, copied] = await Promise.all([thread.items(), new TestThread(client, copy.thread.id).items()])
      if (copied.length !== original.length) result.faults.push('a copy lacks items')
      await other.request('thread/delete', { threadId: copy.thread.id })
      result.rounds++
    }
  }

  async function probe(client: RuntimeClient, isOver: () => boolean): Promise<void> {
    const { id: threadId } = await TestThread.start(client, { cwd })
    while (!isOver()) {
      const start = performance.now()
      await client.request('thread/name/set', { threadId, name: randomUUID() })
      result.longestWaitMs = Math.max(result.longestWaitMs, performance.now() - start)
      await delay(probePauseMs)
    }
  }

  try {
    await Promise.all(clients.map(client => client.initialize()))
    let isOver = false
    // Three sessions for each of two clients make six at once. `1 - index` picks the partner: 0
    // gets 1, and 1 gets 0.
    const sessions = clients.flatMap((client, index) =>
      Array.from({ length: sessionsPerProcess }, () => session(client, clients[1 - index] ?? client)),
    )
    // Set on failure as well, so that the probes do not loop on after a session has rejected.
    const work = Promise.all(sessions).finally(() => {
      isOver = true
    })
    await Promise.all([work, ...clients.map(client => probe(client, () => isOver))])
    return result
  } finally {
    await Promise.all(clients.map(client => client.stop()))
    model.close()
  }
}
