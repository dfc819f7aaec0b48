/*
 * Follows sub-agents from their start by a root conversation to their summary, their files, their
 * pictures and their end. Root and child are driven by one script function, which tells them apart
 * by the text of the message: the child is sent the word that the spawn call carries. The tests
 * then read the tree of agents from the view and open a child's conversation through its thread
 * id.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import type { WorkbenchView } from '../../../../common/workbench/index.ts'
import type { Script } from '../../../../services/model/scripts/language.ts'
import { addFiles } from '../../../../services/model/scripts/tools.ts'
import { steps } from '../../../../tests/support/services.ts'
import { aStartedDesktop } from '../signed-in-desktop.fixture.ts'
import { aWorkbench, hasEnded, workbenchOf } from './workbench.fixture.ts'

const { call, say, silence } = steps
/**
 * The message is the text that the child's run of a script receives, so it must stay equal to what
 * the scripts below compare with.
 */
const spawn = call('collaboration.spawn_agent', { task_name: 'writer', display_name: '写作', message: 'child' })
/**
 * The root's turn can end before the summary of its children is complete, so both are asked for.
 */
const isSummed = (view: WorkbenchView) => hasEnded(view) && view.agentTree?.summary?.complete

test('two sub-agents are shown with symbols and unread messages, which outlast a restart', async () => {
  const { act, write, until, project, services, folder, shutdown } = await aWorkbench()
  await writeFile(join(project, 'counts.csv'), 'x\n1\n')
  await write('让两个子智能体分头查看项目')
  const { agentTree: tree, state, sessionId: id } = await until(isSummed)
  const sessionId = id ?? ''

  expect(state?.items.at(-1)?.text).toMatch(/清点文件.*1 个文件.*查找表格.*counts\.csv/s)
  expect(tree?.nodes).toMatchObject([
    { displayName: '清点文件', status: 'completed', unread: 2, preview: '项目里共有 1 个文件。' },
    { displayName: '查找表格', status: 'completed', unread: 2 },
  ])
  expect(tree?.treeStatus).toBe('completed')
  expect(tree?.summary?.turns).toMatchObject([
    { pendingSummary: false, children: [{ verification: 'read_by_root' }, { verification: 'read_by_root' }] },
  ])
  // The set drops equal ids, so a size of 2 means that the two children have different symbols.
  expect(new Set(Object.values(tree?.symbolsByThreadId ?? {}).map(symbol => symbol.id)).size).toBe(2)

  const threadId = tree?.nodes[0]?.threadId ?? ''
  // Opening the first child as observed marks its messages as read. That is why its unread count
  // of 2 is 0 after the restart, while the other child keeps its 2.
  const { agentTree: opened } = await act('agentView', { sessionId, threadId, observed: true })
  expect(opened?.selectedState?.items.map(({ type }) => type)).toContain('commandExecution')
  // The root's own id isn't accepted as a child's thread, nor, on the next line, a child's id as
  // the session.
  await expect(act('agentView', { sessionId, threadId: sessionId, observed: true })).rejects.toThrow()
  await expect(act('agentHistory', { sessionId: threadId, threadId })).rejects.toMatchObject({ code: 'AGENT_STALE' })

  // The first desktop must be down before a second one starts on the same folder, and what the
  // second shows can then come only from what was saved.
  await shutdown.shutdownServices()
  const restarted = workbenchOf(await aStartedDesktop(services, folder))
  const { agentTree: restored } = await restarted.until(({ agentTree }) => agentTree?.summary?.complete)
  expect(restored?.nodes.map(({ unread }) => unread)).toEqual([0, 2])
  expect(restored?.symbolsByThreadId).toEqual(tree?.symbolsByThreadId)
  expect(restored?.summary?.turns[0]?.children).toEqual(tree?.summary?.turns[0]?.children)
})

test("a child's file can be handed over only after the root has read the summary", async () => {
  const { write, until, project, services } = await aWorkbench()
  const handOver = call('report_deliverables', { paths: ['methods.md'] })
  // The root offers the child's file twice. The first attempt comes back as a refusal, which the
  // root keeps and says at the end, so that the test can read it from the conversation. Each yield
  // hands steps to the model and gives back the outputs of its calls.
  services.model.script = function* ({ text }) {
    if (text === 'child') {
      yield* addFiles({ 'methods.md': '方法' })
      yield [handOver]
      return [say('写好了')]
    }
    yield [spawn]
    yield [call('collaboration.wait')]
    const [refusal = ''] = yield [handOver]
    // Asks again, one model response at a time, until the summary lists reviewed children; handing
    // over before that would be refused once more.
    while (!(yield [call('get_subagent_summary')])[0]?.includes('reviewedChildren'));
    yield [handOver]
    return [say(refusal)]
  } satisfies Script
  await write('root')
  const { agentTree, state } = await until(isSummed)

  const path = join(project, 'methods.md')
  // The line break at the end comes from adding the file through the tool, since the script gives
  // the text without one.
  expect(await readFile(path, 'utf8')).toBe('方法\n')
  expect(state?.items.at(-1)?.text).toContain('SUMMARY_REVIEW_REQUIRED')
  expect(agentTree?.summary?.turns[0]).toMatchObject({
    children: [{ scope: 'child', files: [path], deliverables: [{ path }], verification: 'registered_by_root' }],
    files: [{ target: path, needsReview: false }],
  })
})

test('a picture that a child has looked at opens from its conversation', async () => {
  const { act, write, until, project, services, shell } = await aWorkbench()
  await sharp({ create: { width: 2, height: 2, channels: 3, background: 'gray' } }).toFile(join(project, 'gel.png'))
  services.model.script = function* ({ text }) {
    // The child looks at the picture and speaks; the root spawns, waits and then speaks. Both end
    // with the same sentence.
    yield text === 'child' ? [call('view_image', { path: 'gel.png' })] : [spawn]
    if (text !== 'child') yield [call('collaboration.wait')]
    return [say('看过了')]
  } satisfies Script
  await write('root')
  const { sessionId, agentTree } = await until(
    ({ agentTree }) => agentTree?.nodes[0]?.status === 'completed' && agentTree.treeStatus === 'completed',
  )
  const agentThreadId = agentTree?.nodes[0]?.threadId ?? ''
  const opened = await act('agentView', { sessionId: sessionId ?? '', threadId: agentThreadId, observed: true })
  const itemId = opened.agentTree?.selectedState?.items.find(({ imageView }) => imageView)?.id

  // The two calls below differ only in the child's thread id: with it the picture opens, and
  // without it the same item is unavailable.
  const inspect = (where: object) => shell.messages.invoke('vrd:inspect-image', { sessionId, itemId, ...where })
  expect(await inspect({ agentThreadId })).toMatchObject({ ok: true })
  expect(await inspect({})).toMatchObject({ code: 'IMAGE_UNAVAILABLE' })
})

test('a stop ends the child too, and the next turn finds it again', async () => {
  const { act, write, until, services } = await aWorkbench()
  services.model.script = function* ({ text }) {
    if (text === 'child') return [say('开始'), silence()]
    yield [spawn]
    return [silence()]
  } satisfies Script
  await write('root')
  // A preview shows that the child has already spoken, so the stop meets a child in the middle of
  // its turn.
  const running = await until(({ agentTree }) => agentTree?.nodes[0]?.preview)
  const sessionId = running.sessionId ?? ''
  expect(running.agentTree?.nodes[0]?.status).toBe('running')
  await act('stop', { sessionId })
  await until(({ state }) => state?.status === 'interrupted')

  // The script above is still set and would spawn and fall silent again for this text, so the next
  // turn is given an answer that ends.
  services.model.next([say('好')])
  await write('again', 'sendNow')
  const { agentTree } = await until(({ state }) => state?.status === 'completed')
  expect(agentTree?.nodes).toMatchObject([{ status: 'interrupted', activeTurnId: null }])
})
