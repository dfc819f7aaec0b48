/*
 * Runs the helper's `prepare`, `cancel`, `install` and `recover` on real folders, archives and
 * processes. Each test builds an installation of 1.0.0 and a plan that leads to 2.0.0, then drives
 * the steps in the order the phases demand. Shell scripts stand in for the versions, and what they
 * print to stderr reaches the launch log, which shows who was started last.
 */
import { spawnSync } from 'node:child_process'
import { mkdir, readdir, readFile, readlink, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { isRunning } from '../../../lib/is-running.ts'
import { smallDisk } from '../../../tests/support/machine/small-disk.ts'
import { makeTar, type TarEntry } from '../../../tests/support/samples/tar.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aFile, aReader, aRelease } from '../feed/releases.fixture.ts'
import { healthMarkerBeside, planPathIn, writePlan } from '../install/install-plan.ts'
import { newPlan, usualPatience } from '../install/install-transaction.ts'
import { cancel, prepare } from './prepare.ts'
import { install, recover } from './replace.ts'
import { Transaction } from './transaction.ts'

const { keys } = aReader()
/**
 * `exec` lets the sleep keep the shell's process ID, so a signal to the launched process ends it.
 * The script writes no health marker, so unless a test writes one this version counts as hanging.
 */
const start = { name: 'virelo-desktop/versions/2.0.0/start', text: '#!/bin/sh\nexec sleep 600\n' }
const anArchive = async (entries: TarEntry[]) => gzipSync(await makeTar(entries))
const forged = await anArchive([{ ...start, text: 'forged' }])

interface Circumstances {
  entries?: TarEntry[]
  swapped?: Buffer
  plan?: object
  target?: string
  userData?: string
}

/**
 * `swapped` replaces only the download, while the plan and its envelope still describe the archive
 * made from `entries`. `plan` is spread last and can override what was signed.
 */
async function aTransaction({ entries = [start], swapped, plan, ...given }: Circumstances = {}) {
  const { userData = await temporaryFolder(), target = await temporaryFolder() } = given
  await mkdir(join(target, 'versions/1.0.0'), { recursive: true })
  await writeFile(join(target, 'versions/1.0.0/start'), '#!/bin/sh\necho the old one runs >&2\n', { mode: 0o755 })
  await symlink('versions/1.0.0', join(target, 'current'))
  const installer = join(userData, 'download')
  const archive = await anArchive(entries)
  await writeFile(installer, swapped ?? archive)
  const planned = newPlan({ userData, target, runningVersion: '1.0.0', patience: usualPatience }, aRelease(archive))
  // `spawnSync` returns once `true` has ended, so its process ID stands for an application that
  // has already quit and `install` needn't wait for it.
  await writePlan(planPathIn(userData), { ...planned, installer, parentPID: spawnSync('true').pid, ...plan })
  return { transaction: await Transaction.open(planPathIn(userData)), userData, target }
}

// The first two cases differ in the plan: with the old digest the copy fails the comparison, with
// the forged one the digest is missing from the signed files. In the last case the archive
// unpacks, but `versions/2.0.0/start` isn't there.
test.each<[string, Circumstances, string]>([
  ['was swapped after the check', { swapped: forged }, 'not the one that was signed'],
  [
    'was swapped together with its digest',
    { swapped: forged, plan: aFile({}, forged) },
    'differs from the signed release',
  ],
  ['is planned as another version', { plan: { version: '3.0.0' } }, 'differs from the signed release'],
  ['has no signature', { plan: { envelope: {} } }, '更新发布签名无效'],
  ['climbs out', { entries: [start, { name: 'virelo-desktop/../../escaped' }] }, 'path that is not allowed'],
  ['links out', { entries: [start, { name: 'virelo-desktop/out', linkname: '../..' }] }, 'link that is not allowed'],
  ['holds another version', { entries: [{ name: 'virelo-desktop/versions/3.0.0/start' }] }, 'ENOENT'],
])('an archive that %s is refused, and nothing of it stays', async (_, circumstances, reason) => {
  const { transaction, userData, target } = await aTransaction(circumstances)

  await expect(prepare(transaction, keys)).rejects.toThrow(reason)
  // `prepare` records its phase last, so after a failure the plan is still `created` and `cancel`
  // accepts it.
  await cancel(transaction)

  expect(await readdir(target)).toEqual(['current', 'versions'])
  expect(await readdir(userData)).toEqual(['download', 'plan.json'])
})

test('a folder without the link needs a manual installation', async () => {
  const { transaction, target } = await aTransaction()
  // Without the link no current version is found, which can't equal the plan's 1.0.0.
  await rm(join(target, 'current'))
  await expect(prepare(transaction, keys)).rejects.toMatchObject({ code: 'MANUAL_INSTALL_REQUIRED' })
})

test('so does a read-only installation', async context => {
  const disk = await smallDisk(context)
  const { transaction } = await aTransaction({ target: disk.folder })
  // Only now, since `aTransaction` has to write the old version there first.
  disk.makeReadOnly()
  await expect(prepare(transaction, keys)).rejects.toMatchObject({ code: 'MANUAL_INSTALL_REQUIRED' })
})

test('a disk that is too small for the new version gets its space back', async context => {
  const { folder } = await smallDisk(context, 1024 * 1024)
  // Two MiB of one letter shrink to a few KiB, so the download and its copy fit on the disk of one
  // MiB and only unpacking runs out of space.
  const large = { name: 'virelo-desktop/versions/2.0.0/large', text: 'x'.repeat(2 * 1024 * 1024) }
  const { transaction } = await aTransaction({ userData: folder, target: folder, entries: [start, large] })

  await expect(prepare(transaction, keys)).rejects.toThrow('ENOSPC')
  await cancel(transaction)

  expect(await readdir(folder)).toEqual(['current', 'download', 'plan.json', 'versions'])
})

test('a disk that fills up after the application has quit leaves the user in the old version', async context => {
  const { folder, fill } = await smallDisk(context, 1024 * 1024)
  const { transaction } = await aTransaction({ userData: folder, target: folder })
  await prepare(transaction, keys)
  // The unpacked version lies in the staging folder by now. Removing it is what makes room for the
  // plan and the launch log during the rollback.
  await fill()

  await install(transaction)

  expect(transaction.plan.phase).toBe('rolled-back')
  await expect.poll(() => readFile(transaction.launchLog, 'utf8')).toBe('the old one runs\n')
})

test('a version that hangs at its start is ended, and the old one is started', async () => {
  const { transaction, target } = await aTransaction()
  await prepare(transaction, keys)

  await install(transaction, 100)

  expect(transaction.plan.phase).toBe('rolled-back')
  // Starting the old version doesn't record its process ID, so the plan still names the one that
  // hung.
  expect(isRunning(Number(transaction.plan.launchedPID))).toBe(false)
  expect(await readlink(join(target, 'current'))).toBe('versions/1.0.0')
  // `install` returns once the old version has been spawned, so its output may come a little
  // later.
  await expect.poll(() => readFile(transaction.launchLog, 'utf8')).toBe('the old one runs\n')
})

test('a new version that gives way to another start is started again', async () => {
  // Each start adds an empty line to `starts` in the target folder. The first counts 1 and exits
  // with 0, which `install` takes for giving way; the second counts 2 and stays.
  const text = '#!/bin/sh\necho >> starts\n[ $(wc -l < starts) = 1 ] || exec sleep 600\n'
  const { transaction, target } = await aTransaction({ entries: [{ ...start, text }] })
  await prepare(transaction, keys)
  // Not awaited yet, because the marker has to appear while `install` is polling for it.
  const installed = install(transaction)
  await expect.poll(() => readFile(join(target, 'starts'), 'utf8').catch(() => '')).toBe('\n\n')
  const { nonce, version } = transaction.plan
  await writeFile(healthMarkerBeside(transaction.planPath), JSON.stringify({ nonce, version }))

  await installed

  expect(transaction.plan.phase).toBe('confirmed')
  // A confirmed version is left running, so the test has to end it.
  process.kill(Number(transaction.plan.launchedPID))
})

test('an interrupted installation ends in the version that was installed by hand meanwhile', async () => {
  // This is the phase that a helper killed while starting the new version leaves behind, and one
  // of the two that `recover` accepts.
  const { transaction, target } = await aTransaction({ plan: { phase: 'launching' } })
  await mkdir(join(target, 'versions/3.0.0'))
  await writeFile(join(target, 'versions/3.0.0/start'), '#!/bin/sh\necho the newest runs >&2\n', { mode: 0o755 })
  await rm(join(target, 'current'))
  // The link now names neither the plan's version nor its old one, and `recover` has to follow it
  // instead of going back to 1.0.0.
  await symlink('versions/3.0.0', join(target, 'current'))

  await recover(transaction)

  await expect.poll(() => readFile(transaction.launchLog, 'utf8')).toBe('the newest runs\n')
})
