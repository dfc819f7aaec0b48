/*
 * Uploads a sample tree from one child process to services in another while planned faults strike,
 * then compares what the drive holds with what was written. This process keeps the plan as well,
 * because services that restart need the part that is still to come. Restarts are chained in one
 * promise, and each press waits for it before the next.
 */
import assert from 'node:assert/strict'
import { mkdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { CloudTransferSummary } from '../../common/drive/index.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { KillableProgram } from '../support/machine/killable-program.ts'
import { bundleProgram } from '../support/machine/programs.ts'
import { seededRandom } from '../support/random.ts'
import { type FaultKind, type FaultPlan, faultKinds } from './planned-faults.ts'
import { writeSampleTree } from './sample-tree.ts'

interface Trial {
  /** Empty, and its own real path. */
  folder: string
  files: number
  largeBytes: number
  faults: number
  seed: number
}

export interface DriveGreeting {
  origin: string
  phone: string
  password: string
}

/** Sends a tree up under faults, pressing on as a person would, and fails unless it arrived whole and once. */
export async function uploadUnderFaults(trial: Trial): Promise<{ faults: number; presses: number }> {
  const { folder, seed } = trial
  const expected = await writeSampleTree(folder, trial.files, trial.largeBytes)
  const data = join(folder, 'services')
  const userData = join(folder, 'user')
  await Promise.all([mkdir(data), mkdir(userData)])
  const plan = planFaults(trial)

  let restarts = Promise.resolve()
  const uploader = new KillableProgram(await bundleProgram('tests/drive-kills/doomed-uploader.ts'))
  const drive = new KillableProgram(await bundleProgram('tests/drive-kills/doomed-drive.ts'), ({ fault }) => {
    // The child has dropped this fault from its own copy only, so it is dropped here too;
    // otherwise it would strike again after a restart.
    if (fault) plan.faults.shift()
    // The services are killed at once and only their restart queues, while a kill of the uploader
    // waits for its turn in the chain.
    if (fault === 'kill-services') restarts = Promise.all([restarts, drive.kill()]).then(restartDrive)
    if (fault === 'kill-application') restarts = restarts.then(() => uploader.kill()).then(startUploader)
  })
  const startDrive = (port: string) =>
    drive.start<DriveGreeting>(['--data', data, '--port', port], { FAULT_PLAN: JSON.stringify(plan) })
  // The old port is used again, since the uploader was given the origin when it started.
  const restartDrive = async () => void (await drive.kill().then(() => startDrive(new URL(origin).port)))
  const startUploader = () => uploader.start<void>([origin, userData, phone, password])
  const { origin, phone, password } = await startDrive('0')

  try {
    await startUploader()
    let presses = 0
    for (let task: CloudTransferSummary | undefined; task?.phase !== 'completed'; presses++) {
      // With 10 faults, the 32nd press fails instead of looping for ever.
      assert.ok(presses <= 3 * trial.faults, `seed ${seed}: no end: ${JSON.stringify(task)} ${uploader.complaints}`)
      const answer = uploader.ask<{ task: CloudTransferSummary }>({ path: join(folder, '数据') })
      // An uploader that dies rejects the question, and one without an account answers without a
      // task; both lead to another press.
      task = (await answer.catch(() => undefined))?.task
      await restarts
    }
    // Missing, extra and altered files all fail here, as does quota that is still reserved.
    assert.deepEqual(await drive.ask({}), { contents: expected, reservedBytes: 0 }, `seed ${seed}`)
    assert.deepEqual(await partsSentAgain(data), [], `seed ${seed}`)
    assert.equal(uploader.complaints + drive.complaints, '')
    return { faults: trial.faults - plan.faults.length, presses }
  } finally {
    // Pending restarts are awaited first, or a process could start after the kills and stay
    // behind.
    await restarts.finally(() => Promise.all([uploader.kill(), drive.kill()]))
  }
}

/** The kinds take turns, at random places. A sixth of the way is the large file's. */
function planFaults({ files, largeBytes, faults, seed }: Trial): FaultPlan {
  const random = seededRandom(seed)
  const smallRequests = 2 * files
  // Sorted, so that the distances between neighbours are never negative: places 30 and 75 become
  // `after` values of 30 and 45.
  const places = Array.from({ length: faults }, () => random() * smallRequests).sort((one, other) => one - other)
  // For 200 files and 40 MiB, 400 / 5 / 5 parts gives each part a weight of 16; the five make 80
  // of 480 in all.
  return {
    partWeight: smallRequests / 5 / (largeBytes / (8 * MiB)),
    faults: places.map((place, index) => ({
      kind: faultKinds[(seed + index) % faultKinds.length] as FaultKind,
      after: place - (places[index - 1] ?? 0),
    })),
  }
}

async function partsSentAgain(data: string): Promise<string[]> {
  const confirmed = new Set<string>()
  const repeats: string[] = []
  for (const line of (await readFile(join(data, 'parts.log'), 'utf8')).trim().split('\n')) {
    const { objectId, part, stored } = JSON.parse(line)
    const name = `${objectId}/${part}`
    // Tested before the part is added, so its first stored arrival is no repeat. A part logged as
    // not stored may come again; after a stored one, any further arrival counts.
    if (confirmed.has(name)) repeats.push(name)
    if (stored) confirmed.add(name)
  }
  return repeats
}
