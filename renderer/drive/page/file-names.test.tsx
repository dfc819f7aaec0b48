/*
 * Opens one oddly named file as a preview tab and lists it as an item of a finished transfer, then
 * renders both components to static markup. Each store gets its data from the same fake desktop,
 * and must have settled before its markup is read.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, onTestFinished, test } from 'vitest'
import type { CloudTransferItem, CloudTransferSummary } from '../../../common/drive/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { PreviewTabStrip } from '../previews/preview-tab-strip.tsx'
import { TaskItems } from '../transfers/task-items.tsx'
import { TransferTasksStore } from '../transfers/transfer-tasks-store.ts'
import { aDrivePage, aNode } from './drive-page.fixture.ts'

/**
 * U+202E makes what follows it run from right to left, so this executable would be drawn as
 * "aexe.pdf".
 */
const name = 'a\u202efdp.exe'

test("neither a tab nor a transfer lets a file's name hide its extension by turning the writing direction", async () => {
  const { page, fake } = await aDrivePage()
  const task = { id: 'task', phase: 'completed' } as CloudTransferSummary
  const item = { seq: 1, name, path: name, kind: 'file', size: 1, sent: 1, phase: 'completed' } as CloudTransferItem
  fake.answerKinds('vrd:cloud-transfer-tasks', {
    list: () => ({ tasks: [task] }),
    items: () => ({ total: 1, items: [item] }),
  })
  const transfers = new TransferTasksStore({ desktop: fake.desktop })
  onTestFinished(transfers.start())
  await pass()
  transfers.toggleItems()
  page.preview(aNode('a', { name }))
  await pass()

  // The angle brackets tie the match to the whole text of an element, so an attribute that holds
  // the name can't satisfy it.
  expect(renderToStaticMarkup(<PreviewTabStrip previews={page.previews} />)).toContain('>a_fdp.exe<')
  expect(renderToStaticMarkup(<TaskItems store={transfers} task={task} />)).toContain('>a_fdp.exe<')
})
