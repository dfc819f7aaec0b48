import { expect, test } from 'vitest'
import { aProject } from '../file-workbench.fixture.ts'

test.each([
  ['', false],
  ['a.txt', false],
  ['a', true],
])('with unsaved edits in a.txt, "%s" can be shared: %s', async (path, opens) => {
  const { files, documents, editing } = await aProject({ 'a.txt': 'a' }).start()
  await documents.openFile('a.txt')
  editing.edit('a.txt', 'edited')
  await files.commands.openShare(path)
  expect(files.commands.state.shareTarget?.path).toBe(opens ? path : undefined)
  expect(files.access.state.operationError).toBe(opens ? '' : '请先保存此文件或目录中的未保存编辑，再分享。')
})
