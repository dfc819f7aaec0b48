/*
 * Runs a whole task on an `UpstreamModel` that talks to a local endpoint, then checks the
 * authorization headers which that endpoint received.
 */
import { expect, test } from 'vitest'
import { settingsFor, upstreamKey } from '../../../services/model/upstream/upstream.fixture.ts'
import { UpstreamModel } from '../../../services/model/upstream/upstream-model.ts'
import { startModelEndpoint } from '../../../tests/support/services/model-endpoint.ts'
import { walkWholeTask, wholeTaskAnswer } from './chat-completions-task.fixture.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

test('with VIRELO_MODEL_URL set, a whole task runs on that model through the local services', async () => {
  const { origin, received } = await startModelEndpoint(wholeTaskAnswer)
  const settings = settingsFor(`${origin}/v1`)
  const workbench = await aWorkbench({ model: settings && new UpstreamModel(settings) })
  await walkWholeTask(workbench, workbench.project)
  // The set folds repeated headers into one, so a single request without the key, or no request at
  // all, fails the comparison.
  expect(new Set(received.map(({ authorization }) => authorization))).toEqual(new Set([`Bearer ${upstreamKey}`]))
})
