import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { aSession, call, resultsOf } from '../../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { reconcileDeliverables, reconcileHitl } from '../reconciliation/index.ts'
import { FakeHost } from '../request-host.fixture.ts'
import { serveToolCall } from './serve-tool-call.ts'
import { dynamicToolsFor } from './thread-tools.ts'

test('the runtime takes every definition, and its history confirms an answer and a registration', async () => {
  const dynamicTools = dynamicToolsFor({
    subagentSummary: true,
    sandbox: true,
    browser: 'all',
    cloudDrive: true,
    localPlans: true,
    webSearch: true,
  })
  const { client, thread, model } = await aSession({ thread: { dynamicTools } })
  const path = await temporaryFolder()
  await writeFile(join(path, 'report.md'), '# TPM')
  model.script(
    call('request_user_input', { purpose: 'decision', questions: [aQuestion()] }),
    call('discover_tools', { query: 'web search' }),
    call('vrd_web_search', { query: 'TPM' }, 'vrd'),
    call('report_deliverables', { paths: ['report.md'] }),
  )
  const turnId = await thread.send('Normalise')
  const host = new FakeHost({ webSearchAdapter: { execute: async () => ({ sources: [] }) } })
  Object.assign(host.state, { threadId: thread.id, turnId, workspace: { path } })
  host.client.request.mockImplementation((method, params) => client.requestUnchecked(method, params))
  host.client.respond = (id, result) => client.send({ id, result })
  async function serveNext() {
    const { id, params } = await client.nextRequest('item/tool/call')
    await serveToolCall(host, { id, method: 'item/tool/call', params })
    return `${turnId}:${params.callId}`
  }

  const key = await serveNext()
  await host.hitl.action({ key, operation: 'submit', answers: ['FPKM'] })
  await serveNext()
  await serveNext()
  await thread.end()
  await reconcileHitl(host, key, host.persist)
  await reconcileDeliverables(host, turnId)

  expect(resultsOf(model.lastRequest)).toContain('{"sources":[]}')
  expect(host.records[key]).toMatchObject({ status: 'answered', answers: ['FPKM'] })
  expect(host.state.items.flatMap(item => item.deliverables ?? [])).toEqual([
    { path: join(path, 'report.md'), name: 'report.md' },
  ])
})
