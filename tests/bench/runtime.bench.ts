/*
 * Runs six measurements of the agent runtime in turn and yields the figures of each as soon as it
 * ends. They share one model server and one temporary root, but each has a home and a project
 * folder of its own, so threads stored by one can't slow another. Those that time or weigh the
 * runtime go through `withRuntime`, which starts a client, waits for its handshake and stops it
 * afterwards. The last two hand their folders to a trial and count the faults it returns.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { gatewayLaunch } from '../support/runtime/desktop-launch.ts'
import { runKillTrial } from '../support/runtime/kill-trial.ts'
import { writeOldConversation } from '../support/runtime/old-conversation.ts'
import { RuntimeClient } from '../support/runtime/runtime-client.ts'
import { runSharedHomeTrial } from '../support/runtime/shared-home-trial.ts'
import { TestModel, textDelta } from '../support/runtime/test-model.ts'
import { TestThread } from '../support/runtime/test-thread.ts'
import { durationMs, type Figure, median } from './measuring/figure.ts'
import { processMemoryMb } from './measuring/process-costs.ts'

interface Place {
  home: string
  cwd: string
  model: TestModel
}

export default async function* bench(): AsyncIterable<Figure> {
  const root = await mkdtemp(join(tmpdir(), 'virelo-bench-'))
  const model = await TestModel.start()
  try {
    for (const measure of [start, firstToken, oldConversation, idleMemory, randomKills, sharedHome]) {
      // The folder is named after the function, so two measurements of the same name would share a
      // home. Only the project folder is made here, and with it the parent of the home.
      const home = join(root, measure.name, 'home')
      const cwd = join(root, measure.name, 'project')
      await mkdir(cwd, { recursive: true })
      yield* await measure({ home, cwd, model })
    }
  } finally {
    model.close()
    await rm(root, { recursive: true, force: true })
  }
}

async function withRuntime<Result>({ home, model }: Place, work: (client: RuntimeClient) => Promise<Result>) {
  const client = new RuntimeClient({ home, ...gatewayLaunch(model) })
  try {
    // The handshake is inside the `try`, so a client that fails to initialize is stopped too.
    await client.initialize()
    return await work(client)
  } finally {
    await client.stop()
  }
}

async function start(place: Place): Promise<Figure[]> {
  const samples = { bare: [] as number[], handshake: [] as number[], firstList: [] as number[] }
  for (let round = 0; round < 21; round++) {
    // The yardstick is a Node.js that does nothing, timed from spawning to exit in an empty
    // environment. Dividing by it takes much of the machine's own speed out of the figure: 100 ms
    // against 40 gives 2.5, which just meets the goal.
    samples.bare.push(await durationMs(() => once(spawn(process.execPath, ['-e', '0'], { env: {} }), 'exit')))
    // Taken before the client exists, so both samples include the start of the process, and the
    // first list includes the handshake as well.
    const startedAt = performance.now()
    await withRuntime(place, async client => {
      samples.handshake.push(performance.now() - startedAt)
      await client.request('thread/list', { limit: 1 })
      samples.firstList.push(performance.now() - startedAt)
    })
  }
  const times = median(samples.handshake) / median(samples.bare)
  return [
    { name: 'start to answered initialize', value: times, unit: 'times a bare Node.js', goal: { atMost: 2.5 } },
    {
      name: 'start to the first list of threads',
      value: median(samples.firstList),
      unit: 'ms',
      goal: { atMost: 1000 },
    },
  ]
}

/** Model and client live in this process, so one clock times both ends. */
async function firstToken(place: Place): Promise<Figure[]> {
  // Relies on the script's steps running in the order listed: the clock is read right before the
  // text goes out, and the last step holds the answer open until the client has that text. The end
  // of the answer therefore can't fall into the measured time.
  async function measure(thread: TestThread): Promise<number> {
    let sentAt = 0
    const arrived = deferred()
    place.model.script([
      ({ send }) => send({ type: 'response.created' }),
      () => delay(100),
      () => (sentAt = performance.now()),
      textDelta('First'),
      () => arrived.promise,
    ])
    const turnId = await thread.send('Hello')
    // Filtered by turn, because the same thread is measured several times and a delta of an
    // earlier turn would give a wrong time.
    await thread.client.next('item/agentMessage/delta', delta => delta.turnId === turnId)
    const tookMs = performance.now() - sentAt
    // Must come before the wait for the end, since the script's last step waits for this promise.
    arrived.resolve()
    await thread.end()
    return tookMs
  }

  const samples = { first: [] as number[], later: [] as number[] }
  // Each of the nine processes gives one first sample and three later ones, so the medians are
  // over 9 and 27.
  for (let round = 0; round < 9; round++) {
    await withRuntime(place, async client => {
      const thread = await TestThread.start(client, { cwd: place.cwd })
      samples.first.push(await measure(thread))
      for (let turn = 0; turn < 3; turn++) samples.later.push(await measure(thread))
    })
  }
  return [
    { name: 'first token, first turn of a process', value: median(samples.first), unit: 'ms', goal: { atMost: 5 } },
    { name: 'first token, later turns', value: median(samples.later), unit: 'ms', goal: { atMost: 5 } },
  ]
}

async function oldConversation(place: Place): Promise<Figure[]> {
  const long = await writeOldConversation(place)
  const short = await writeOldConversation({ ...place, turns: 2 })
  return withRuntime(place, async client => {
    // Asks for the thread without its turns, for a first page of one turn and for the newest 30
    // items. The amount requested doesn't depend on the length of the thread, which is why long
    // and short may differ by no more than a fifth.
    async function open(threadId: string): Promise<void> {
      await client.request('thread/read', { threadId })
      await client.request('thread/resume', { threadId, excludeTurns: true, initialTurnsPage: { limit: 1 } })
      await client.request('thread/items/list', { threadId, limit: 30, sortDirection: 'desc' })
    }

    // As when a session is opened: the first read of a new process, without any warming up.
    await open(long)
    // Taken once, not as a median, and before the rounds below have read the thread again and
    // again.
    const allMs = await durationMs(() => client.history(long))
    const samples = { long: [] as number[], short: [] as number[] }
    // Long and short alternate, so a slow spell of the machine hits both. The opening above isn't
    // among the samples.
    for (let round = 0; round < 101; round++) {
      samples.long.push(await durationMs(() => open(long)))
      samples.short.push(await durationMs(() => open(short)))
    }
    const times = median(samples.long) / median(samples.short)
    return [
      { name: 'opening 5,000 items', value: times, unit: 'times opening 50', goal: { atMost: 1.2 } },
      { name: 'all 5,000 items in pages of 100', value: allMs, unit: 'ms', goal: { atMost: 300 } },
    ]
  })
}

async function residentMegabytes(pid: number | undefined): Promise<number> {
  // Gives the process two seconds to settle after its start or its last turn.
  await delay(2000)
  return processMemoryMb(pid, 'VmRSS')
}

async function idleMemory(place: Place): Promise<Figure[]> {
  // Reading from stdin keeps this process alive while it is measured. Closing stdin further down
  // lets it exit.
  const node = spawn(process.execPath, ['-e', 'process.stdin.resume()'], { env: {} })
  const bare = await residentMegabytes(node.pid)
  node.stdin.end()
  return withRuntime(place, async client => {
    // The bare process is subtracted, so 100 MB resident against 45 is reported as 55.
    const figure = async (name: string): Promise<Figure> => ({
      name,
      value: (await residentMegabytes(client.pid)) - bare,
      unit: 'MB above a bare Node.js',
      goal: { atMost: 60 },
    })
    const thread = await TestThread.start(client, { cwd: place.cwd })
    // Has to be awaited before the turn runs, or the turn's memory would be in both figures.
    const before = await figure('idle with a thread')
    await thread.run('Hello')
    return [before, await figure('idle after a turn')]
  })
}

async function randomKills({ home, cwd }: Place): Promise<Figure[]> {
  const { faults, kills, cutCommands } = await runKillTrial({ home, cwd, kills: 300, lanes: 6 })
  // The figure holds only the number of faults, so what they were goes to stderr. One is enough to
  // miss the goal.
  for (const fault of faults) console.error(fault)
  const name = `${kills} kills, 300 inside a turn, ${cutCommands} with a command running`
  return [{ name, value: faults.length, unit: 'faults', goal: { atMost: 0 } }]
}

async function sharedHome({ home, cwd }: Place): Promise<Figure[]> {
  const endsAt = performance.now() + 60_000
  const { rounds, faults, longestWaitMs } = await runSharedHomeTrial({
    home,
    cwd,
    // Turns false after 60 seconds and stays so. The clock starts before the trial does, so its
    // preparation counts towards the minute.
    goesOn: () => performance.now() < endsAt,
  })
  for (const fault of faults) console.error(fault)
  return [
    {
      name: `two processes on one home for a minute, ${rounds} turns and copies`,
      value: faults.length,
      unit: 'faults',
      goal: { atMost: 0 },
    },
    { name: 'longest wait in that minute', value: longestWaitMs, unit: 'ms', goal: { atMost: 1000 } },
  ]
}
