// No model is asked.

import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { emptyDesktopState } from '../../../main/sessions/state/desktop-state.ts'
import { openProfile } from '../../crashes/profile-services.ts'
import { durationMs, type Figure, median } from '../measuring/figure.ts'
import { accountKey, accountsFolder, openSessionManager } from '../measuring/session-manager.ts'
import { storeSessions } from './stored-sessions.ts'

type Account = Awaited<ReturnType<typeof anAccount>>

const serviceOrigin = 'http://127.0.0.1:9'
/**
 * An odd number, so that a median is one of the samples and not a mean of two.
 */
const rounds = 9

/**
 * Compares an empty account, one with a single session and one with 200 × 10 = 2,000, each with
 * its own folder and manager. The first two figures set the full account against a smaller one;
 * the last two measure the full one by itself.
 */
export async function* withManySessions(): AsyncIterable<Figure> {
  // On macOS the temporary folder lies behind a symbolic link; resolving it first gives every path
  // below its real form.
  const root = await realpath(await mkdtemp(join(tmpdir(), 'virelo-')))
  const accounts = [
    await anAccount(join(root, 'empty'), { projects: 0, sessionsEach: 0 }),
    await anAccount(join(root, 'alone'), { projects: 1, sessionsEach: 1 }),
    await anAccount(join(root, 'full'), { projects: 200, sessionsEach: 10 }),
  ] as const
  const [empty, alone, full] = accounts
  try {
    const [emptyMs, fullMs] = await inTurns(timeLoading, empty, full)
    yield {
      name: 'ready with 2,000 sessions, later than with none',
      value: fullMs - emptyMs,
      unit: 'ms',
      goal: { atMost: 600 },
    }

    const [aloneMs, amongMs] = await inTurns(timeOpening, alone, full)
    const name = `opening one of them, against the ${Math.round(aloneMs)} ms that it takes alone`
    // A ratio and not a difference: 50 ms alone and 55 ms among the others give 1.1, which is
    // within the goal.
    yield { name, value: amongMs / aloneMs, unit: 'times', goal: { atMost: 1.2 } }

    // Untimed. The two figures below are taken with the full account loaded and a session opened.
    await timeOpening(full)
    const { manager } = full
    const saveMs = await longestStretchMs(() =>
      manager.recordBrowserRecent(accountKey, { url: serviceOrigin, title: '' }),
    )
    yield { name: 'a save holds the main thread', value: saveMs, unit: 'ms', goal: { atMost: 20 } }
    const listMs = await longestStretchMs(() => manager.taskStatus(accountKey))
    yield { name: 'listing their tasks holds it', value: listMs, unit: 'ms', goal: { atMost: 50 } }
  } finally {
    // The managers go first, because their data lies in the folder that is then removed.
    for (const { manager } of accounts) await manager.shutDown()
    await rm(root, { recursive: true })
  }
}

/**
 * Writes an account to disk and then opens a manager on it. The state is encrypted after
 * `storeSessions` has had `data` in hand, so what that puts there is saved too, and the file is in
 * place before the manager exists.
 */
async function anAccount(root: string, counts: Parameters<typeof storeSessions>[1]) {
  const userData = join(root, 'user-data')
  const folder = join(root, 'project')
  const home = join(accountsFolder(userData), accountKey)
  await Promise.all([home, folder].map(path => mkdir(path, { recursive: true })))
  const { sealer } = await openProfile(userData)
  const data = { ...emptyDesktopState(), migrated: true }
  const sessions = await storeSessions({ home, folder, data }, counts)
  await writeFile(join(home, 'desktop-state.encrypted'), await sealer.encrypt(JSON.stringify(data)))
  return { manager: openSessionManager({ userData, sealer, serviceOrigin, apiKey: 'none' }), sessions }
}

/** Alternates between the two, so that a busy moment of the machine costs both. Returns their medians. */
async function inTurns(time: (account: Account) => Promise<number>, one: Account, other: Account) {
  const samples: [number[], number[]] = [[], []]
  for (let round = 0; round < rounds; round++) {
    samples[0].push(await time(one))
    samples[1].push(await time(other))
  }
  return [median(samples[0]), median(samples[1])] as const
}

/**
 * Closing happens before the clock starts, so the sample holds just the `homeSnapshot` that
 * follows it.
 */
async function timeLoading({ manager }: Account): Promise<number> {
  await manager.close()
  return durationMs(() => manager.action({ kind: 'homeSnapshot' }))
}

/**
 * Loads the account anew each time and picks a session at random, so the rounds seldom open the
 * same one of the 2,000. Neither the loading nor the pause is in the sample.
 */
async function timeOpening(account: Account): Promise<number> {
  const { manager, sessions } = account
  const { id = '', projectId } = sessions[Math.floor(Math.random() * sessions.length)] ?? {}
  await timeLoading(account)
  // As long as a person takes to choose one.
  await sleep(300)
  return durationMs(async () => {
    const { state } = await manager.action({ kind: 'sessionOpen', id, projectId })
    // Without this, an opening that returned too little would pass for a fast one.
    if (state?.items.length !== 20) throw new Error('The session has not opened whole')
  })
}

/** The median of several runs. */
async function longestStretchMs(work: () => Promise<unknown>): Promise<number> {
  const samples = []
  for (let round = 0; round < rounds; round++) {
    // A new monitor for each round, so that its maximum belongs to that round alone.
    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    // The monitor works by a timer on this same thread. It has to be ticking before the work
    // begins, and needs a turn afterwards to notice how long it was held up.
    await sleep(20)
    await work()
    await sleep(20)
    delays.disable()
    // The monitor counts in nanoseconds: 12,000,000 become 12 ms.
    samples.push(delays.max / 1e6)
  }
  return median(samples)
}
