/*
 * Drives the desktop from a simulated phone and checks that phone and window tell the same story.
 * The first test creates a project and a session, sends a message and settles the approval and the
 * question that the scripted model raises. The second opens one folder to the phone, runs a task
 * in it, then renames the computer, widens its scope and switches the connection off. Model
 * replies are queued before the phone sends the message that uses them up.
 */
import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { lookAt } from '../support/journeys/journey.ts'
import { aScientist, openSession, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { chooseFromAccountMenu, choosePath } from '../support/person.ts'
import { Phone } from '../support/services/phone.ts'
import { steps } from '../support/services.ts'

const options = [
  { id: 'tpm', label: 'TPM' },
  { id: 'cpm', label: 'CPM' },
]
const questions = [{ id: 'method', title: '用哪种归一化？', options, recommendedOptionId: 'tpm' }]

test('the phone makes a project, sends, approves, answers and reads a file, and the window shows the same', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  const phone = new Phone(services)
  await phone.untilOnline()
  // The listing turns the path into a reference, and project.create takes that reference, not the
  // path.
  const { directory_ref } = await phone.perform({ kind: 'directory.list', directory_path: folder })
  const { project_id } = await phone.perform({ kind: 'project.create', name: '剂量反应', directory_ref })
  const draft = await phone.perform({ kind: 'session.create', project_id })
  // Three replies for one turn: the approved command leads to the question, and the answer to the
  // closing text.
  services.model.next(
    [steps.call('run_command', { command: 'echo 均值 26 > result.txt', outside_sandbox: true })],
    [steps.call('request_user_input', { purpose: 'decision', questions })],
    [steps.say('已按 CPM 写好 result.txt。')],
  )
  const message = { project_id, session_id: draft.session_id, text: '算一下各组的均值' }
  // From here on the session goes by the id that send returns, not by the draft's.
  const { session_id, turn_id } = await phone.perform({ kind: 'session.send', ...message })
  const turn = { project_id, session_id, turn_id }

  await openSession(journey, message.text)
  // The predicate hands back the count itself, so 0 means reading on and the first pending
  // approval ends the wait.
  const { approvals } = await phone.readUntil(session_id, it => it.approval_count)
  await page.getByText('echo 均值 26').first().waitFor()
  await journey.picture('approval')
  await phone.perform({ kind: 'session.approve', ...turn, approval_id: approvals[0]?.id, decision: 'accept' })

  const asking = await phone.readUntil(session_id, it => it.waiting_input)
  await page.getByText('用哪种归一化？').first().waitFor()
  // The answer is given as the option's label, CPM, not as its id, cpm.
  await phone.perform({ kind: 'session.answer', ...turn, question_key: asking.questions[0]?.key, answers: ['CPM'] })
  await untilTurnsEnded(journey, 1)
  await page.getByText('已按 CPM 写好').first().waitFor()
  // Compared whole, including the newline that echo adds, so the file must hold this one line and
  // nothing else.
  expect(String(await phone.readFile(session_id, 'result.txt'))).toBe('均值 26\n')
  await expect
    .poll(() => phone.catalog('sessions'), { timeout: 40_000 })
    .toMatchObject([{ id: session_id, title: message.text, status: 'completed' }])
  await journey.picture('answered')
})

test('a folder is opened to the phone, and the computer is renamed and switched off', async () => {
  const { journey, folder } = await aScientist()
  const { page, services } = journey
  const phone = new Phone(services)
  await phone.untilOnline()
  // void drops the promise, so evaluate returns at once and does not wait for a call that needs
  // the folder to be chosen first.
  const open = () => page.evaluate("void desktop.device({ kind: 'authorize-workspace' })")
  await choosePath(page, folder, open, '允许同账号手机使用')
  await expect.poll(() => phone.desktops, { timeout: 40_000 }).toHaveLength(2)
  expect(phone.desktops).toMatchObject([{ enabled: false }, { enabled: true, registration: { workspace: folder } }])

  const task_id = randomUUID()
  // One reply for start and one for continue. The second says something and then falls silent,
  // which keeps the task running until the phone stops it.
  services.model.next([steps.say('有四只小鼠。')], [steps.say('正在作图'), steps.silence()])
  expect(await phone.command({ kind: 'start', task_id, text: '看看体重表' })).toMatchObject({ status: 'accepted' })
  expect(await phone.untilTask(task_id, 'completed', '有四只小鼠。')).toMatchObject({
    files: [{ name: 'weights.csv' }],
  })
  await phone.command({ kind: 'continue', task_id, text: '再画一张图' })
  await phone.untilTask(task_id, 'running', '正在作图')
  await phone.command({ kind: 'stop', task_id })
  // The text that came before the stop must still be there on the interrupted task.
  await phone.untilTask(task_id, 'interrupted', '正在作图')

  await chooseFromAccountMenu(page, '偏好设置')
  await page.getByText('已连接，同账号手机可继续工作。').waitFor()
  const name = journey.control('textbox', '本机标识')
  // One character over the limit of 40, so the name must be refused and the message shown.
  await name.fill('长'.repeat(41))
  await name.press('Enter')
  await page.getByText('本机标识须为 1–40 个字符').waitFor()
  await lookAt(journey, 'one-folder')
  // The spaces at both ends are there to be trimmed; the phone is expected to see the name without
  // them.
  await name.fill(' 三楼细胞房靠窗的那台工作站 ')
  await name.press('Enter')
  await page.getByText('本机标识已保存').waitFor()
  await expect.poll(() => phone.desktop.name, { timeout: 40_000 }).toBe('三楼细胞房靠窗的那台工作站')
  await journey.control('button', '开放此账号全部项目').click()
  await page.getByText('设置已更新').waitFor()
  expect(phone.desktop.registration?.scope).toBe('account-projects')

  await journey.control('switch', '多端互联').click()
  await expect.poll(() => phone.desktop.enabled, { timeout: 40_000 }).toBe(false)
  await journey.restart()
  await journey.control('button', /打开账户菜单/).click()
  const row = journey.control('menuitem', /^当前设备.*三楼细胞房/)
  await row.waitFor()
  await journey.picture('menu')
  await row.click()
  // The switch must still be off after the restart, and asking for disabled: false also makes sure
  // that it can be operated.
  await journey.page.getByRole('switch', { name: '多端互联', checked: false, disabled: false }).waitFor()
  await lookAt(journey, 'switched-off')
})
