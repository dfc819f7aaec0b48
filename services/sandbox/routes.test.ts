/*
 * Exercises sandbox jobs from the HTTP request to the finished files, with real processes.
 * `aSandbox` starts the services, prepares an order that fits and returns helpers to submit it and
 * to look at the outcome. Without a script the programs are the packed ones, which take long to
 * get, hence the long timeouts; with one, a shell script runs in MAFFT's place and the test
 * decides what the process does. Jobs run in the background, so the tests poll their states.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { aClient } from '../client.fixture.ts'
import { newHexId } from '../store/tokens.ts'
import { jobLimitMs } from './job-runner.ts'
import { sampleProteins } from './samples.ts'

/** With a script, that stands in for MAFFT. */
async function aSandbox(script?: string) {
  const services = await startServices({ samples: ['sandbox'] })
  const client = aClient(services)
  const { project_id } = (await client.call('GET projects')).projects[0]
  const order = {
    project_id,
    app_id: 'mafft',
    manifest_version: '1',
    job_name: '比对',
    inputs: {},
    params: { sequences: sampleProteins },
    input_refs: [],
  }
  if (script) {
    const folder = await temporaryFolder()
    await mkdir(join(folder, 'bin'))
    await writeFile(join(folder, 'bin/mafft'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
    // The runner asks the shelf for 'programs', so it gets this folder and runs its `bin/mafft`.
    services.office.shelf.put('programs', { folder, programs: ['mafft'] })
  }
  // `more` replaces whole top-level fields: giving `params` drops the sample sequences unless they
  // are repeated.
  const submit = async (more = {}): Promise<string> =>
    (await client.call('POST sandbox/jobs', { ...order, ...more })).job.job_id
  // The list is newest first; reversed, it lines up with the order of submission. A failed job
  // shows its error code instead of the plain 'failed'.
  const states = () =>
    services.office.sandbox.jobs
      .list(client.id, project_id)
      .map(job => job.runtime_error ?? job.status)
      .reverse()
  async function artifact(jobId: string, name: string): Promise<string> {
    const id = services.office.sandbox.jobs.artifactsOf(jobId).find(({ file_name }) => file_name === name)?.artifact_id
    return (await client.send(`GET sandbox/jobs/${jobId}/artifacts/${id}/content`)).text()
  }
  return { services, client, order, submit, states, artifact }
}

// The first test to need the programs waits while they are packed.
test('CD-HIT really clusters a shared file, and a program’s failure leaves its log', { timeout: 300_000 }, async () => {
  const { submit, states, artifact } = await aSandbox()
  const clustering = { app_id: 'cdhit', inputs: { sequences: 1, sequences_name: 'a.fasta' } }
  const good = await submit({ ...clustering, params: { identity: '0.9', local: 'true', coverage: '0.8' } })
  // CD-HIT refuses this word length for so low an identity, which makes it a failure of the
  // program itself and not of the order.
  const bad = await submit({ ...clustering, params: { identity: '0.4', word_length: '5' } })
  await expect.poll(states, { timeout: 280_000 }).toEqual(['succeeded', 'PROGRAM_FAILED'])
  // The first two of the five samples are alike enough at 0.9 to share a cluster, which leaves
  // four.
  expect((await artifact(good, 'clusters.fasta')).match(/^>/gm)).toHaveLength(4)
  expect(await artifact(bad, 'run.log')).toMatch(/Fatal Error/)
})

test('a byte order mark hides no sequence, and what is no FASTA fails', { timeout: 300_000 }, async () => {
  const { services, client, submit, states, artifact } = await aSandbox()
  const clusterFile = (name: string, text: string) => {
    const { id } = services.office.assets.add(client.id, { name, bytes: Buffer.from(text) })
    return submit({ app_id: 'cdhit', inputs: { sequences: id }, params: { identity: '1' } })
  }
  // What an editor on Windows would save: a byte order mark in front and CRLF at each line's end.
  const marked = await clusterFile('notepad.fasta', `\ufeff${sampleProteins.replaceAll('\n', '\r\n')}`)
  const table = await clusterFile('weights.csv', 'sample,weight\na,21\n')
  // A bare sequence pasted as text, to show that texts pass the same header check as files.
  await submit({ params: { sequences: 'MASKGEELRTDLEALKQAIERLGYDVV' } })
  await expect.poll(states, { timeout: 280_000 }).toEqual(['succeeded', 'INPUT_NOT_FASTA', 'INPUT_NOT_FASTA'])
  // At full identity no two samples merge, so all five must be there, the first one included.
  expect((await artifact(marked, 'clusters.fasta')).match(/^>/gm)).toHaveLength(5)
  expect(await artifact(table, 'run.log')).toContain('weights.csv 不是 FASTA')
})

test('two jobs run at a time, and a cancel, the time limit and a restart each end their processes', async () => {
  const mark = newHexId()
  // The mark becomes the inner shell's `$0` and so shows up in the process list. The trailing `:`
  // keeps that shell from replacing itself with `sleep`, which would lose the mark.
  const { services, client, submit, states } = await aSandbox(`sh -c 'sleep 600; :' ${mark}`)
  // Counts how often the mark occurs: two occurrences split the text into three pieces, and 3 - 1
  // = 2.
  const processes = () =>
    execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8', maxBuffer: 1e8 }).split(mark).length - 1
  const first = await submit()
  await submit()
  await submit()
  const waiting = await submit()
  await expect.poll(processes).toBe(2)
  expect(states()).toEqual(['running', 'running', 'queued', 'queued'])
  for (const id of [waiting, first]) await client.call(`POST sandbox/jobs/${id}/cancel`, {})
  // The third job has taken the slot that the first one freed. The fourth was cancelled while it
  // waited and had no process.
  await expect.poll(states).toEqual(['cancelled', 'running', 'running', 'cancelled'])
  services.advanceClock(jobLimitMs)
  await expect.poll(states).toEqual(['cancelled', 'timeout', 'timeout', 'cancelled'])
  await expect.poll(processes).toBe(0)

  await submit()
  await expect.poll(processes).toBe(1)
  // Stopping aborts the run and waits for it, so the job is found as interrupted after the
  // restart.
  await services.stop()
  await services.resume()
  expect(states().at(-1)).toBe('INTERRUPTED')
  await expect.poll(processes).toBe(0)
  // All five jobs count at 2 points each, even the one cancelled before it ran.
  expect(services.office.sandbox.jobs.pointsLeft(client.id)).toBe(2000 - 5 * 2)
})

test('a job has no network and sees none of the machine’s files', async () => {
  // Each command would print something if the confinement leaked: the paths, the word “written”,
  // or a route below the table's heading. What it prints would land in the alignment, while the
  // errors go to the log.
  const { submit, states, artifact } = await aSandbox(
    `ls -d /home /etc/passwd; touch /programs/x && echo written; tail -n +2 /proc/net/route`,
  )
  const id = await submit()
  await expect.poll(states).toEqual(['succeeded'])
  expect(await artifact(id, 'alignment.fasta')).toBe('')
  expect(await artifact(id, 'run.log')).toContain('Read-only file system')
})

test('an order that doesn’t fit is refused and not charged', async () => {
  const { services, client, order } = await aSandbox()
  const refusals: [more: object, outcome: string][] = [
    [{ params: { ...order.params, flags: '--amino;id' } }, '422 JOB_PARAMETER_INVALID'],
    [{ params: { ...order.params, iterations: '$(id)' } }, '422 JOB_PARAMETER_INVALID'],
    [{ params: {} }, '422 JOB_PARAMETER_INVALID'],
    [{ params: {}, inputs: { sequences_file: 99 } }, '404 ASSET_NOT_FOUND'],
    [{ job_name: 'a\0 [marker]' }, '422 REQUEST_INVALID'],
    [{ manifest_version: '0' }, '409 MANIFEST_CHANGED'],
    [{ app_id: 'structure_prediction' }, '409 APP_UNAVAILABLE'],
  ]
  for (const [more, outcome] of refusals)
    expect(await client.outcome('POST sandbox/jobs', { ...order, ...more })).toBe(outcome)
  expect(await aClient(services, services.addAccount()).outcome('POST sandbox/jobs', order)).toBe(
    '404 PROJECT_NOT_FOUND',
  )
  // The charge is noted only after the job's row is inserted, so an empty list shows that none of
  // these orders got that far.
  expect(services.effects('sandbox-job.charged')).toEqual([])
})
