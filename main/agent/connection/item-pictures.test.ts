/*
 * Runs two screenshot calls through a scripted runtime and checks how the resulting pictures are
 * named and numbered.
 */
import { expect, test } from 'vitest'
import { aRuntimeItem } from '../../../tests/support/scripted-runtime/index.ts'
import { aPng } from '../images/images.fixture.ts'
import { aRunningTurn } from './scripted-connection.fixture.ts'

test('screenshots of the task’s browser are numbered under one name', async () => {
  // A minimal browser link; each test call adds its own `image`, which here returns a PNG for any
  // item.
  const browser = { config: 'browser=true', valid: () => true, finished() {}, close: async () => {} }
  const { connection, runtime, turn } = await aRunningTurn({
    playwrightFactory: async () => ({ ...browser, image: async () => aPng() }) as never,
  })
  const call = { server: 'vrd_browser', tool: 'browser_take_screenshot', arguments: {}, result: null, error: null }
  const images = []
  // Each call starts, completes and is inspected before the next begins, so the expected versions
  // 1 and 2 follow the order of the calls.
  for (const id of ['first', 'second']) {
    runtime.notify('item/started', {
      ...turn,
      item: aRuntimeItem('mcpToolCall', { ...call, id, status: 'inProgress' }),
    })
    runtime.notify('item/completed', { ...turn, item: aRuntimeItem('mcpToolCall', { ...call, id }) })
    images.push(await connection.inspectImage(`${turn.turnId}:${id}`))
  }
  expect(images.map(({ name, imageVersion }) => [name, imageVersion])).toEqual([
    ['网页截图.png', 1],
    ['网页截图.png', 2],
  ])
})
