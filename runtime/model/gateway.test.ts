/*
 * Runs the runtime against the project's local gateway in place of a simple scripted endpoint, to
 * see that both sides agree on the protocol. The model behind the gateway follows a script, while
 * the gateway itself checks requests, tokens and quotas. One test sends it the difficult kinds of
 * history, the other lets it fail and refuse, and reads the outcome with the desktop's own
 * parsers.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { parseGatewayFailure, quotaNoticeFromError } from '../../common/turn-failures/index.ts'
import { defaultModelId } from '../../services/model/model-entry.ts'
import { aSession } from '../../tests/support/runtime/index.ts'
import { startServices, steps } from '../../tests/support/services.ts'

// The local gateway shares no code with the runtime, and refuses what a real model service would.

async function aGatewaySession() {
  // The services come first, since the runtime's configuration needs their origin and a token. The
  // header asks the gateway for the second version of its error contract, the one failure.ts
  // recognises.
  const services = await startServices()
  const session = await aSession({
    lines: [
      `model_providers.vrd.base_url="${services.origin}/api/model/v1"`,
      'model_providers.vrd.http_headers={"X-VRD-Gateway-Error-Contract"="2"}',
    ],
    env: { VRD_MODEL_API_KEY: services.tokenFor() },
    catalogEntry: { slug: defaultModelId, apply_patch_tool_type: 'freeform' },
    thread: { model: defaultModelId },
  })
  return { ...session, services }
}

test('the gateway takes our requests: after calls, after an interrupted call and for a compaction', async () => {
  const { services, client, thread, folder } = await aGatewaySession()
  const patch = '*** Begin Patch\n*** Add File: notes.md\n+对照组是 B。\n*** End Patch'
  // Each list is one answer of the model, used in order. The patch and the command belong to the
  // first turn. The 240,000 reported tokens bring about a compaction, which takes the fourth
  // answer as its summary, and the last answer ends the third turn.
  services.model.next(
    [steps.think('先记下来。'), steps.say('我来写笔记。'), steps.call('apply_patch', { patch })],
    [steps.call('run_command', { command: 'true', outside_sandbox: true })],
    [steps.say('好的。'), steps.reportUsage(240_000)],
    [steps.say('摘要。')],
    [steps.say('完成了。')],
  )
  const turnId = await thread.send('记下对照组')
  // Waiting for the approval request makes sure that the command is still unanswered when the
  // interruption arrives. The next turn then has to send a history with a cut-off call.
  await client.nextRequest('item/commandExecution/requestApproval')
  await client.request('turn/interrupt', { threadId: thread.id, turnId })
  await thread.end()
  await thread.run('不用运行了')
  await thread.run('继续')

  // The main check: the gateway found nothing to object to in any of the requests.
  expect(services.refusals).toEqual([])
  expect(readFileSync(join(folder, 'notes.md'), 'utf8')).toBe('对照组是 B。\n')
  expect(await thread.items('reasoning')).toMatchObject([{ summary: ['先记下来。'], status: 'completed' }])
  expect(await thread.items('contextCompaction')).toMatchObject([{ status: 'completed' }])
  // Text that came along with a call is commentary, and text that ends a turn is the final answer.
  // The summary isn't among them, as it was never said to the user.
  expect((await thread.items('agentMessage')).map(({ text, phase }) => [text, phase])).toEqual([
    ['我来写笔记。', 'commentary'],
    ['好的。', 'final_answer'],
    ['完成了。', 'final_answer'],
  ])
})

test("the desktop's own readers understand how we pass on a failure and a used-up quota", async () => {
  const { services, thread } = await aGatewaySession()
  services.model.next([steps.fail('MODEL_UPSTREAM_REJECTED')])
  const failed = await thread.run('你好')
  // The code has to survive the way through the stream, ModelFailure and the turn's stored error.
  expect(parseGatewayFailure(failed.error?.divurErrorInfo)).toMatchObject({ code: 'MODEL_UPSTREAM_REJECTED' })

  // From here the gateway itself refuses, so no further answer is scripted for the model.
  services.office.quotas.useUp(services.trial.id, 'week')
  const refused = await thread.run('你好')
  expect(quotaNoticeFromError(refused.error ?? {})).toMatchObject({ code: 'QUOTA_WEEK_EXCEEDED' })
})
