/*
 * Exposes projects, applications and jobs over HTTP. Each route needs a signed-in caller, checks
 * its input against a schema and hands the caller's account id to `projects`, `jobs` or `assets`,
 * which refuse what that account doesn't own. Submitting only queues a job; the runner is then
 * woken separately, and clients learn the outcome by reading the jobs again.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { fileReply } from '../downloads/file-reply.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { content, json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, integerIn, matching, textUpTo } from '../http/schemas.ts'
import type { Assets } from '../library/assets.ts'
import { manifestOf } from './application.ts'
import { applications, readApplication } from './applications.ts'
import type { Sandbox } from './sandbox.ts'

/**
 * Letters, digits, `_` and `-`, up to 128 of them. With neither dots nor slashes, such an id stays
 * a single segment of a path.
 */
const id = matching(/^[\w-]{1,128}$/)
const inProject = v.strictObject({ project_id: id })

/**
 * Fields not named here are refused rather than ignored, and `input_refs` must be present but
 * empty. A number in `inputs` is an asset's id, a text goes with it, such as the file's name.
 */
const order = v.strictObject({
  project_id: id,
  app_id: id,
  manifest_version: v.string(),
  // The database would end the name at a NUL, and so lose the marker by which a desktop finds its job.
  job_name: v.pipe(textUpTo(200), v.excludes('\0')),
  inputs: v.record(id, v.union([integerIn(1), textUpTo(500)])),
  params: v.record(id, textUpTo(64_000)),
  input_refs: v.strictTuple([]),
})

interface SandboxRouteDependencies {
  sessions: Sessions
  assets: Assets
  sandbox: Sandbox
}

export function sandboxRoutes(dependencies: SandboxRouteDependencies): Route[] {
  const { sessions, assets, sandbox } = dependencies
  const signedIn = { caller: sessions.required }
  const onAsset = { ...signedIn, params: v.object({ id: digitsIn(1) }) }
  return [
    route('GET /api/v1/projects', signedIn, ({ caller }) =>
      json({ projects: sandbox.projects.list(caller.accountId) }),
    ),

    route('GET /api/v1/sandbox/apps', signedIn, () => json({ apps: applications.map(manifestOf) })),

    route('GET /api/v1/sandbox/apps/:id', { ...signedIn, params: v.object({ id }) }, ({ params }) =>
      json({ app: manifestOf(readApplication(params.id)) }),
    ),

    writingRoute('POST /api/v1/assets/:id/bind', { ...onAsset, body: inProject }, ({ caller, params, body }) => {
      sandbox.projects.require(caller.accountId, body.project_id)
      // `bind` checks neither side itself: the line above covers the project, and `assets.read`
      // the asset.
      sandbox.projects.bind(assets.read(caller.accountId, params.id).id, body.project_id)
      return json({ ok: true, asset_id: params.id, project_id: body.project_id })
    }),

    ...jobRoutes(dependencies),
  ]
}

function jobRoutes({ sessions, sandbox: { jobs, runner } }: SandboxRouteDependencies): Route[] {
  const signedIn = { caller: sessions.required }
  const onJob = { ...signedIn, params: v.object({ id }) }
  const onArtifact = { ...signedIn, params: v.object({ id, artifact: id }) }
  // The read comes first because `jobs.artifactsOf` doesn't look at the account; a foreign job
  // ends here with a 404.
  const artifactsOf = (accountId: number, jobId: string) => jobs.artifactsOf(jobs.read(accountId, jobId).job_id)
  return [
    route('GET /api/v1/sandbox/jobs', { ...signedIn, query: inProject }, ({ caller, query }) =>
      json({ jobs: jobs.list(caller.accountId, query.project_id) }),
    ),

    writingRoute('POST /api/v1/sandbox/jobs', { ...signedIn, body: order, limitBytes: mib }, ({ caller, body }) => {
      // The job returned is still 'queued', even if a slot is free.
      const job = jobs.submit(caller.accountId, body)
      // After the transaction.
      queueMicrotask(() => runner.takeNext())
      return json({ job })
    }),

    writingRoute(
      'POST /api/v1/sandbox/jobs/:id/cancel',
      { ...onJob, body: v.strictObject({}) },
      ({ caller, params }) => {
        // The reply doesn't wait for the process to end, so a running job may still show as
        // 'running' just after it. For a job that has ended this changes nothing and still answers
        // `ok`.
        runner.cancel(jobs.read(caller.accountId, params.id).job_id)
        return json({ ok: true })
      },
    ),

    route('GET /api/v1/sandbox/jobs/:id/inputs', onJob, ({ caller, params }) => {
      const job = jobs.read(caller.accountId, params.id)
      // Only names and sizes go out. The plan's inputs also hold pasted texts and asset ids, which
      // are dropped here.
      const snapshots = jobs.planOf(params.id).inputs.map(({ file_name, size_bytes }) => ({ file_name, size_bytes }))
      return json({ job: { ...job, input_snapshots: snapshots } })
    }),

    route('GET /api/v1/sandbox/jobs/:id/artifacts', onJob, ({ caller, params }) =>
      json({ artifacts: artifactsOf(caller.accountId, params.id) }),
    ),

    route('GET /api/v1/sandbox/jobs/:id/artifacts/:artifact/content', onArtifact, ({ caller, params }) => {
      // Looks only among this job's files, so an artifact of another job is not found even with a
      // valid id. The file's name on disk comes from the record, not from the request.
      const artifact = artifactsOf(caller.accountId, params.id).find(each => each.artifact_id === params.artifact)
      if (!artifact) throw new HttpRefusal(404, 'ARTIFACT_NOT_FOUND', '结果文件不存在。')
      // An empty result, such as an alignment without output, is answered from its recorded size
      // without opening the file.
      if (artifact.size_bytes === 0) return content('application/octet-stream', '')
      return fileReply(runner.pathOf(params.id, artifact.file_name), artifact.size_bytes, undefined)
    }),
  ]
}
