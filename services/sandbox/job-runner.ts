/*
 * Runs queued jobs as confined processes, at most two side by side, and records how each one
 * ended. `takeNext` starts a run, and the end of a run calls it again, so the queue drains by
 * itself. `run` moves the job through its states, while `execute` handles its files and its
 * process. Cancelling, the time limit and closing share one path: each aborts the run's controller
 * with an `Ending`, which `run` then prefers to the outcome that `execute` gave.
 */
import { once } from 'node:events'
import { lstatSync } from 'node:fs'
import { mkdir, open, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Shelf } from '../downloads/shelf.ts'
import type { Assets } from '../library/assets.ts'
import { minuteMs } from '../store/durations.ts'
import type { Wakeups } from '../store/wakeups.ts'
import { fromFirstHeader, NotFastaError } from './fasta-input.ts'
import type { JobPlan, JobStatus, ResultFile, SandboxJobs } from './jobs.ts'
import { runConfined } from './run-confined.ts'

const jobsAtOnce = 2
export const jobLimitMs = 10 * minuteMs
const logName = 'run.log'

interface Ending {
  status: JobStatus
  error?: string
}

const interrupted: Ending = { status: 'failed', error: 'INTERRUPTED' }

interface RunnerDependencies {
  jobs: SandboxJobs
  assets: Assets
  shelf: Shelf
  wakeups: Wakeups
  dataFolder: string
}

/** Works through the queued jobs. A run is stopped by aborting it with the `Ending` that it shall have. */
export class JobRunner {
  /**
   * The runs under way. Their number counts against `jobsAtOnce`, so an entry stays until its job
   * has been moved to its final state.
   */
  private readonly runs = new Map<string, { stop: AbortController; ended: Promise<void> }>()
  private closed = false

  constructor(private readonly dependencies: RunnerDependencies) {}

  /** Whatever was under way when the services last ran has failed; what was waiting goes on. */
  start(): void {
    const { jobs } = this.dependencies
    for (const id of [...jobs.idsIn('preparing'), ...jobs.idsIn('running')]) jobs.move(id, 'failed', interrupted)
    this.takeNext()
  }

  takeNext(): void {
    if (this.closed) return
    // With one run under way this takes the single oldest waiting job, with two it takes none.
    // Starting a run moves its job out of 'queued' before the first wait, so no later call finds
    // the same job again.
    for (const id of this.dependencies.jobs.idsIn('queued').slice(0, jobsAtOnce - this.runs.size)) {
      const stop = new AbortController()
      const ended = this.run(id, stop).finally(() => {
        this.runs.delete(id)
        this.takeNext()
      })
      this.runs.set(id, { stop, ended })
    }
  }

  /** A job that runs counts as cancelled only once its process has ended. */
  cancel(id: string): void {
    const run = this.runs.get(id)
    // Aborting writes no state; `run` does that afterwards. A waiting job has no process to wait
    // for and is moved at once.
    if (run) run.stop.abort({ status: 'cancelled' } satisfies Ending)
    else this.dependencies.jobs.move(id, 'cancelled')
  }

  pathOf(id: string, fileName = ''): string {
    return join(this.dependencies.dataFolder, 'sandbox-jobs', id, fileName)
  }

  async close(): Promise<void> {
    // This must come before the aborts, or each ending run would start the next waiting job. Those
    // stay queued until the next `start`.
    this.closed = true
    const runs = [...this.runs.values()]
    for (const { stop } of runs) stop.abort(interrupted)
    await Promise.all(runs.map(({ ended }) => ended))
  }

  private async run(id: string, stop: AbortController): Promise<void> {
    const { jobs } = this.dependencies
    const plan = jobs.planOf(id)
    jobs.move(id, 'preparing')
    const outcome = await this.execute(id, plan, stop).catch(failedToStart)
    // A killed process looks like a failed program, so the reason given with the abort has to win.
    const { status, error }: Ending = stop.signal.aborted ? stop.signal.reason : outcome
    // This also ends the wait for the time limit.
    stop.abort()
    // A run that didn't succeed offers its log alone, whatever half-written results lie in the
    // folder.
    const names = status === 'succeeded' ? [...plan.results, logName] : [logName]
    jobs.move(id, status, { error, files: names.flatMap(name => this.describe(id, name)) })
  }

  private async execute(id: string, plan: JobPlan, stop: AbortController): Promise<Ending> {
    const { command, note } = plan
    await mkdir(this.pathOf(id), { recursive: true })
    // Without a `stdout` in the plan both handles point to the log. Opened for appending, they add
    // to each other's lines instead of overwriting them.
    const log = await open(this.pathOf(id, logName), 'a')
    const output = await open(this.pathOf(id, plan.stdout ?? logName), 'a')
    try {
      await log.write(`${note ? `${note}\n` : ''}$ ${command.join(' ')}\n`)
      const programs = await this.prepare(id, plan, stop.signal)
      this.dependencies.jobs.move(id, 'running')
      // The clock starts only here, so the time spent on inputs and on packing the programs
      // doesn't count.
      this.limitTime(stop)
      const run = { programs, folder: this.pathOf(id), command, stdout: output.fd, stderr: log.fd }
      return (await runConfined(run, stop.signal)) === 0
        ? { status: 'succeeded' }
        : { status: 'failed', error: 'PROGRAM_FAILED' }
    } catch (error) {
      if (!stop.signal.aborted) await log.write(`${error}\n`)
      throw error
    } finally {
      await Promise.all([log.close(), output.close()])
      // `force` lets this pass for inputs that were not written because the preparation failed
      // early.
      for (const { key } of plan.inputs) await rm(this.pathOf(id, `${key}.fasta`), { force: true })
    }
  }

  /** Writes the inputs and returns the programs' folder. The very first job waits here while they are packed. */
  private async prepare(id: string, { accountId, inputs }: JobPlan, signal: AbortSignal): Promise<string> {
    const { assets, shelf } = this.dependencies
    for (const input of inputs) {
      const chunks =
        'text' in input ? [Buffer.from(`${input.text}\n`)] : assets.content(accountId, input.assetId).chunks
      // The header check happens while the file is being written: an input without a header makes
      // this reject, and the job ends as 'INPUT_NOT_FASTA'.
      await writeFile(this.pathOf(id, `${input.key}.fasta`), fromFirstHeader(chunks, input.file_name))
    }
    // An abort during the writing has already fired its event, and `once` below would wait for it
    // in vain.
    signal.throwIfAborted()
    // Lets a cancelled job leave at once while the shelf goes on. If the shelf wins, the later
    // abort still rejects this promise, but the race has already handled it.
    const stopped = once(signal, 'abort').then(() => Promise.reject(signal.reason))
    return (await Promise.race([shelf.get('programs'), stopped])).folder
  }

  private limitTime(stop: AbortController): void {
    // The condition is never true, so the wait ends either with the time or with the signal.
    this.dependencies.wakeups
      .until(() => false, { signal: stop.signal, waitMs: jobLimitMs })
      .then(
        () => stop.abort({ status: 'timeout' } satisfies Ending),
        // The job has ended in time.
        () => {},
      )
  }

  private describe(id: string, name: string): ResultFile[] {
    // `lstat` doesn't follow links, so a link or folder under a result's name is left out, as is a
    // file that the program didn't write.
    const entry = lstatSync(this.pathOf(id, name), { throwIfNoEntry: false })
    return entry?.isFile() ? [{ file_name: name, size_bytes: entry.size }] : []
  }
}

function failedToStart(cause: unknown): Ending {
  return { status: 'failed', error: cause instanceof NotFastaError ? 'INPUT_NOT_FASTA' : 'NOT_STARTED' }
}
