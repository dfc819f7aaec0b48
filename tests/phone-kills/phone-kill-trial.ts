/*
 * Has a phone order operations from a desktop while the main process, its runtimes or the services
 * are killed, then compares each receipt with what really happened. A trial prepares an operation,
 * submits it, kills a victim at a random moment and waits for the receipt, five times over. The
 * effects are counted only after a last restart. The seed fixes the victims, the waits and the
 * order of operations, and a failure reports it together with the story so far.
 */
import { ok } from 'node:assert/strict'
import { mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { processesNaming } from '../support/machine/processes.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { seededRandom } from '../support/random.ts'
import { Phone, type PhoneOperation } from '../support/services/phone.ts'
import { steps, TestServices } from '../support/services.ts'
import { runTrials } from '../support/trials.ts'

/**
 * The main process stands here twice, so it is drawn half of the time and the others a quarter
 * each.
 */
const victims = ['main', 'main', 'runtime', 'services'] as const
const killsPerTrial = 5
/** What a receipt allows of its operation's effects. */
const allowedEffects: Record<string, number[]> = { applied: [1], rejected: [0], uncertain: [0, 1] }

/**
 * An operation together with the way to find out later how often it took effect.
 */
interface Attempt {
  operation: PhoneOperation
  /** About as long as it takes on an idle machine. */
  withinMs: number
  /**
   * Called after the last restart, so it has to look things up afresh and not rely on anything
   * noted earlier.
   */
  countEffects(): Promise<number>
}

/** Kills something in the middle of each of that many operations. Returns the statuses of their receipts. */
export async function killDuringPhoneOperations(scale: { kills: number; sideBySide: number }) {
  // Bundled once, as all trials can run the same program, each on a folder of its own.
  const program = await bundleProgram('tests/queue-kills/doomed-desktop.ts')
  return runTrials(scale, seed => runTrial(program, seed))
}

async function runTrial(program: string, seed: number): Promise<string[]> {
  const services = await TestServices.start()
  const folder = await mkdtemp(join(tmpdir(), 'virelo-phone-kills-'))
  const trial = new PhoneKillTrial(services, new KillableProgram(program), folder)
  try {
    return await trial.play(seed)
  } catch (cause) {
    throw new Error([`The trial with seed ${seed} failed:`, ...trial.story].join('\n'), { cause })
  } finally {
    // The processes have to be gone before their folder is removed, or they could still write into
    // it.
    await trial.end()
    await services.close()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

/**
 * Holds one desktop, one phone and one project through all kills of a trial. The caller runs play
 * once and then end, even if play threw.
 */
class PhoneKillTrial {
  readonly story: string[] = []
  private readonly phone: Phone
  private readonly cells: string
  /**
   * Empty until setUp has made the project; prepare needs it.
   */
  private project_id = ''

  constructor(
    private readonly services: TestServices,
    private readonly desktop: KillableProgram,
    private readonly folder: string,
  ) {
    this.phone = new Phone(services)
    this.cells = join(folder, 'cells')
  }

  async play(seed: number): Promise<string[]> {
    const random = seededRandom(seed)
    await this.setUp()
    const outcomes: { status: string; attempt: Attempt }[] = []
    for (let index = 0; index < killsPerTrial; index++) {
      // The kinds take turns from the seed on: with seed 6, 6 % 4 = 2, so it begins with
      // session.create, then files.rename, session.send, project.create and session.create again.
      const attempt = await this.prepare(seed + index, `made-${index}`)
      const id = this.phone.submit(attempt.operation)
      const victim = victims[Math.floor(random() * victims.length)] ?? 'main'
      // Waiting first puts the kill into the operation's own time. With a draw of 0.5, a
      // session.send is then hit after 250 ms.
      await this.phone.untilCarried(id)
      await sleep(random() * attempt.withinMs)
      await this.kill(victim)
      const { status, result } = await this.phone.receipt(id)
      this.story.push(`${attempt.operation.kind}, ${victim} killed: ${status} ${JSON.stringify(result)}`)
      outcomes.push({ status, attempt })
    }
    // Only what is on the disk counts.
    await this.kill('main')
    // The listing itself is dropped; its answer shows that the restarted desktop serves the phone
    // again before anything is counted.
    await this.phone.perform({ kind: 'directory.list', directory_path: this.cells })
    for (const { status, attempt } of outcomes) {
      const effects = await attempt.countEffects()
      // A status that the table doesn't know yields undefined and fails as well.
      ok(
        allowedEffects[status]?.includes(effects),
        `${JSON.stringify(attempt.operation)}: ${status}, ${effects} effects`,
      )
    }
    return outcomes.map(({ status }) => status)
  }

  async end(): Promise<void> {
    // The main process goes first, so that it can't start another runtime after the runtimes were
    // killed.
    await this.desktop.kill()
    await this.killRuntimes()
  }

  private async setUp(): Promise<void> {
    const { phone, password } = this.services.trial
    // biome-ignore lint/correctness/useYield: it calls no tool
    this.services.model.script = function* () {
      return [steps.say('好')]
    }
    await mkdir(this.cells)
    await this.startDesktop()
    await this.desktop.ask({ channel: 'vrd:login', payload: { phone, password } })
    await this.phone.untilOnline()
    const place = { directory_path: this.cells, create_directory: false }
    this.project_id = (await this.phone.perform({ kind: 'project.create', name: 'cells', ...place })).project_id
  }

  /**
   * Each turn gets a fresh session and file, whichever operation it picks, so the messages of
   * earlier turns don't add to its count.
   */
  private async prepare(turn: number, name: string): Promise<Attempt> {
    const { phone, project_id, cells } = this
    const { session_id } = await phone.perform({ kind: 'session.create', project_id })
    await writeFile(join(cells, `before-${name}`), '')
    // Matches by prefix. "before-made-2" doesn't count for made-2 until it is renamed, but made-10
    // would count for made-1, so these names work for up to ten kills per trial.
    const entries = async () => (await readdir(cells)).filter(entry => entry.startsWith(name)).length
    // The host sends the catalogue that is due before it answers a read.
    const read = () => phone.read(session_id)
    const listed = (kind: 'projects' | 'sessions', field: string) =>
      read().then(() => phone.catalog(kind)?.filter(item => item[field] === name).length ?? 0)

    const attempts: Attempt[] = [
      {
        operation: { kind: 'session.send', project_id, session_id, text: name },
        withinMs: 500,
        countEffects: async () => (await read()).items.filter(({ type }) => type === 'userMessage').length,
      },
      {
        operation: { kind: 'project.create', name, directory_path: cells },
        withinMs: 40,
        // Two folders count as two effects even if the catalogue lists one project. With one
        // folder or none, the catalogue decides, so a folder without its project counts as 0.
        countEffects: async () => ((await entries()) > 1 ? 2 : listed('projects', 'name')),
      },
      {
        operation: { kind: 'session.create', project_id, name },
        withinMs: 30,
        countEffects: () => listed('sessions', 'title'),
      },
      {
        operation: { kind: 'files.rename', project_id, session_id, path: `before-${name}`, target: name },
        withinMs: 30,
        countEffects: entries,
      },
    ]
    return attempts[turn % attempts.length] as Attempt
  }

  /** The services live in this process, where the phone can reach them, so they are cut off and started anew. */
  private async kill(victim: (typeof victims)[number]): Promise<void> {
    // Runtimes are only killed here; nothing in this class starts them again.
    if (victim === 'runtime') return this.killRuntimes()
    await (victim === 'main' ? this.desktop.kill() : this.services.stop())
    await (victim === 'main' ? this.startDesktop() : this.services.resume())
  }

  private async killRuntimes(): Promise<void> {
    // The path lies in this trial's own folder, which keeps the runtimes of a trial running
    // alongside out of it.
    for (const runtime of await processesNaming(join(this.folder, 'desktop/data'))) runtime.kill()
  }

  private async startDesktop(): Promise<void> {
    const environment = { VRD_TEST_SERVICE_ORIGIN: this.services.origin }
    await this.desktop.start([join(this.folder, 'desktop'), this.cells], environment)
  }
}
