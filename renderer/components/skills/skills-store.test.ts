/*
 * Checks that the skills store shows just the newest listing, by holding back the answers of a
 * fake desktop and releasing them in order.
 */
import { expect, test } from 'vitest'
import type { SkillsSnapshot } from '../../../common/agent/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { SkillsStore } from './skills-store.ts'

const aListing = (cwd: string): SkillsSnapshot => ({ generation: cwd, cwd, userContext: false, skills: [], errors: [] })

test('a listing that a push or another project has overtaken is never shown', async () => {
  const fake = new FakeDesktop()
  const answers = fake.hold('vrd:skills')
  const store = new SkillsStore(fake.desktop)
  const shown = new Set<string | undefined>()
  store.subscribe(() => shown.add(store.state.snapshot?.cwd))
  const stop = store.watch()
  stop()
  store.setContext({ projectId: 'second' })
  // The second of three requests: the stopped watch made the first, and the push below makes the
  // third.
  store.watch()
  fake.push('vrd:skills-changed')
  await expect.poll(() => answers).toHaveLength(3)
  // Released oldest first, so each overtaken answer gets its chance to be shown before the latest.
  for (const [index, cwd] of ['first project', 'before the push', 'latest'].entries())
    answers[index]?.resolve(aListing(cwd) as never)
  await expect.poll(() => store.state.loading).toBe(false)
  expect([...shown]).toEqual([undefined, 'latest'])
})
