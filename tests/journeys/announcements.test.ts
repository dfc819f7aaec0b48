/*
 * Checks what the services can push into the window, and what the window reports back to them.
 * Announcements and release policies are published through the office service while the
 * application runs, and the tests then look at the window, restart it or cut the connection.
 * Dismissals, file edits and drafts have to survive those interruptions. What reaches the services
 * is read from the effects that they record.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { type Journey, lookAt, startJourney } from '../support/journeys/journey.ts'
import { aScientist, openSession, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { signIn } from '../support/person.ts'
import { faults, steps } from '../support/services.ts'

const announcementsOf = (journey: Journey) => journey.control('region', '公告')

test('banner, inbox and modal appear, and stay dismissed although the services have not heard of it', async () => {
  const { journey } = await aScientist()
  const { services } = journey
  const { announcements } = services.office
  const cta = { kind: 'url', label: '', value: 'https://elsewhere.example/' } as const
  const content_markdown = '图表导出更快。\n**云盘**上传不再停住。'
  announcements.publish({ presentation: 'banner', title: '今晚维护', summary: '23:00 起约十分钟无法同步云盘。', cta })
  announcements.publish({ presentation: 'banner', title: '招募内测' })
  announcements.publish({
    presentation: 'inbox_only',
    title: '十二月更新',
    summary: '两项改进。',
    content_markdown,
    cta,
  })
  await announcementsOf(journey).getByText('公告中心 · 1 条公告').click()
  await journey.control('heading', '十二月更新').waitFor()
  await lookAt(journey, 'banners-and-inbox')
  announcements.publish({
    presentation: 'modal_once',
    title: '服务条款已更新',
    summary: '自一月起生效。',
    content_markdown,
    cta,
  })
  await journey.control('dialog', '服务条款已更新').waitFor()
  await lookAt(journey, 'modal')
  // Typed for the page beneath.
  await journey.page.keyboard.press('Space')
  // Published while the first modal is still open, and shown after it. Had the Space closed the
  // first one, the click below would dismiss this one instead, and the wait for it would fail.
  announcements.publish({ presentation: 'modal_once', title: '新年快乐' })
  await journey.control('button', '知道了').click()
  await journey.control('dialog', '新年快乐').waitFor()

  // From here on requests to the client API are dropped, so the next four clicks can be remembered
  // only on this side until the connection is back.
  const endOutage = services.faults.always(/\/api\/v1\/client\//, faults.dropRequest())
  await journey.control('button', '知道了').click()
  await journey.control('button', '标记已读').click()
  await journey.control('button', '查看详情').click()
  await journey.control('button', '关闭今晚维护').click()
  await journey.restart()
  // The pattern is anchored at both ends: only the banner that nobody closed may remain, with its
  // own close button.
  await expect.poll(() => announcementsOf(journey).innerText()).toMatch(/^招募内测\s+关闭$/)
  expect(await journey.page.getByRole('dialog').count()).toBe(0)

  // A start with no services at all must not bring back anything that was dismissed.
  await services.stop()
  await journey.restart()
  expect(await journey.page.getByText(/今晚维护|公告中心|新年快乐/).count()).toBe(0)
  // The fault is lifted before the services resume; otherwise the receipts kept so far would still
  // be dropped after the next restart.
  endOutage()
  await services.resume()
  await journey.restart()
  const heard = (type: string) =>
    services
      .effects('announcement-receipt.stored')
      .filter(({ detail }) => Reflect.get(Object(detail), 'event_type') === type)
  // Five announcements were published and seen. Four were dismissed: two modals by 知道了, the inbox
  // entry by 标记已读 and one banner by its close button. One link was followed. The receipts arrive
  // some time after the start, hence the polling.
  await expect.poll(() => ['seen', 'dismissed', 'cta_clicked'].map(type => heard(type).length)).toEqual([5, 4, 1])
})

test('a blocking policy covers the window, the sign-in too, until it is lifted', async () => {
  const journey = await startJourney()
  const { releasePolicy } = journey.services.office
  const dialog = () => journey.control('alertdialog', '需要更新后继续使用')
  releasePolicy.set({ min_supported_version: '9.0.0', target_version: '9.1.0' })
  await journey.restart()
  await dialog().getByText('最低支持版本：9.0.0 · 建议版本：9.1.0').waitFor()
  // Neither Escape nor the update button may end the block; the dialog is expected to go only
  // after the policy is lifted and checked again.
  await journey.page.keyboard.press('Escape')
  await journey.control('button', '检查并下载更新').click()
  await lookAt(journey, 'blocked-sign-in')
  releasePolicy.set({})
  await journey.control('button', '重试策略检查').click()
  await dialog().waitFor({ state: 'detached' })

  await signIn(journey.page, journey.services.trial)
  releasePolicy.set({ min_supported_version: '9.0.0', reason: '这个版本会损坏云盘的上传。' })
  await dialog().getByText('这个版本会损坏云盘的上传。').waitFor()
  await lookAt(journey, 'blocked')
  // Asks the application directly, past the dialog: the refusal must come from behind the window
  // too, and not just from something drawn over it.
  expect(await journey.page.evaluate(() => window.desktop.appSettings())).toMatchObject({ code: 'UPDATE_REQUIRED' })
})

test('what is being written when a policy blocks can still be saved, so that the window may be left', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  const composer = () => journey.page.locator('.vrd-agent-composer textarea')
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  await journey.control('button', '文件').click()
  await page.locator('[data-file-path="weights.csv"]').click()
  await journey.control('button', '编辑').click()
  // Leaves an unsaved change in the editor, which the quit further down has to offer to save.
  await journey.control('textbox', '文件编辑器').fill('sample\n')

  services.office.releasePolicy.set({ min_supported_version: '9.0.0' })
  await composer().focus()
  const dialog = journey.control('alertdialog', '需要更新后继续使用')
  // The moment at which the policy arrives is not known, so typing goes on until the dialog shows.
  // That puts the block in the middle of writing, and the draft is then read back because the
  // number of letters differs from run to run.
  while (!(await dialog.isVisible())) await page.keyboard.press('a')
  const draft = await composer().inputValue()
  // Quitting is asked for inside the callback because the question about unsaved files has to be
  // answered before the application can exit.
  await journey.quit(async () => {
    await journey.askToQuit()
    await journey.control('button', '全部保存').click()
  })
  expect(await readFile(join(folder, 'weights.csv'), 'utf8')).toBe('sample\n')

  // Lifted before the start, since the policy would otherwise cover the window again and the draft
  // could not be looked at.
  services.office.releasePolicy.set({})
  await journey.start()
  await openSession(journey, '你好')
  await expect.poll(() => composer().inputValue()).toBe(draft)
})

test('an error that the window shows arrives at the services under its id', async () => {
  const { journey, folder } = await aScientist()
  journey.services.model.next([steps.fail('MODEL_UPSTREAM_REJECTED')])
  await startTask(journey, folder, '比较两组')
  const title = await journey.page.getByTitle(/^错误记录已上报 · /).getAttribute('title')
  // Read once, without polling: the title already says that the error was reported, so the report
  // must be stored by then. Its id is the last 36 characters of that title.
  const reports = journey.services.effects('observation.stored').map(effect => effect.detail)
  const report = { report_id: title?.slice(-36), error_code: 'MODEL_UPSTREAM_REJECTED' }
  expect(reports).toContainEqual(expect.objectContaining(report))
  await lookAt(journey, 'reported')
})
