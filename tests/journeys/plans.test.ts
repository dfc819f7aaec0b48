/*
 * Plays four long stories about plans against the window, the services and a test model. A
 * confirmed proposal goes through its outcomes from done to expired; an edit survives a restart, a
 * conflict and an outage, and an older local plan is taken over; a cloud computer is started and
 * stopped for a plan; the enterprise edition runs a plan without the services. Within a story each
 * step builds on what the last one left, so the order of steps, queued replies and turn counts
 * have to agree.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { planDayKey } from '../../common/plans/index.ts'
import { aLocalPlan } from '../../common/plans/plans.fixture.ts'
import { planningAnswer } from '../../main/startup/tests/chat-completions-task.fixture.ts'
import { type Journey, lookAt, startJourney } from '../support/journeys/journey.ts'
import { PlansDesk } from '../support/journeys/plans-journey.ts'
import {
  aScientist,
  enterNewProject,
  openSession,
  sendMessage,
  startTask,
  untilTurnsEnded,
} from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, pressByKeyboard } from '../support/person.ts'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { startModelEndpoint } from '../support/services/model-endpoint.ts'
import { faults, steps } from '../support/services.ts'

const minuteMs = 60_000
const patience = { timeout: 60_000 }
const longMs = 480_000
/**
 * Local time cut to the minute: 14:05:40 becomes 14:05, so the result is never later than the
 * moment given.
 */
const timeOfDay = (ms: number) => new Date(ms).toTimeString().slice(0, 5)

/**
 * Looks into the service's store directly, past the window. It reads a single page, so at most 100
 * matches come back.
 */
function plansAtService({ services }: Journey, query: string) {
  return services.office.planner.planStore.page(services.trial.id, { limit: 100, query }).items
}

/**
 * Waits for the desktop's project to reach the service, where plans find their targets. It counts
 * projects over all the account's computers and wants exactly one, so it would time out once a
 * story has two.
 */
async function untilProjectIsOffered({ services }: Journey): Promise<void> {
  const projects = () => services.office.planner.targets.list(services.trial.id).flatMap(it => it.projects)
  await expect.poll(projects, patience).toHaveLength(1)
}

test('a proposed plan is confirmed and runs; others wait, are cancelled, are triggered and expire', {
  timeout: longMs,
}, async () => {
  const { journey, folder } = await aScientist({ samples: ['plans'] })
  const { page, services } = journey
  const plans = new PlansDesk(journey)
  services.model.next([steps.say('你好。')])
  await startTask(journey, folder, '称重记录')
  await untilTurnsEnded(journey, 1)
  await untilProjectIsOffered(journey)

  // Due in ten minutes, so that nothing runs until the clock is moved. Sent at 14:05:40, the plan
  // is due at 14:15, and the later jump of 11 minutes lands at 14:16:40.
  await sendMessage(journey, `每天 ${timeOfDay(Date.now() + 10 * minuteMs)} 分析表格`)
  const card = journey.control('region', '智能体计划提案')
  await untilTurnsEnded(journey, 2)
  await card.getByRole('button', { name: '确认创建', disabled: false }).waitFor()
  await lookAt(journey, 'card')
  await plans.visit()
  await page.getByText('智能体提议创建计划：分析表格').waitFor()
  await lookAt(journey, 'week-with-proposal')
  await openSession(journey, '称重记录')
  // Pressed by keyboard because the next step checks that focus is still on the card's button
  // after its text has changed.
  await pressByKeyboard(card.getByRole('button', { name: '确认创建', disabled: false }))
  await card.locator('button:focus', { hasText: /已创建.*分析表格.*每天 · 按时间/ }).waitFor()
  await lookAt(journey, 'card-confirmed')

  await plans.visit()
  await plans.row('分析表格').waitFor()
  // Before the services' clock runs ahead of the desktop's: a plan takes no event from before it was activated.
  await plans.create('新数据到了', {
    类型: '智能体计划',
    计划事项: '分析表格',
    执行电脑: '本地',
    项目: '小鼠体重',
    触发方式: '条件满足后执行',
    触发条件: '指定会话产出文件',
    来源电脑: '本地',
    来源项目: '小鼠体重',
    来源会话: '称重记录',
    项目内文件路径: '演示结果-2/report.md',
  })
  await plans.press('关闭详情')
  await lookAt(journey, 'list')
  await plans.row('分析表格').click()
  await plans.detail.getByText('暂无执行记录').waitFor()
  // Moves the services' clock past the due time, so the run starts without a real wait of ten
  // minutes.
  services.advanceClock(11 * minuteMs)
  await plans.untilRun(/已完成.*图和报告已写入/)
  expect(await readFile(join(folder, '演示结果/report.md'), 'utf8')).toContain('# 数据概览')
  await lookAt(journey, 'result')
  await plans.press('查看会话')
  const task = page.locator('.vrd-user-message', { hasText: '计划执行上下文' })
  await task.waitFor()
  // Archives the session on view through the desktop bridge. If the snapshot fails or shows no
  // session, nothing is archived and the wait for the message to disappear times out.
  await page.evaluate(async () => {
    const shown = await window.desktop.workbench({ kind: 'snapshot' })
    const id = shown.ok && shown.value.sessionId
    if (id) await window.desktop.workbench({ kind: 'sessionArchive', id, archived: true })
  })
  await task.waitFor({ state: 'detached' })
  await plans.visit()
  await plans.row('分析表格').click()
  // The plan must still lead to its session although that is archived now.
  await plans.press('查看会话')
  await task.waitFor()
  await lookAt(journey, 'archived-session')

  await plans.visit()
  await plans.row('分析表格').click()
  await plans.press('编辑')
  // Corrects the result of a finished run by hand; the run must then show the new status and
  // summary in place of the old.
  await plans.fill({ 结果状态: '部分完成', 结果摘要: '少了一只小鼠的数据' })
  await lookAt(journey, 'correction')
  await plans.save()
  await plans.untilRun(/部分完成.*少了一只小鼠的数据/)

  // The command asks to leave the sandbox, so the run stops for an approval. None is given: the
  // run is cancelled, and the missing mean.txt shows that the command did not run.
  services.model.next([steps.call('run_command', { command: 'echo 26 > mean.txt', outside_sandbox: true })])
  await plans.press('立即执行')
  await plans.untilRun('等待你处理')
  await lookAt(journey, 'waiting')
  expect(await journey.control('button', '立即执行').isDisabled()).toBe(true)
  await plans.press('取消本次执行')
  await plans.untilRun('已取消')
  expect(await readdir(folder)).not.toContain('mean.txt')
  await plans.press('关闭详情')

  await openSession(journey, '称重记录')
  // The plan's own run wrote to 演示结果, so this second analysis in the same folder writes to 演示结果-2.
  // That is the file the plan 新数据到了 waits for, and it sets that plan off.
  await sendMessage(journey, '分析表格')
  // Turn 3 of this session: the greeting and the proposal were the first two, and the plan's runs
  // took place in sessions of their own.
  await untilTurnsEnded(journey, 3)
  await plans.visit()
  await plans.row('新数据到了').click()
  await plans.untilRun(/已完成.*图和报告已写入/)
  await plans.press('关闭详情')

  await chooseFromAccountMenu(page, '偏好设置')
  await journey.control('switch', '多端互联').click()
  const state = () => services.office.planner.targets.list(services.trial.id)[0]?.state
  // The next run has to find the computer offline at the service, so the story waits until the
  // switch has taken effect there.
  await expect.poll(state, patience).toBe('offline')
  await plans.visit()
  await plans.row('分析表格').click()
  await plans.press('立即执行')
  await plans.untilRun(/等待电脑.*电脑未运行，等待连接/)
  // Long enough for the waiting run to pass its time limit, which turns it from waiting into
  // expired.
  services.advanceClock(16 * minuteMs)
  await plans.untilRun(/已过期.*超出等待时间/)
  await lookAt(journey, 'history')
})

test('an edit outlasts a restart, a conflict, an outage and a lost answer; old plans arrive', {
  timeout: longMs,
}, async () => {
  const { journey } = await aScientist({ samples: ['plans'] })
  const { services } = journey
  const plans = new PlansDesk(journey)
  await plans.visit()
  await plans.row('传代 HEK293T 细胞').click()
  await plans.press('编辑')
  await plans.fill({ 计划事项: '1:8 传代' })
  // Restarts with the edit still unsaved; the editor has to come back with the input.
  await journey.restart()
  // Changes the same plan at the service, as another device would, so the open edit now rests on
  // an outdated version and saving it is refused.
  for (const plan of plansAtService(journey, 'HEK293T')) {
    services.office.planner.plans.edit(plan, { ...plan.config, note: '手机上改过了' })
  }
  await plans.visit()
  await plans.editor.getByText('云端已有更新，当前输入仍保留。').waitFor()
  await plans.press('保存修改')
  await plans.editor.getByText('计划已在其他设备修改。').waitFor()
  await lookAt(journey, 'conflict')
  // The press and the answer to the message box run side by side, with the wait for the box set up
  // first. Awaiting the press alone could hang if it does not end until the box is answered.
  const [question] = await Promise.all([
    journey.messageBox().then(async box => box.press('确定').then(() => box.text)),
    plans.press('核对最新版本'),
  ])
  expect(question).toContain('手机上改过了')
  await plans.save()
  await plans.detail.getByText('1:8 传代').waitFor()
  await journey.page.keyboard.press('Escape')

  await journey.control('button', `${planDayKey(Date.now())} 新建计划`).click()
  await plans.fill({ 名称: '换液', 类型: '智能体计划' })
  await plans.press('保存计划')
  // An agent plan needs a computer, so the browser refuses the form and puts focus on that field.
  // As a personal to-do the same form can be saved.
  await plans.field('执行电脑').and(journey.page.locator(':focus:invalid')).waitFor()
  await lookAt(journey, 'editor')
  await plans.fill({ 类型: '个人待办' })
  // Loses the answer to every create request until restore is called, so no attempt in between can
  // settle the matter before the editor reports that it is checking.
  const restore = services.faults.always('POST /api/plans/v1/plans', faults.loseAnswer())
  await plans.press('保存计划')
  await plans.editor.getByText('上一次操作正在核对。').waitFor()
  restore()
  await lookAt(journey, 'lost-answer')
  await journey.restart()
  await plans.visit()
  await plans.press('核对原操作')
  await journey.control('dialog', '编辑计划').waitFor()
  await plans.save()
  // The lost create had reached the service. Checking it and saving again must have continued that
  // plan, since a second one would make this 2.
  expect(plansAtService(journey, '换液')).toHaveLength(1)
  await plans.press('关闭详情')

  // With the services gone, plans can still be read from the last sync, but creating and editing
  // are disabled.
  await services.stop()
  await journey.page.getByText(/^离线查看 · 最近同步/).waitFor()
  await journey.control('button', '月').click()
  await lookAt(journey, 'offline-month')
  expect(await journey.control('button', '＋ 新建计划').isDisabled()).toBe(true)
  await plans.row('HEK293T').click()
  await plans.detail.getByText('1:8 传代').waitFor()
  expect(await journey.control('button', '编辑').isDisabled()).toBe(true)
  await services.resume()
  await plans.press('标记完成')
  // The pressed button gives way to its opposite, and focus must move to that one and not get
  // lost; archiving is checked the same way.
  await plans.detail.locator('button:focus', { hasText: '重新打开' }).waitFor()
  await plans.press('归档')
  await plans.detail.locator('button:focus', { hasText: '恢复' }).waitFor()
  await journey.page.keyboard.press('Escape')
  await journey.page.locator('.vrd-plans button:focus').waitFor()

  await enterNewProject(journey, '培养箱')
  await untilProjectIsOffered(journey)
  const projectId = services.office.planner.targets.list(services.trial.id)[0]?.projects[0]?.id
  const reportedAt = '2025-03-04T01:02:00.000Z'
  const result = {
    id: 'r',
    runId: 'e',
    status: 'success',
    summary: '温度平稳',
    reportedBy: 'agent',
    reportedAt,
  } as const
  // A plan in the older local form, with a result in its history, tied to the project that the
  // service has just listed.
  const value = { plans: [aLocalPlan({ projectId, executionHistory: [result] })] }
  // The value goes in as an argument because the function runs in the page and cannot see the
  // test's variables.
  await journey.page.evaluate(value => window.desktop.localPlan({ kind: 'write-draft', value }), value)
  await plans.visit()
  await journey.control('button', '日').click()
  // The old plan arrives paused, with its earlier result kept as read-only. The longer timeout
  // leaves time for it to be taken over.
  await plans.row('汇总培养箱日志').filter({ hasText: '已暂停' }).click({ timeout: 90_000 })
  await plans.detail.getByText('迁移前的执行结果（只读）').click()
  await plans.detail.getByText('温度平稳').waitFor()
  await lookAt(journey, 'migrated')
  await plans.press('关闭详情')

  await journey.control('button', '新建任务').click()
  const detail = { association: { kind: 'local-file', label: 'log.csv', ref: 'data/log.csv' } }
  // Raised from the new-task page, not from the plans page; the editor must open all the same with
  // the reference filled in.
  await journey.page.evaluate(detail => dispatchEvent(new CustomEvent('vrd:add-to-plan', { detail })), detail)
  await plans.editor.getByText('关联资源（1）').click()
  expect(await plans.field('资源引用').inputValue()).toBe('data/log.csv')
  await plans.press('添加引用')
  await lookAt(journey, 'associations')
  await journey.page.keyboard.press('Escape')
  await plans.editor.waitFor({ state: 'detached' })
})

test('a plan starts a stopped cloud computer and stops it again', { timeout: longMs }, async () => {
  const { journey } = await aScientist()
  const plans = new PlansDesk(journey)
  const computer = await TestComputer.start(journey.services)
  await untilProjectIsOffered(journey)
  // Stopped only after its project has reached the service, since the plan is to be aimed at that
  // project while the computer is off.
  await computer.power('stop')
  await plans.visit()
  await plans.create('云端分析', {
    类型: '智能体计划',
    计划事项: '分析表格',
    执行电脑: '云端',
    项目: '云端低氧',
    触发方式: '条件满足后执行',
    允许计划自动启动这台云电脑: true,
    执行或窗口结束后停止本计划启动的电脑: true,
  })
  // The plan was created without a choice of trigger, so it runs when the user confirms that the
  // condition is met.
  await plans.press('确认条件已满足')
  await plans.untilRun(/已完成.*图和报告已写入/)
  await computer.untilState('stopped')
  expect(computer.record.epoch).toBe(2)
  // Read from the cloud computer's own folder, which shows that the analysis ran there and not on
  // the desktop.
  expect(await readFile(join(computer.folder, '演示结果/report.md'), 'utf8')).toContain('# 数据概览')
  await plans.press('编辑')
  await plans.field('允许计划自动启动这台云电脑').scrollIntoViewIfNeeded()
  await lookAt(journey, 'cloud-start')
  await plans.press('取消')
  await plans.press('查看会话')
  await journey.page.locator('.vrd-turn', { hasText: '计划执行上下文' }).waitFor()
  await journey.picture('cloud-session')
})

test('in the enterprise edition a plan confirmed on its card runs, and the page stays locked', {
  timeout: longMs,
}, async () => {
  const journey = await startJourney({ edition: 'enterprise' })
  const { page } = journey
  // The endpoint is given this very object before the date and time are known. They are added just
  // before the message is sent, so the answer can carry them.
  const wish: Record<string, unknown> = { title: '汇总', note: '汇总日志' }
  const { origin } = await startModelEndpoint(planningAnswer(wish))
  const value = {
    endpoint: `${origin}/v1`,
    protocol: 'chat-completions',
    model: 'bio-7b',
    apiKey: 'k',
    revision: 0,
  } as const
  await page.evaluate(value => window.desktop.enterpriseModel({ kind: 'save', value }), value)
  await enterNewProject(journey, '培养箱')
  const now = Date.now()
  // The current minute has already begun, so the plan is due as soon as it is confirmed and no
  // clock has to be moved.
  Object.assign(wish, { date: planDayKey(now), time: timeOfDay(now) })
  await sendMessage(journey, '每天汇总')
  await journey.control('button', '确认创建').click()
  await journey.control('button', /^已创建/).click()
  await expect
    .poll(() => page.evaluate(() => window.desktop.localPlan({ kind: 'list' })), patience)
    .toMatchObject({ value: { items: [{ status: 'done', latestResult: { summary: '正常' } }] } })
  await lookAt(journey, 'enterprise-card')

  await new PlansDesk(journey).visit()
  await page.getByText('此功能不在企业版中提供。').waitFor()
  expect(await journey.control('button', '＋ 新建计划').isDisabled()).toBe(true)
  expect(await page.getByText(/云端状态暂未更新|正在连接云端计划/).count()).toBe(0)
  await lookAt(journey, 'enterprise-page')
  // Covers the whole story: the plan was made, run and stored without a single request to the
  // services. The model endpoint is a server of its own and does not count here.
  expect(journey.services.requests()).toEqual([])
})
