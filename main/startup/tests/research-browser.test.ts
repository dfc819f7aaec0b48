/*
 * Follows one browser tab through the changes that could lose it: from a draft to the thread it
 * becomes, through a crash of the window's page, and to a sign-out that clears the sites' data.
 */
import { expect, test } from 'vitest'
import type { BrowserAction } from '../../../common/browser/index.ts'
import { steps } from '../../../tests/support/services.ts'
import { aWorkbench, hasEnded } from './workbench/workbench.fixture.ts'

test("a draft's tabs follow it to its thread, outlive the window's page, and a sign-out can clear the sites' data", async () => {
  const { ask, view, write, until, services, shell } = await aWorkbench()
  async function act(taskId: string, action: BrowserAction, ownerEpoch?: string) {
    const result = await ask('vrd:research-browser', { ...action, taskId, ownerEpoch })
    // A refusal fails the test here with its message; the call never returns, so act yields plain
    // values.
    return result.ok ? result.value : expect.unreachable(result.message)
  }
  const draftId = (await view()).sessionId ?? ''
  // The inner request runs first, because creating a tab has to name the current owner epoch.
  await act(draftId, { kind: 'create', url: 'a.org' }, (await act(draftId, { kind: 'state' })).ownerEpoch)
  shell.guests.all[0]?.finishLoad({ title: '甲' })

  services.model.next([steps.say('好')])
  await write('你好')
  const threadId = (await until(hasEnded)).sessionId ?? ''
  expect((await act(threadId, { kind: 'state' })).tabs[1]).toMatchObject({ title: '甲', suspended: false })
  expect(await ask('vrd:research-browser', { kind: 'state', taskId: draftId })).toMatchObject({ ok: false })

  shell.window.crashAndRecover()
  expect((await act(threadId, { kind: 'state' })).tabs[1]).toMatchObject({ title: '甲', suspended: true })
  // The address was given as 'a.org' and is remembered in its full form.
  expect(await ask('vrd:browser-recents')).toMatchObject({ value: [{ url: 'https://a.org/', title: '甲' }] })

  shell.window.reload()
  await ask('vrd:logout', { clearBrowserData: true })
  const [first, , last] = shell.guests.partitions
  // The last partition opened has the name of the first, so what is cleared is the data that the
  // tabs used.
  expect(last).toMatchObject({ options: { name: first?.options.name }, cleared: [undefined], isClosed: true })
})
