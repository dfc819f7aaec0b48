/*
 * Runs `createWorkbench` against a real `ViewSender` whose replies cross as JSON text. The tests
 * edit the main process's view in place, ask again, and compare what the page holds with that
 * view, watching how long the reply was and which requests were made.
 */
import { expect, test } from 'vitest'
import { aConversation, anItem } from '../common/conversation/conversation.fixture.ts'
import { ViewSender, type WorkbenchView } from '../common/workbench/index.ts'
import { aWorkbenchView } from '../common/workbench/workbench.fixture.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'
import { createWorkbench } from './workbench.ts'

function aMainProcess() {
  const items = Array.from({ length: 500 }, (_, index) => anItem({ id: `turn:${index}`, text: '文'.repeat(1000) }))
  const view = aWorkbenchView({ state: aConversation({ items }) })
  const sender = new ViewSender()
  const main = { view, items, kinds: [] as string[], lastLength: 0, losesNext: false }
  // The view is packed before the reply is lost, so the sender has moved on while the page still
  // holds the older view.
  async function invoke(_: string, { kind, readerId }: { kind: string; readerId: string }) {
    const text = JSON.stringify({ ok: true, value: sender.pack(view, readerId) })
    main.kinds.push(kind)
    main.lastLength = text.length
    if (!main.losesNext) return JSON.parse(text)
    main.losesNext = false
    throw new Error('Lost')
  }
  // Each load makes a new workbench with a reader of its own, as a reloaded page would, so its
  // first view must come whole.
  function loadPage() {
    const workbench = createWorkbench({ invoke } as unknown as PageLink)
    return async (kind = 'snapshot') => ((await workbench({ kind })) as { value: WorkbenchView }).value
  }
  return Object.assign(main, { loadPage })
}

test('only what changed crosses the bridge, and what did not stays the same object', async () => {
  const main = aMainProcess()
  const ask = main.loadPage()
  const before = await ask()
  main.items[499] = anItem({ id: 'turn:499', text: `${'文'.repeat(1000)}新` })
  main.items.unshift(anItem({ id: 'older:1' }))
  main.view.composer.revision++

  const after = await ask()
  expect(after).toEqual(main.view)
  // The changed item alone has 1001 characters of text, so a reply under 600 cannot hold even that
  // item in full.
  expect(main.lastLength).toBeLessThan(600)
  // The new item at the front shifts the old first one to index 1, where it must be the same
  // object.
  expect(after.state?.items[1]).toBe(before.state?.items[0])
  // The view handed out earlier must not change when a later one is unpacked.
  expect(before.state?.items).toHaveLength(500)
  expect(await main.loadPage()()).toEqual(main.view)
})

test('after a lost view the page gets a whole one, and its request is not repeated', async () => {
  const main = aMainProcess()
  const ask = main.loadPage()
  await ask()
  main.view.draft.text = 'lost'
  main.losesNext = true
  await expect(ask()).rejects.toThrow('Lost')

  expect(await ask('send')).toEqual(main.view)
  // The first two kinds are the snapshots above. `send` appears once, and the whole view is
  // fetched by `snapshot`.
  expect(main.kinds.slice(2)).toEqual(['send', 'snapshot'])
})
