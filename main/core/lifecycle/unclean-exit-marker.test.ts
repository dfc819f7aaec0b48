/*
 * Takes one marker through three starts in a fresh folder, with a finish only before the last, so
 * each answer shows how the run before it ended.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { UncleanExitMarker } from './unclean-exit-marker.ts'

test('only a run that never finished is reported to the next one', async () => {
  const marker = new UncleanExitMarker(join(await temporaryFolder(), 'observability'))

  expect(await marker.start()).toBe(false)
  expect(await marker.start()).toBe(true)
  await marker.finish()
  expect(await marker.start()).toBe(false)
})
