/*
 * Runs the catalog against real files in a temporary folder and a stubbed runtime. Most tests list
 * first, keep the function that opens the listed skill, change one thing and then expect a certain
 * error code. The remaining ones count how often the runtime is stopped, which depends on whether
 * the catalog created it or borrowed it from the context.
 */
import { mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { SkillsSnapshot } from '../../../common/agent/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { Emitter } from '../../../lib/pure/emitter.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { RuntimeClient, RuntimeClientEvents } from '../runtime-client.ts'
import { type SkillContext, SkillsCatalog } from './skills-catalog.ts'

/** One skill, whose listed path is a link to its text. */
async function aCatalog(text = '# qPCR', name = 'SKILL.md') {
  const cwd = await temporaryFolder()
  const path = join(cwd, name)
  const target = join(cwd, 'body.md')
  await writeFile(target, text)
  await symlink(target, path)
  const skill = { name: 'qpcr', path, enabled: true }
  const runtime = {
    events: new Emitter<RuntimeClientEvents>(),
    // The skill is copied on each request, so a later change to `skill` shows in the next answer
    // but leaves the metadata of an earlier listing as it was.
    request: async () => ({ data: [{ cwd, skills: [{ ...skill }], errors: [] }] }),
    stop: vi.fn(async () => {}),
  }
  const client = runtime as unknown as RuntimeClient
  const context: SkillContext = { key: 'a', cwd, client: null, create: async () => client }
  // The context is copied too. Without that the catalog would hold the very object that a test
  // changes, and its comparison of old and new would find no difference.
  const catalog = new SkillsCatalog({ readContext: async () => ({ ...context }), newId, report: () => {} })

  /** Returns the function that opens the listed skill. */
  async function list() {
    const { generation, skills } = (await catalog.action({ kind: 'list' })) as SkillsSnapshot
    return () => catalog.action({ kind: 'detail', generation, id: skills[0]?.id ?? '' })
  }
  return { catalog, context, runtime, client, skill, cwd, path, target, list }
}

test.each([
  [262_144, false],
  [262_145, true],
])('a body of %i bytes is truncated: %s', async (size, truncated) => {
  // The limit is 256 KiB, which is 262,144 bytes. A body of exactly that size is whole, and one
  // byte more is cut back to it.
  const open = await (await aCatalog('x'.repeat(size))).list()
  expect(await open()).toMatchObject({ markdown: 'x'.repeat(262_144), truncated })
})

/**
 * Changes one thing in the world between listing a skill and opening it.
 */
type Change = (world: Awaited<ReturnType<typeof aCatalog>>) => unknown

// The rows reach the same error by different ways: the file's stamps, the fresh answer of the
// runtime, a dropped listing, another context key, or a newer generation.
test.each<[string, Change]>([
  ['the file is replaced', ({ target }) => writeFile(`${target}~`, '# qPCR').then(() => rename(`${target}~`, target))],
  ['the file is gone', ({ target }) => rm(target)],
  ['the link leads elsewhere', ({ path }) => rm(path).then(() => symlink(import.meta.filename, path))],
  ['the runtime describes it differently', ({ skill }) => Object.assign(skill, { enabled: false })],
  [
    'a change is reported',
    ({ runtime }) => runtime.events.emit('notification', { method: 'skills/changed', params: {} }),
  ],
  ['the runtime has died', ({ runtime }) => runtime.events.emit('disconnected')],
  ['another session is open', ({ context }) => Object.assign(context, { key: 'b' })],
  ['the skills are listed again', ({ list }) => list()],
])('a listed skill is not shown after %s', async (_, change) => {
  const world = await aCatalog()
  const open = await world.list()
  await change(world)
  await expect(open()).rejects.toMatchObject({ code: 'SKILL_SNAPSHOT_STALE' })
})

test('only a regular file that is named SKILL.md is read', async () => {
  // Listing succeeds even though the file has the wrong name. The catalog keeps no identity for
  // it, and only opening it fails.
  const misnamed = await (await aCatalog('key', 'id_rsa')).list()
  await expect(misnamed()).rejects.toMatchObject({ code: 'SKILL_BODY_UNAVAILABLE' })

  const { list, target } = await aCatalog()
  const open = await list()
  // The link now leads to a folder. Reading the new identity fails by itself before any stamps are
  // compared, hence a code other than the stale one.
  await rm(target).then(() => mkdir(target))
  await expect(open()).rejects.toMatchObject({ code: 'SKILL_NOT_LOCAL' })
})

test('its own runtime is stopped when it moves on, and a borrowed one never', async () => {
  const { catalog, context, runtime, client, list } = await aCatalog()
  await list()
  // The key and the client are the same as before, so the second listing uses the runtime that the
  // first one created.
  await list()
  expect(runtime.stop).not.toHaveBeenCalled()
  // A context client of null becomes a real one, so the next listing attaches anew and stops the
  // created runtime. The close then lets go of the borrowed one without stopping it, which leaves
  // the count at one.
  context.client = client
  await list()
  await catalog.close()
  expect(runtime.stop).toHaveBeenCalledOnce()
})

test('a runtime that comes up during a close is stopped before the close ends', async () => {
  const { catalog, context, runtime, client, list } = await aCatalog()
  const started = deferred<RuntimeClient>()
  context.create = vi.fn(() => started.promise)
  // The expectation is attached at once, because the rejection comes while the test is still
  // waiting for the close.
  const refused = expect(list()).rejects.toMatchObject({ code: 'SKILL_SNAPSHOT_STALE' })
  // The close has to come after the start has begun. Earlier, the catalog would not yet be waiting
  // for a runtime that it must stop.
  await vi.waitFor(() => expect(context.create).toHaveBeenCalled())
  const closed = catalog.close()
  started.resolve(client)
  await closed
  expect(runtime.stop).toHaveBeenCalledOnce()
  await refused
})
