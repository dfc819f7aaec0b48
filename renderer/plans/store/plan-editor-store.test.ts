/*
 * Tests that a save which breaks off can be taken up again without repeating what was done. The
 * first test lets the service refuse one of three operations and continues in a second editor on
 * the same drafts. The second ends the window after each possible number of steps and counts the
 * plans that a next window leaves on the service.
 */
import { expect, test } from 'vitest'
import { aPlanRun } from '../../../common/plans/plans.fixture.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { startServices } from '../../../tests/support/services.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'
import { refusal } from '../../account/scripted-service.fixture.ts'
import { CloudPlansClient } from '../client/cloud-plans-client.ts'
import { PlanRequestError } from '../client/plan-request-error.ts'
import { PlanEditorStore } from './plan-editor-store.ts'
import { aPlansService, applied, plan } from './plans-page.fixture.ts'

test('a save that fails half way goes on with what is left', async () => {
  const first = aPlanRun({ id: '1' })
  const second = aPlanRun({ id: '2' })
  const untouched = aPlanRun({ id: '3' })
  const config = { ...plan.config, note: '改过' }
  const { connect, answers, fake } = aPlansService({
    [`PATCH /${plan.id}`]: applied({ ...plan, revision: 2, config }),
    'POST /1/results': applied({ ...first, latest_result: { status: 'success', summary: '正常' } }),
    'POST /2/results': refusal(409),
  })
  const editor = new PlanEditorStore(connect())
  editor.open(plan, [first, second, untouched])
  editor.changeConfig(config)
  editor.changeResult('1', { summary: ' 正常 ' })
  editor.changeResult('2', { status: 'failed' })
  // The second result has no summary yet. This is found before the first request, so this attempt
  // adds nothing to the bodies listed below.
  await expect(editor.save()).rejects.toThrow('请填写修改后的执行结果摘要。')
  editor.changeResult('2', { summary: '污染' })
  await expect(editor.save()).rejects.toThrow('服务拒绝了请求。')

  answers['POST /2/results'] = applied(second)
  // A new editor knows just what was stored: the plan and the first result were applied and taken
  // out, so the second result is all it sends.
  const restarted = new PlanEditorStore(connect())
  await restarted.restore()
  await restarted.save()
  expect(restarted.state.edit).toBeNull()
  // Four requests for three operations: the plan, the first result with its summary trimmed, and
  // the second result twice, once refused and once applied.
  expect(fake.asked('vrd:business-request').map(({ body }) => body)).toMatchObject([
    { expected_revision: 1, config },
    { expected_revision: 1, status: 'success', summary: '正常', detail: '', artifacts: [] },
    ...Array(2).fill({ status: 'failed', summary: '污染' }),
  ])
})

test('a new plan stands once, after whichever step of its save the window dies', async () => {
  const services = await startServices()
  const token = services.tokenFor()

  // A window that ends when its steps are used up. Each read, write, request and reading of an
  // answer costs one, so it can also end after the service has acted but before the answer is
  // known.
  function aWindow(drafts: MemoryDrafts, life = { stepsLeft: Number.POSITIVE_INFINITY }) {
    async function step<Value>(work: () => Value): Promise<Value> {
      life.stepsLeft--
      if (life.stepsLeft < 0) throw new Error('The window is gone')
      return work()
    }
    const client = new CloudPlansClient({
      id: newId,
      storage: { read: key => step(() => drafts.read(key)), write: (key, it) => step(() => drafts.write(key, it)) },
      async request(path, method, body) {
        const answer = await step(() => services.request(`${method} /api/plans/v1${path}`, { token, body }))
        if (!answer.ok) throw new PlanRequestError(await answer.text(), undefined, answer.status)
        return step(() => answer.json())
      },
    })
    return { client, editor: new PlanEditorStore(client) }
  }

  const life = { stepsLeft: -1 }
  // A count below zero means that the window died during the save. The loop ends with the first
  // save that had steps enough.
  for (let steps = 0; life.stepsLeft < 0; steps++) {
    const drafts = new MemoryDrafts()
    drafts.write('plans-cloud-editor-v1', { revision: 0, config: plan.config })
    // The extra step pays for the read in `restore`, so that the counted ones fall within the
    // save.
    life.stepsLeft = 1 + steps
    const doomed = aWindow(drafts, life).editor
    await doomed.restore()
    await doomed.save().catch(() => {})

    // The next window has the same drafts and no limit. It settles the earlier operation before it
    // saves, or the plan could be created twice.
    const { client, editor } = aWindow(drafts)
    await editor.restore()
    await client.recover(editor.keepResult)
    await editor.save()
    // The service is shared by all rounds, so each must add exactly one plan: after round 0 there
    // is 1, after round 1 there are 2.
    expect(services.effects('plan.created'), `after ${steps} steps`).toHaveLength(steps + 1)
  }
  // Makes sure that the loop really went through several steps, and didn't end after a save that
  // had hardly any.
  expect(services.effects('plan.created').length).toBeGreaterThan(6)
})
