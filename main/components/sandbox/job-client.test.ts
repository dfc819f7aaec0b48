/*
 * Tests the job client and its ledger against started test services, with answers that fail or are
 * held back. The cases cover what protects against double billing and lost cancels: what the
 * ledger keeps, what a restart sends again, and what a stop waits for.
 */
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Fence } from '../../../common/fence.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { aClustering, aSandboxDesktop } from '../../../tests/support/services/sandbox-desktop.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { afterListing, Ledger, markedName, newMarker } from './ledger.ts'

async function aClient() {
  const services = await startServices()
  const folder = await temporaryFolder()
  // Each start uses the same folder and account, so a second one acts as a restart that finds the
  // earlier ledger.
  const start = () => aSandboxDesktop(services, folder, services.trial)
  const desktop = await start()
  const submission = aClustering(services, services.trial)
  // The folder and account key of the client's own ledger, so a test can open and damage the very
  // file that the client reads.
  const place = {
    ...desktop,
    folder: join(folder, 'ledger'),
    accountKey: desktop.account.accountKey(),
    fence: new Fence(() => []),
  }
  return {
    ...desktop,
    services,
    submission,
    start,
    place,
    ledgerFile: join(place.folder, `${place.accountKey}.encrypted`),
  }
}

test('a cancel that didn’t get through is sent again after the next sign-in, and only for a job of this desktop', async () => {
  const { services, jobs, submission, start } = await aClient()
  const { projectId } = submission
  // With a closed runner the jobs stay queued.
  await services.office.sandbox.runner.close()
  const { id: jobId } = await jobs.submit(submission)
  // The same account with a folder of its own: its ledger doesn't know the job.
  const elsewhere = await aSandboxDesktop(services, await temporaryFolder(), services.trial)
  await expect(elsewhere.jobs.cancel({ projectId, jobId })).rejects.toMatchObject({ code: 'SANDBOX_NOT_OWNED' })

  services.faults.next(/cancel$/, faults.answerWith(503))
  // Resolves in spite of the 503, because the wish to cancel is already in the ledger.
  await jobs.cancel({ projectId, jobId })
  expect(services.office.sandbox.jobs.read(services.trial.id, jobId).status).toBe('queued')
  const restarted = await start()
  await restarted.jobs.reconcileOwned()
  const listed = await restarted.jobs.query({ kind: 'jobs', projectId })
  expect(listed.jobs).toMatchObject([{ status: 'cancelled', owned: true, cancelPending: false }])
  // One is the request that failed and one the repeat after the restart. The listing in between
  // sends no third, as the job has ended.
  expect(services.requests(/cancel$/)).toHaveLength(2)
})

test('a ledger that can’t be read stops every submission and stays as it is', async () => {
  const { services, jobs, submission, sealer, place, ledgerFile } = await aClient()
  await Ledger.open(place)
  // Decrypts and parses as JSON, but its marker doesn't have the form of one.
  const damaged = await sealer.encrypt(JSON.stringify([{ marker: 'none', projectId: 'p', appId: 'a' }]))
  await writeFile(ledgerFile, damaged)
  await expect(jobs.submit(submission)).rejects.toMatchObject({ code: 'SANDBOX_CONTRACT' })
  expect(await readFile(ledgerFile)).toEqual(Buffer.from(damaged))
  // The refusal has to come before the request, so nothing may have been charged.
  expect(services.effects('sandbox-job.charged')).toEqual([])
})

test('old finished jobs leave the ledger before it is too large to read, and unconfirmed ones stay', async () => {
  const { jobs, submission, place, ledgerFile } = await aClient()
  // Three ids of 128 characters in each of 3000 finished records make 1,152,000 characters, more
  // than the 1,048,576 bytes of a MiB. Some records therefore have to go.
  const id = 'x'.repeat(128)
  const aRecord = (more: object) => ({ marker: newMarker(), projectId: id, appId: id, cancel: false, ...more })
  const finished = Array.from({ length: 3000 }, () => aRecord({ jobId: id, status: 'succeeded', cancelExplicit: true }))
  const running = Array.from({ length: 100 }, () => aRecord({ jobId: id, status: 'running' }))
  const ledger = await Ledger.open(place)
  await ledger.write([aRecord({}), ...running, ...finished])
  expect((await stat(ledgerFile)).size).toBeLessThan(MiB)
  // New records are added at the end, so the last finished one is the newest and is kept.
  expect(ledger.records.at(-1)).toBe(finished.at(-1))
  // The unconfirmed record stood first, as the oldest, and still blocks a submission.
  await expect(jobs.submit(submission)).rejects.toThrow('上一次提交尚未确认')
})

test('a stop waits for the answer to a submission, but for no read and for nothing that is queued', async () => {
  const { services, jobs, submission } = await aClient()
  const askForCatalog = () => jobs.query({ kind: 'catalog' })
  const submitting = services.hold(/^POST .*\/sandbox\/jobs$/)
  const job = jobs.submit(submission)
  // The request has reached the service here, so the job may exist whatever happens next.
  await submitting.arrived
  // Waits behind the submission in the queue, and is called off when its turn comes.
  const queued = expect(askForCatalog()).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
  const stopped = jobs.stopTracking()
  submitting.release()
  await Promise.all([stopped, queued])
  expect(await job).toMatchObject({ owned: true })

  const reading = services.hold(/\/projects$/)
  const read = expect(askForCatalog()).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
  await reading.arrived
  await Promise.all([jobs.stopTracking(), read])
  // Released only after the stop has resolved, which shows that the stop didn't wait for this
  // read.
  reading.release()
  // A stop isn't final: the client works again afterwards.
  expect((await askForCatalog()).projects).toHaveLength(1)
})

test('two jobs with one marker confirm nothing', () => {
  const record = { marker: newMarker(), projectId: 'p', appId: 'a', cancel: false }
  const job = {
    id: '1',
    projectId: 'p',
    appId: 'a',
    name: markedName('x', record.marker),
    status: 'queued',
    submittedAt: '',
  } as const
  // A job of another application doesn't count as a match, even with the same marker.
  expect(afterListing(record, [job, { ...job, id: '2', appId: 'other' }]).jobId).toBe('1')
  expect(afterListing(record, [job, { ...job, id: '2' }]).jobId).toBeUndefined()
})
