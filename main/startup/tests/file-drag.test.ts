/*
 * Follows a drag from the request that prepares a file, through the ticket it yields, to the start
 * message that spends the ticket. One test checks who may start a drag and what a returning path
 * is recognised as, the other what the window hears when the source has gone in between. Both
 * build on a workbench with two helpers, one that turns a refusal into a thrown error and one that
 * waits for the pushed error.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { DragSource } from '../../../common/drive/index.ts'
import { TestMessenger } from '../../../tests/support/services/messenger.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

async function aDraggingWindow() {
  const workbench = await aWorkbench()
  const { shell, ask } = workbench
  async function prepare(source: DragSource): Promise<string> {
    const prepared = await ask('vrd:file-drag-prepare', { source })
    if (!prepared.ok) throw new Error(prepared.message)
    return prepared.value.ticket
  }
  // Yields the first argument of the first error pushed. Until there is one the expression is
  // undefined, which keeps the wait going.
  const failure = () => vi.waitUntil(() => shell.messages.pushed('vrd:file-drag-error')[0]?.[0])
  return { ...workbench, prepare, failure }
}

test('a project file is dragged by the main page alone, and known when it comes back', async () => {
  const { shell, ask, project, projectId, prepare } = await aDraggingWindow()
  const path = join(project, '结果.csv')
  await writeFile(path, 'a,b')
  const startFileDrag = vi.spyOn(shell.window, 'startFileDrag')
  const ticket = await prepare({ kind: 'project-file', projectId, relativePath: '结果.csv' })
  // The subframe goes first with the same ticket. That the main page's message still works, and
  // that one drag is counted below, shows that the subframe neither started a drag nor used up the
  // ticket.
  shell.messages.send('vrd:file-drag-start', [ticket], { isMainFrame: false })
  shell.messages.send('vrd:file-drag-start', [ticket])
  await vi.waitUntil(() => startFileDrag.mock.calls.length)
  expect(await ask('vrd:file-drag-drop', { paths: [path], projectId })).toEqual({ ok: true, value: '结果.csv' })
  // Two paths give null even though each is the known file: a drop is matched to a project file
  // when it holds a single path.
  expect(await ask('vrd:file-drag-drop', { paths: [path, path], projectId })).toEqual({ ok: true, value: null })
  expect(startFileDrag.mock.calls.map(([dragged]) => dragged)).toEqual([path])
  await expect(prepare({ kind: 'project-file', projectId, relativePath: '../secret' })).rejects.toThrow(
    '无效的项目内路径。',
  )
})

test('the window is told why the file of a message that it has recalled is not dragged', async () => {
  const { services, shell, ask, prepare, failure } = await aDraggingWindow()
  const messenger = new TestMessenger(services)
  const talk = messenger.direct(services.trial, services.addAccount())
  const messageId = messenger.send(talk, services.trial, { name: 'a.txt', type: 'text/plain', bytes: Buffer.from('a') })
  // The ticket has to be taken before the recall, so that the message disappears between preparing
  // and dragging.
  const ticket = await prepare({
    kind: 'collaboration-file',
    conversationKind: 'direct',
    conversationId: talk.id,
    messageId,
  })
  const path = `/v1/collaboration/conversation-features/direct/${talk.id}/messages/${messageId}/recall`
  await ask('vrd:business-request', { method: 'POST', path, body: {}, key: 'recall' })
  shell.messages.send('vrd:file-drag-start', [ticket])
  expect(await failure()).toEqual({ ticket, message: '文件需要重新准备，请再拖一次。' })
})
