/*
 * Runs the workspace guard against real folders and symbolic links on disk. A helper builds a
 * fresh tree with two accounts' folders, lookalike names and links in both directions, and the
 * tests compare the failure that comes back with the expected code. Changing the account key
 * between reads stands for an account switch in the middle of a call.
 */
import { mkdir, realpath, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { failureOf } from '../account.fixture.ts'
import { QaWorkspaceGuard } from './qa-workspace-guard.ts'

const own = 'a'.repeat(64)
const other = 'b'.repeat(64)

async function aGuard(accountKey = () => own) {
  // Resolved first, because the guard refuses a base whose real path differs from the given one,
  // and a temporary folder may itself be reached through a link.
  const outside = await realpath(await temporaryFolder())
  const base = join(outside, 'qa-workspaces')
  // The twin begins with the account folder's whole name and "..dots" begins with two dots, so a
  // plain comparison of text prefixes would judge both wrongly.
  for (const folder of [`${own}/project`, `${own}/..dots`, `${own}-twin`, other])
    await mkdir(join(base, folder), { recursive: true })
  // One link lies inside and leads out, the other lies outside and leads in. Where a link ends
  // decides, not where it lies.
  await symlink(outside, join(base, own, 'way-out'))
  await symlink(join(base, own, 'project'), join(outside, 'way-in'))
  return { base, outside, guard: new QaWorkspaceGuard({ baseFolder: base, accountKey }) }
}

test.each([
  ['.', true],
  ['project', true],
  ['..dots', true],
  ['../../way-in', true],
  ['..', false],
  [`../${other}`, false],
  [`../${own}-twin`, false],
  ['way-out', false],
  ['project/../..', false],
])("%s, seen from the account's folder, passes: %s", async (path, passes) => {
  const { guard } = await aGuard()
  // Put together as text, since join would resolve the ".." parts before the guard saw them.
  const outcome = await failureOf(guard.check(`${await guard.root()}/${path}`))
  expect(outcome).toMatch(passes ? 'no failure' : 'QA_WORKSPACE_REQUIRED')
})

test.each([
  ["the account's folder", own, other],
  ["the account's folder", own, 'nowhere'],
  ['the base', '.', '..'],
])('%s is refused as a link (%s to %s)', async (_, link, target) => {
  const { base, guard } = await aGuard()
  // The folder has to go before a link can take its name. The target "nowhere" doesn't exist, so
  // that case covers a dangling link.
  await rm(join(base, link), { recursive: true })
  await symlink(join(base, target), join(base, link))
  expect(await failureOf(guard.root())).toMatch('QA_WORKSPACE_SYMLINK')
})

test("a key that isn't a service account's, or that changes meanwhile, gets no folder", async () => {
  expect(await failureOf((await aGuard(() => '../local')).guard.root())).toMatch('QA_WORKSPACE_OWNER_INVALID')
  // A check reads the key four times: at its start, at the start of root, at the end of root and
  // after realpath. Changing after two reads trips the test in root, after three the last one in
  // check.
  for (const readsBeforeChange of [2, 3]) {
    let reads = 0
    const { base, guard } = await aGuard(() => (++reads > readsBeforeChange ? other : own))
    expect(await failureOf(guard.check(join(base, own)))).toMatch('ACCOUNT_CHANGED')
  }
})
