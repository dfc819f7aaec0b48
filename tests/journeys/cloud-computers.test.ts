/*
 * Follows cloud computers from the window's side: making a project on one, its stops and starts,
 * editing and archiving projects, and the status panel that lists local and cloud sessions
 * together. What the window says is compared with the services' own records, such as the registry
 * of computers or the folders on a computer's disk. Time and quota are moved through the services'
 * clock, so hours pass without waiting. The helpers at the top look up a computer's state in its
 * detail region, which has to be open for that.
 */
import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { hourMs, minuteMs } from '../../services/store/durations.ts'
import { beginCloudProject, press, see } from '../support/journeys/cloud-journey.ts'
import { type Journey, lookAt, prepareJourney, startJourney } from '../support/journeys/journey.ts'
import { enterNewProject, sendMessage } from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, signIn } from '../support/person.ts'
import { TestComputer } from '../support/services/cloud-computer.ts'
import { steps } from '../support/services.ts'

const untilState = (journey: Journey, label: string) =>
  journey
    .control('region', /^电脑详情/)
    .getByText(label, { exact: true })
    .waitFor()

/**
 * Runs inside the window through `evaluate`, so it can use nothing from this module except what it
 * is given there. A failed read gives false and an empty store gives null, which keeps the poll
 * for null from taking a failure for success.
 */
async function readPending() {
  const snapshot = await window.desktop.snapshot()
  const { revision = 0 } = (snapshot.ok ? snapshot.value.account : {}) as { revision?: number }
  const stored = await window.desktop.businessDraft({ kind: 'read', key: 'cloud-computer-pending-v1', revision })
  return stored.ok && stored.value
}

/**
 * Doesn't wait for the computer to run, because the start may also be refused. The caller checks
 * which of the two happened.
 */
async function switchOn(journey: Journey): Promise<void> {
  await press(journey, '开机')
  await press(journey, '确认开机')
}

test('a project is made on a new computer, which stops by schedule and without quota, and keeps its project', async () => {
  const journey = await startJourney()
  const { services } = journey
  await beginCloudProject(journey, 'HIF-1α: 低氧')
  await journey.control('radio', /基础型/).check()
  await lookAt(journey, 'new-project')

  // The application dies before it learns of the project. The dialog takes the stored request up again.
  const creation = services.hold(/\/tasks$/)
  await press(journey, '创建项目')
  // The service has received the request but its answer is held back, so the kill falls between
  // the two.
  await creation.arrived
  await journey.kill()
  await journey.start()
  await press(journey, '新建项目')
  await expect.poll(() => journey.page.evaluate(readPending)).toBeNull()
  await journey.control('dialog', '新建项目').waitFor({ state: 'detached' })
  // The request was taken up again after the restart. One computer in the registry shows that this
  // didn't make a second one.
  expect(services.office.computers.registry.list()).toHaveLength(1)

  const { page } = journey
  await chooseFromAccountMenu(page, '云端电脑')
  await untilState(journey, '可用')
  await press(journey, '定时关机')
  await press(journey, '30 分钟')
  await press(journey, '保存设置')
  await see(journey, '设置已生效。')
  await lookAt(journey, 'scheduled-shutdown')
  await press(journey, '关闭')
  await lookAt(journey, 'manager')
  // Moves the services' clock by exactly the thirty minutes that were chosen above.
  services.advanceClock(30 * minuteMs)
  await untilState(journey, '已停止')
  await see(journey, '已按计划关机')

  await press(journey, '开机')
  await see(journey, '开机后按运行时长使用智能体额度')
  await lookAt(journey, 'power')
  await press(journey, '确认开机')
  // The dialog closes when the start is accepted. After a refusal it stays open, which the later
  // attempt relies on.
  await journey.control('dialog', '开机确认').waitFor({ state: 'detached' })
  await untilState(journey, '可用')
  services.office.quotas.useUp(services.trial.id, '5h')
  await untilState(journey, '已停止')
  await chooseFromAccountMenu(page, '运行状态')
  await see(journey, '额度不足，已停止。已保存文件保留。')
  await page.keyboard.press('Escape')
  await switchOn(journey)
  await see(journey, '当前智能体额度不足以启动电脑')

  // The five-hour quota that was used up becomes available again. The dialog of the refused start
  // is still open, so confirming is enough.
  services.advanceClock(5 * hourMs)
  await press(journey, '确认开机')
  await untilState(journey, '可用')
  await journey.control('button', '打开项目 HIF-1α: 低氧').waitFor()
  const [computer] = services.office.computers.registry.list()
  // The colon of the project's name becomes an underscore in its folder, so "HIF-1α: 低氧" is stored
  // as "HIF-1α_ 低氧". Being the sole entry, it also shows that the project survived both stops and
  // was made once.
  expect(await readdir(`${services.dataFolder}/computers/${computer?.id}/disk/projects`)).toEqual(['HIF-1α_ 低氧'])
})

test('a cloud project is edited, gets a session and linked files, and is archived and restored', async () => {
  const journey = await prepareJourney()
  const { services } = journey
  const [computer] = await Promise.all([TestComputer.start(services), journey.start()])
  // The model's answers are queued before the message is sent. The first makes it write the file
  // that is linked later, and the second ends the turn after the command has run.
  services.model.next([steps.call('run_command', { command: 'echo 1,2 > 数据.csv' })])
  services.model.next([steps.say('写好了。')])
  await computer.send('写一个表格')
  await computer.page(({ status }) => status === 'completed')
  const { page } = journey
  await signIn(page, services.trial)

  await journey.control('region', '项目 云端低氧').hover()
  await press(journey, '更多 · 云端低氧')
  await journey.control('menuitem', '编辑信息').click()
  await journey.control('textbox', '项目名称').fill('云端常氧')
  await press(journey, '保存')
  await journey.control('region', '项目 云端常氧').hover()
  await press(journey, '在「云端常氧」中新建会话')
  // One session came from the message sent to the computer directly, the other from the button
  // just pressed. The computer is asked, not the sidebar.
  await expect.poll(async () => (await computer.workspace()).sessions.length).toBe(2)

  await page.locator('.sidebar').getByText('新建任务').click()
  await journey.control('button', '搜索项目').waitFor()
  await press(journey, '回收站')
  // Looked up within the project management region, as the sidebar names the same project.
  await journey.control('region', '项目管理').getByRole('button', { name: '云端常氧' }).click()
  // There are two sessions by now, and a click needs a single match. `last` settles on one where
  // the filter leaves more.
  await page
    .getByRole('listitem')
    .filter({ hasText: '可继续' })
    .last()
    .getByRole('button', { name: '关联文件' })
    .click()
  await journey.control('checkbox', '关联 数据.csv').click()
  await press(journey, '保存文件关联')
  await see(journey, '会话文件关联已保存。')
  await press(journey, '数据.csv')
  await see(journey, '1,2')
  await lookAt(journey, 'overview')

  await press(journey, '返回项目列表')
  await lookAt(journey, 'projects')
  await press(journey, '归档')
  await see(journey, '没有符合条件的项目')
  await press(journey, '查看已归档')
  await press(journey, '恢复')
  // The project wasn't archived at the outset either, so `archived: false` alone would prove
  // little. The revision tells the restored project from one that was left alone.
  await expect
    .poll(async () => (await computer.workspace()).projects[0])
    .toMatchObject({ archived: false, revision: 3 })
})

test('the running status lists local and cloud sessions, and opens each', async () => {
  const journey = await prepareJourney()
  const { services } = journey
  const [computer] = await Promise.all([TestComputer.start(services), journey.start()])
  await computer.send('运行一条需要我批准的命令')
  // The cloud session now waits for an approval, which makes it the pending one in the panel. The
  // local one below is kept running by a model that stays silent.
  await computer.page(({ approvals }) => approvals.length > 0)
  const { page } = journey
  await signIn(page, services.trial)
  await enterNewProject(journey, '小鼠肝脏')
  services.model.next([steps.silence()])
  await sendMessage(journey, '差异表达分析')
  await see(journey, '正在等待模型响应…')
  // A trial click checks that the button could be pressed but doesn't press it. The task has to
  // keep running to be counted below.
  await journey.control('button', /^停止/).click({ trial: true })

  const panel = journey.control('dialog', '运行状态')
  const local = panel.getByRole('button', { name: /小鼠肝脏 · 本地/ })
  const cloud = panel.getByRole('button', { name: /云端低氧 · 云端 · 标准型电脑 1/ })
  await chooseFromAccountMenu(page, '运行状态')
  await see(journey, '1 个会话执行中 · 1 台云端电脑已启动')
  await see(journey, '1 个会话待处理')
  await see(journey, /正常额度约可用 \d+ 小时/)
  await lookAt(journey, 'running-status')
  await cloud.click()
  // The local session is hidden, not removed, and it is shown again when its entry is clicked.
  await page.locator('.vrd-local-session').waitFor({ state: 'hidden' })
  await panel.waitFor({ state: 'detached' })

  await chooseFromAccountMenu(page, '运行状态')
  await local.click()
  await page.locator('.vrd-local-session').waitFor()
  await chooseFromAccountMenu(page, '运行状态')
  // Opens the details of that computer, where `untilState` looks for the final state.
  await press(journey, '设置 标准型电脑 1')
  await press(journey, '关机')
  await press(journey, '确认关机')
  await untilState(journey, '已停止')
})
