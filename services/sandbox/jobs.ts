/*
 * Keeps the jobs, what they cost and the files they left. `submit` checks an order, turns it into
 * a plan and stores both in one row; the runner later finds the row with `idsIn`, reads the plan
 * with `planOf` and reports each step through `move`. `submit`, `list` and `read` check that the
 * account owns what it asks for. `planOf`, `artifactsOf` and `move` take a bare job id, so a
 * caller that serves an account has to go through `read` first.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import type { Assets } from '../library/assets.ts'
import { isoTime } from '../store/durations.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newId } from '../store/tokens.ts'
import { checkParams, checkSources, type JobSource } from './application.ts'
import { readApplication } from './applications.ts'
import type { SandboxProjects } from './projects.ts'

/**
 * Rows are inserted without column names, so the order of the columns here must match the INSERT
 * statements below. The implicit rowid serves as the order of submission.
 */
export const jobTables = `
  CREATE TABLE sandbox_jobs (
    job_id TEXT PRIMARY KEY, account_id INTEGER NOT NULL REFERENCES accounts,
    project_id TEXT NOT NULL REFERENCES sandbox_projects, app_id TEXT NOT NULL, job_name TEXT NOT NULL,
    status TEXT NOT NULL, runtime_error TEXT, submitted_at TEXT NOT NULL, points INTEGER NOT NULL, plan TEXT NOT NULL);
  CREATE INDEX sandbox_jobs_by_project ON sandbox_jobs (project_id);
  CREATE TABLE sandbox_artifacts (
    artifact_id TEXT PRIMARY KEY, job_id TEXT NOT NULL REFERENCES sandbox_jobs, file_name TEXT NOT NULL,
    size_bytes INTEGER NOT NULL)`

/** What every account may spend on jobs. */
const grantedPoints = 2000

export type JobStatus = 'queued' | 'preparing' | 'running' | 'succeeded' | 'failed' | 'cancelled' | 'timeout'

export interface Job {
  job_id: string
  project_id: string
  app_id: string
  job_name: string
  status: JobStatus
  runtime_error: string | null
  submitted_at: string
}

/** All that running a job takes, fixed when it is submitted. */
export interface JobPlan {
  accountId: number
  command: string[]
  /**
   * The file in the job's folder that takes the program's output. Without it the output goes to
   * the log.
   */
  stdout?: string
  results: string[]
  note?: string
  /**
   * A pasted text is stored here in full. A library file is stored by its id, and its content is
   * read only when the job runs.
   */
  inputs: (JobSource & { file_name: string; size_bytes: number })[]
}

export interface ResultFile {
  file_name: string
  size_bytes: number
}

export interface JobOrder extends Pick<Job, 'project_id' | 'app_id' | 'job_name'> {
  manifest_version: string
  inputs: Record<string, string | number>
  params: Record<string, string>
}

/**
 * Leaves out the plan and the points, so neither reaches a client with a `Job`.
 */
const selectJobs = 'SELECT job_id, project_id, app_id, job_name, status, runtime_error, submitted_at FROM sandbox_jobs'

interface JobsDependencies extends RecordDependencies {
  assets: Assets
  projects: SandboxProjects
}

export class SandboxJobs {
  constructor(private readonly dependencies: JobsDependencies) {}

  /** The job's row is its charge. Nothing tells a repeated order from a new one: that is the client's to prevent. */
  submit(accountId: number, order: JobOrder): Job {
    const { database, projects, now, noteEffect } = this.dependencies
    // Everything that can refuse the order comes before the INSERT, so a refused one leaves no row
    // and costs nothing.
    projects.require(accountId, order.project_id)
    const plan = this.planFor(accountId, order)
    const { points } = readApplication(order.app_id)
    // A job that costs exactly what is left is still accepted.
    if (points > this.pointsLeft(accountId)) throw new HttpRefusal(402, 'POINTS_INSUFFICIENT', '算力点不足。')
    const id = newId('job')
    const names = [id, accountId, order.project_id, order.app_id, order.job_name]
    const sql = `INSERT INTO sandbox_jobs VALUES (?, ?, ?, ?, ?, 'queued', NULL, ?, ?, ?)`
    database.run(sql, ...names, isoTime(now()), points, JSON.stringify(plan))
    // Pasted texts have no asset to bind. An asset already bound to the project stays bound once.
    for (const input of plan.inputs) if ('assetId' in input) projects.bind(input.assetId, order.project_id)
    noteEffect({ name: 'sandbox-job.charged', accountId, detail: order.job_name })
    return this.read(accountId, id)
  }

  /**
   * Sums over all of the account's jobs whatever their status, so failed and cancelled ones stay
   * charged. Five jobs at 2 points leave 2000 - 10 = 1990.
   */
  pointsLeft(accountId: number): number {
    const sql = 'SELECT sum(points) FROM sandbox_jobs WHERE account_id = ?'
    return grantedPoints - this.dependencies.database.figure(sql, accountId)
  }

  list(accountId: number, projectId: string): Job[] {
    this.dependencies.projects.require(accountId, projectId)
    return this.dependencies.database.all(`${selectJobs} WHERE project_id = ? ORDER BY rowid DESC`, projectId)
  }

  /**
   * Another account's job gets the same 404 as one that doesn't exist, so the reply doesn't reveal
   * which it was.
   */
  read(accountId: number, id: string): Job {
    const job = this.dependencies.database.find<Job>(`${selectJobs} WHERE account_id = ? AND job_id = ?`, accountId, id)
    if (!job) throw new HttpRefusal(404, 'JOB_NOT_FOUND', '任务不存在或无权限。')
    return job
  }

  planOf(id: string): JobPlan {
    const row = this.dependencies.database.find<{ plan: string }>('SELECT plan FROM sandbox_jobs WHERE job_id = ?', id)
    return JSON.parse(row?.plan ?? '')
  }

  artifactsOf(id: string): (ResultFile & { artifact_id: string })[] {
    // In the order in which `move` recorded them: the plan's results first, the log last.
    const sql = 'SELECT artifact_id, file_name, size_bytes FROM sandbox_artifacts WHERE job_id = ? ORDER BY rowid'
    return this.dependencies.database.all(sql, id)
  }

  /** The oldest first. */
  idsIn(status: JobStatus): string[] {
    const sql = `${selectJobs} WHERE status = ? ORDER BY rowid`
    return this.dependencies.database.all<Job>(sql, status).map(job => job.job_id)
  }

  /** A job that has ended stays as it is. */
  move(id: string, status: JobStatus, { error, files = [] }: { error?: string; files?: ResultFile[] } = {}): void {
    const { database } = this.dependencies
    // The error is overwritten at each move, so it is null unless the latest move gave one.
    const sql = `UPDATE sandbox_jobs SET status = ?, runtime_error = ?
      WHERE job_id = ? AND status IN ('queued', 'preparing', 'running')`
    // One transaction, so that nobody sees a job as ended before its files are listed.
    database.transaction(() => {
      // No row changed means that the job had ended already or doesn't exist, and then its files
      // aren't recorded either.
      if (!database.run(sql, status, error ?? null, id)) return
      for (const { file_name, size_bytes } of files) {
        database.run('INSERT INTO sandbox_artifacts VALUES (?, ?, ?, ?)', newId('artifact'), id, file_name, size_bytes)
      }
    })
  }

  /**
   * Builds the command line at submission, so a change to the application's form afterwards
   * doesn't alter a job that is already waiting. An order filled in on an older form is refused
   * rather than reinterpreted.
   */
  private planFor(accountId: number, order: JobOrder): JobPlan {
    const application = readApplication(order.app_id)
    const { program, version } = application
    if (!program) throw new HttpRefusal(409, 'APP_UNAVAILABLE', '该应用当前不接受桌面任务。')
    if (version !== order.manifest_version) throw new HttpRefusal(409, 'MANIFEST_CHANGED', '应用表单已更新。')
    const params = checkParams(application, order.params)
    const inputs = checkSources(application, order.params, order.inputs).map(source => {
      // The size is in bytes, not characters: the text “>é” has two characters but counts as 3
      // bytes in UTF-8.
      if ('text' in source)
        return { ...source, file_name: `${source.key}.fasta`, size_bytes: Buffer.byteLength(source.text) }
      // Name and size are copied into the plan, so the job's inputs can be shown later without
      // asking the library again.
      const { file_name, size_bytes } = this.dependencies.assets.read(accountId, source.assetId)
      return { ...source, file_name, size_bytes }
    })
    const { stdout, results } = program
    return { accountId, command: program.command(params), stdout, results, note: params.note, inputs }
  }
}
