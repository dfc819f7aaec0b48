/*
 * Plays a desktop program against a services program, queues ten messages through a `PatientUser`
 * and kills processes while the turns run. `run` owns the temporary folder and the time limit,
 * `play` holds the order of events, and the clean-up follows on success and on failure alike. Two
 * fields join the parts that run side by side: reports from the services fill `seenByModel`, the
 * end of delivery sets `isDelivered`, and `killAtRandom` reads both to choose its moment. In the
 * end the window and the model must both have the messages once and in order.
 */
import { deepEqual } from 'node:assert/strict'
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { newId } from '../../lib/pure/clock.ts'
import { unlessAborted } from '../../lib/waiting/unless-aborted.ts'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { processesNaming } from '../support/machine/processes.ts'
import { seededRandom } from '../support/random.ts'
import { PatientUser } from './patient-user.ts'

export const victims = ['main', 'runtime', 'services'] as const
export type Victim = (typeof victims)[number]

export interface KillTrialDependencies {
  programs: { desktop: string; services: string }
  seed: number
  kills: number
}

/**
 * The constructor finds these texts in a model request by the pattern `message-\d+`, so the two
 * must change together.
 */
const queued = Array.from({ length: 10 }, (_, index) => `message-${index + 1}`)
/** A kill may end the tenth turn before it has asked the model, so one more message follows in peace. */
const followUp = 'message-11'
/** About one send with its turn, and a recovery's first wait with its check. */
const turnMs = 200
const recoveryMs = 2600
/** Longer than a recovery may take before it gives up. */
const limitMs = 280_000

/** Ten queued messages in one session, with kills among them. The seed fixes the victims and the waits. */
export class KillTrial {
  private readonly story: string[] = []
  private readonly killed: Victim[] = []
  private readonly startedAt = performance.now()
  private readonly end = new AbortController()
  private readonly desktop
  private readonly services
  private readonly user
  private folder = ''
  private origin = ''
  /**
   * Replaced, not extended, by each reported model request. The final comparison therefore needs
   * one request that holds the whole history, and a message sent twice would stand in it twice.
   */
  private seenByModel: string[] = []
  private isDelivered = false

  constructor(private readonly dependencies: KillTrialDependencies) {
    this.desktop = new KillableProgram(dependencies.programs.desktop)
    this.services = new KillableProgram(dependencies.programs.services, ({ modelRequest }) => {
      if (modelRequest) this.seenByModel = modelRequest.match(/message-\d+/g) ?? []
    })
    this.user = new PatientUser(this.desktop, line => this.note(line))
  }

  /** Returns the kills that fell while there was work left. */
  async run(): Promise<Victim[]> {
    this.folder = await mkdtemp(join(tmpdir(), 'virelo-kills-'))
    const limit = setTimeout(() => this.end.abort(new Error('Out of time')), limitMs)
    try {
      await unlessAborted(this.play(), this.end.signal)
      return this.killed
    } catch (cause) {
      throw new Error(this.report(), { cause })
    } finally {
      clearTimeout(limit)
      // Comes before the kills below: it ends the pauses of a `play` that is still going and stops
      // a running `kill` from starting its program again.
      this.end.abort()
      await Promise.all([this.desktop.kill(), this.services.kill()])
      await this.killRuntimes()
      await rm(this.folder, { recursive: true, force: true, maxRetries: 5 })
    }
  }

  private async play(): Promise<void> {
    const { user } = this
    const { signal } = this.end
    await this.setUp()
    for (const text of queued) await user.write(text, signal)
    // Services started on port 0 hold their first turn until the parent sends something. By now
    // all ten texts have left the composer, so nine wait behind the first.
    this.services.tell({})
    const delivery = user.seeThrough(signal).then(() => {
      this.isDelivered = true
    })
    await Promise.all([delivery, this.killAtRandom()])

    // A last kill may still have been under way when the delivery ended, so the user looks again
    // before writing on.
    await user.seeThrough(signal)
    await user.write(followUp, signal)
    await user.seeThrough(signal)
    const all = [...queued, followUp]
    deepEqual(this.shownMessages(), all)
    deepEqual(this.seenByModel, all)

    // This kill is not counted. It shows whether a restarted desktop still lists the whole
    // history.
    await this.kill('main')
    await user.seeThrough(signal)
    deepEqual(this.shownMessages(), all)
  }

  private async setUp(): Promise<void> {
    const { origin, phone, password } = await this.startServices('0')
    // Port 0 lets the system choose a free port. The origin is kept so that restarted services
    // take the same port and the desktop still finds them.
    this.origin = origin
    await this.startDesktop()
    await this.user.ask('vrd:login', { phone, password })
    const path = await this.user.ask<string>('vrd:choose-project-directory')
    await this.user.act({ kind: 'projectCreate', path, key: newId() })
  }

  /** Each kill waits for a message of its own. One whose message has passed falls into the recovery from the last. */
  private async killAtRandom(): Promise<void> {
    const pause = (ms: number) => sleep(ms, undefined, { signal: this.end.signal })
    const random = seededRandom(this.dependencies.seed)
    const below = (limit: number) => Math.floor(random() * limit)
    // Message numbers from 1 to 9, sorted, with repeats allowed. Draws of 0.5, 0.1 and 0.5 give 5,
    // 1 and 5, so the places are 1, 5 and 5.
    const places = Array.from({ length: this.dependencies.kills }, () => 1 + below(9)).sort((a, b) => a - b)
    for (const [index, place] of places.entries()) {
      while (this.seenByModel.length < place && !this.isDelivered) await pause(5)
      // With places 1, 5 and 5, the first two kills come less than 200 ms after their message, the
      // third up to 2600 ms after the second.
      await pause(below(place === places[index - 1] ? recoveryMs : turnMs))
      if (this.isDelivered) return
      const victim = victims[below(victims.length)] ?? 'main'
      // A runtime kill that found no process uses up its place but is not counted.
      if (await this.kill(victim)) this.killed.push(victim)
    }
  }

  /** Returns whether the victim was there. */
  private async kill(victim: Victim): Promise<boolean> {
    this.note(`KILL ${victim} at message ${this.seenByModel.length}`)
    if (victim === 'runtime') return this.killRuntimes()
    await (victim === 'main' ? this.desktop : this.services).kill()
    // The trial may have ended during the kill. A program started now would outlive the clean-up.
    this.end.signal.throwIfAborted()
    await (victim === 'main' ? this.startDesktop() : this.startServices(new URL(this.origin).port))
    return true
  }

  private async killRuntimes(): Promise<boolean> {
    // Each trial has a folder of its own, so searching by its path spares the runtimes of trials
    // running side by side.
    const runtimes = await processesNaming(join(this.folder, 'desktop/data'))
    for (const runtime of runtimes) runtime.kill()
    return runtimes.length > 0
  }

  private startServices(port: string) {
    const args = ['--data', join(this.folder, 'services'), '--port', port]
    return this.services.start<{ origin: string; phone: string; password: string }>(args)
  }

  private async startDesktop(): Promise<void> {
    const project = join(this.folder, 'cells')
    await mkdir(project, { recursive: true })
    // A restart passes the same folders, so the new process works on the files that the killed one
    // left.
    await this.desktop.start([join(this.folder, 'desktop'), project], { VRD_TEST_SERVICE_ORIGIN: this.origin })
  }

  private shownMessages() {
    return this.user.lastView?.state?.items.filter(({ type }) => type === 'userMessage').map(({ text }) => text)
  }

  private note(line: string): void {
    // Entries begin with a time, so only their ends are compared. This keeps a user who retries
    // every 30 ms from filling the story with one repeated line.
    if (!this.story.at(-1)?.endsWith(line)) this.story.push(`${Math.round(performance.now() - this.startedAt)} ${line}`)
  }

  private report(): string {
    const { state, composer } = this.user.lastView ?? {}
    const { status, error, recovery } = state ?? {}
    const last = JSON.stringify({ status, error, recovery, paused: composer?.paused, head: composer?.items[0] })
    const heading = `The trial with seed ${this.dependencies.seed} failed:`
    return [heading, ...this.story.slice(0, 60), last, this.desktop.complaints, this.services.complaints].join('\n')
  }
}
