/*
 * Runs the sandbox tools as the agent would, against started test services and a temporary
 * workspace. The longer tests follow an upload through to its downloaded result, recover jobs
 * whose answers were lost, and check that refused calls send nothing. The shorter ones cover
 * argument and folder checks alone. They share anAgent, which links a local project to a remote
 * one and approves every question unless a test says otherwise.
 */
import { appendFile, mkdir, readdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { SandboxDownload, SandboxJob, SandboxJobDetail } from '../../../../common/components/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { sampleProteins } from '../../../../services/sandbox/samples.ts'
import { aClustering, aSandboxDesktop } from '../../../../tests/support/services/sandbox-desktop.ts'
import { faults, startServices } from '../../../../tests/support/services.ts'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import type { SandboxCallContext } from '../../../agent/index.ts'
import { splitProjectOutputPath } from './output-folder.ts'
import { validateSandboxToolArguments } from './tool-arguments.ts'

/**
 * The sequences are given as a value, so this submission needs no prepared file.
 */
const pasted = { appId: 'mafft', version: '1', values: { sequences: sampleProteins }, prepared: {} }

async function anAgent() {
  const services = await startServices()
  const folder = await temporaryFolder()
  const { tool, account } = await aSandboxDesktop(services, folder, services.trial)
  onTestFinished(() => tool.stopTracking())
  const { projectId, assets } = aClustering(services, services.trial)
  const workspace = join(folder, 'project')
  await mkdir(workspace)
  await writeFile(join(workspace, 'proteins.fasta'), sampleProteins)
  // Links the remote project, then switches the tool off and on again without naming that project.
  await tool.configure('local', true, projectId)
  await tool.configure('local', false)
  // The link has outlasted that.
  await tool.configure('local', true)
  const approve = vi.fn(async (_question: string) => true)
  const context = {
    owner: account.accountKey(),
    threadId: 'thread',
    localProjectId: 'local',
    workspace,
    approve,
    check() {},
  }
  // Each call gets a new callId unless more overrides it, which is how a test repeats the same
  // call.
  const call = <Result>(name: string, args: object, more: Partial<SandboxCallContext> = {}) =>
    tool.execute(`vrd_sandbox_${name}`, args, { ...context, callId: newId(), ...more }) as Promise<Result>
  const prepare = async (args: object) => (await call<{ preparationId: string }>('prepare_inputs', args)).preparationId
  return { services, tool, folder, workspace, approve, call, prepare, assetId: assets.sequences?.id }
}

test('a project’s file is uploaded and searched, and the result comes home without replacing a file', {
  timeout: 300_000,
}, async () => {
  const { call, prepare, approve, assetId, workspace, folder } = await anAgent()
  // The order matters: the local file is prepared before the asset, and the headings below are
  // expected in that order.
  const prepared = {
    query: await prepare({ source: 'local', path: 'proteins.fasta' }),
    database: await prepare({ source: 'asset', assetId, scope: 'library' }),
  }
  const { id: jobId } = await call<SandboxJob>('submit_job', { appId: 'hmmer', version: '1', values: {}, prepared })
  const headings = approve.mock.calls.map(([question]) => question.split('\n')[0])
  // Three questions for four steps, because approving the upload also covers binding that file to
  // the project.
  expect(headings).toEqual(['上传本地文件到 VL 资源库', '将 VL 资源关联到当前远程项目', '提交 VL 远程计算'])
  // Gives up 20 seconds before the test's own limit, so a stuck job fails here with its last
  // status.
  await expect
    .poll(() => call('get_job', { jobId }), { timeout: 280_000, interval: 200 })
    .toMatchObject({ status: 'succeeded' })

  const artifactId = (await call<SandboxJobDetail>('list_artifacts', { jobId })).artifacts[0]?.id
  const download = (directory: string) => call<SandboxDownload>('download_artifact', { jobId, artifactId, directory })
  // './out/' and 'out' are the same folder, since empty and '.' segments are dropped.
  expect((await download('./out/')).path).toBe('out/hits.txt')
  expect((await download('out')).path).toBe('out/1-hits.txt')
  expect(await readFile(join(workspace, 'out/hits.txt'), 'utf8')).toMatch(/^oxrA_soil +- +oxrA_strain1/m)
  // Two downloads and nothing else: the temporary files are gone.
  expect(await readdir(join(workspace, 'out'))).toHaveLength(2)
  // The link leads to the workspace's parent, which is outside it.
  await symlink(folder, join(workspace, 'away'))
  await expect(download('away/results')).rejects.toThrow('输出目录越界。')
  // The refusal comes at 'away', before 'results' would have been created.
  expect(await readdir(folder)).not.toContain('results')
})

test('after a lost answer the repeated call finds its job, and so does the tracker', async () => {
  const { services, tool, call } = await anAgent()
  // With the runner closed the jobs stay queued, so their states below don't depend on timing.
  await services.office.sandbox.runner.close()
  // The service takes the job but its answer is lost, and the caller learns only that the outcome
  // is uncertain.
  const loseAnswer = async (callId: string) => {
    services.faults.next('POST /api/v1/sandbox/jobs', faults.loseAnswer())
    await expect(call('submit_job', pasted, { callId })).rejects.toMatchObject({ code: 'SANDBOX_UNCERTAIN' })
  }
  await loseAnswer('first')
  // The same callId returns the job that already exists instead of submitting another.
  const { id: jobId } = await call<SandboxJob>('submit_job', pasted, { callId: 'first' })
  await call('cancel_job', { jobId })
  // This one isn't repeated; finding it is left to the tracker.
  await loseAnswer('second')

  await tool.stopTracking()
  // Only setTimeout is faked, and only while the tracker plans its pass, so the requests
  // themselves run in real time.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  await tool.settings('local')
  // Covers the longest delay before a pass, 15 seconds plus up to 5 of jitter.
  vi.advanceTimersByTime(20_000)
  vi.useRealTimers()
  await expect
    .poll(async () => (await tool.settings('local')).jobs)
    .toMatchObject([{ status: 'cancelled' }, { status: 'queued' }])
  // Three submissions were made but two jobs charged, so the repeated call cost nothing more.
  expect(services.effects('sandbox-job.charged')).toHaveLength(2)
})

test('what isn’t approved, or isn’t the project’s or the thread’s, never leaves the computer', async () => {
  const { services, tool, call, prepare, approve, workspace, folder, assetId } = await anAgent()
  const local = { source: 'local', path: 'proteins.fasta' }
  // Gives the error's code, or the plain result if the work unexpectedly succeeds, which then
  // fails the comparison.
  const codeOf = (work: Promise<unknown>) => work.catch(({ code }) => code)
  const sequences = await prepare({ source: 'asset', assetId, scope: 'library' })
  const withFile = { ...pasted, values: {}, prepared: { sequences } }
  // A link inside the workspace to a file outside it.
  await symlink(join(folder, 'development-storage.key'), join(workspace, 'key'))

  expect(await codeOf(prepare({ ...local, path: 'key' }))).toBe('INVALID_PATH')
  // The input was prepared in 'thread', so another thread can't use it.
  expect(await codeOf(call('submit_job', withFile, { threadId: 'other' }))).toBe('SANDBOX_INPUT')
  expect(await codeOf(call('submit_job', { ...withFile, prepared: { sequences_file: sequences } }))).toBe(
    'SANDBOX_INPUT_FIELD',
  )
  expect(await codeOf(call('submit_job', { ...pasted, appId: 'ligand_docking' }))).toBe('SANDBOX_MANIFEST')
  // A plain object inherits 'constructor', so a careless lookup would find something under this
  // id.
  expect(await codeOf(call('get_job', { jobId: 'constructor' }))).toBe('SANDBOX_JOB')
  expect(await codeOf(call('list_apps', {}, { localProjectId: 'other' }))).toBe('SANDBOX_DISABLED')
  // The asset's content is now different from what was fingerprinted when it was prepared.
  services.faults.next(/assets\/\d+\/content/, faults.answerWith(200, '>replaced'))
  expect(await codeOf(call('submit_job', withFile))).toBe('SANDBOX_INPUT_CHANGED')
  approve.mockResolvedValueOnce(false)
  expect(await codeOf(call('submit_job', withFile))).toBe('DECLINED')
  // The file grows while the question is open, so the size taken before no longer matches.
  approve.mockImplementationOnce(() => appendFile(join(workspace, local.path), 'A').then(() => true))
  expect(await codeOf(prepare(local))).toBe('FILE_CHANGED')
  // Tracking stops while the question is open; the approval then arrives too late to be used.
  approve.mockImplementationOnce(() => tool.stopTracking().then(() => true))
  expect(await codeOf(call('submit_job', withFile))).toBe('SESSION_CHANGED')
  // Looks for uploads and job submissions only, because preparing the asset above does send a
  // request to bind it.
  expect(services.requests(/^POST .*(upload|jobs)/)).toEqual([])
})

// An expected message names the offending argument where there is one. 'toString' is refused
// although every object inherits a property of that name.
test.each<[string, object, string]>([
  ['get_job', [], '无效的沙盒工具参数。'],
  ['get_job', {}, '缺少参数：jobId'],
  ['list_apps', { toString: '' }, '不允许的参数：toString'],
  ['submit_job', { ...pasted, values: { n: 1 } }, '参数不合法：values'],
  ['prepare_inputs', { source: 'web' }, '参数不合法：source'],
  ['prepare_inputs', { source: 'asset', assetId: 1 }, '请选择明确的本地文件或 VL 资源。'],
])('%s refuses the arguments of case %#', (name, args, message) => {
  expect(() => validateSandboxToolArguments(`vrd_sandbox_${name}`, args)).toThrow(message)
})

// Paths that are absolute on Windows, such as a share or a drive letter, are refused on Linux too.
// 'out /c' is unfit only on Windows, where a segment may not end in a space.
test.each([
  ['', 'linux'],
  ['a/../b', 'linux'],
  ['/tmp', 'linux'],
  ['\\\\host\\share', 'linux'],
  ['C:out', 'linux'],
  ['a:b/c', 'win32'],
  ['out /c', 'win32'],
])('"%s" is no output folder on %s', (folder, platform) => {
  // The platform is passed in, so the Windows rules are tested on any host.
  expect(() => splitProjectOutputPath(folder, platform)).toThrow('输出目录必须在本地项目内。')
})
