/*
 * Takes a QA build of the desktop app through one run, from pairing to revocation, and then checks
 * that the ordinary build answers QA calls with "off" and leaves no trace on disk. The run is
 * opened straight in the services' office, which also supplies the phone number to register with.
 * The hand-over code and the revocation go through the services' web pages instead. The order is
 * fixed: the app must have joined before its panel can show the inbox, and must have registered
 * before it has a folder to work in.
 */
import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { deriveAccountIdentity } from '../../main/account/session/account-identity.ts'
import { type Journey, lookAt, startJourney } from '../support/journeys/journey.ts'
import { pressOnServicePage } from '../support/journeys/membership-journey.ts'
import { signIn } from '../support/person.ts'

/** Fills in the back office's form, and reads the code off the page that follows. */
async function handOverCodeFor({ services: { origin } }: Journey, runId: string, pairing: string): Promise<string> {
  const body = new FormData()
  body.set('pairing', pairing)
  // Posts what the page's form would send, with the services' own address as the origin.
  const answer = await fetch(`${origin}/developers/qa-runs/${runId}/pairing`, {
    method: 'POST',
    headers: { origin },
    body,
  })
  // The code is JSON, so its quotation marks reach the page escaped and are turned back here. No
  // match gives an empty string rather than an error, so a failed pairing shows up later, when the
  // app can't join.
  return (await answer.text()).match(/<samp>(.+)<\/samp>/)?.[1]?.replaceAll('&#34;', '"') ?? ''
}

test('the QA build joins a run, registers from its inbox, keeps to its folder, and is signed out by a revocation', async () => {
  const journey = await startJourney({ edition: 'qa' })
  const { page, services, installation } = journey
  const { qaRuns } = services.office
  const { id: runId, phone } = qaRuns.open()
  const togglePanel = () => journey.control('button', '本轮测试 · QA').click()

  await togglePanel()
  const pairing = await journey.control('textbox', '设备配对信息').inputValue()
  await journey.control('textbox', '一次性交接码').fill(await handOverCodeFor(journey, runId, pairing))
  await journey.control('button', '加入本轮').click()
  await page.getByText('待注册 · 请在正常注册页完成注册').waitFor()
  await journey.control('button', '立即注册').waitFor()
  await journey.control('textbox', '手机号').fill(phone)
  await page.getByRole('checkbox', { name: '我已阅读并同意' }).check()
  await journey.control('button', '获取验证码').click()
  // The countdown on the button shows that the request for a code went through, so the inbox has
  // something to show.
  await journey.control('button', /^\d+s 后重试$/).waitFor()
  await journey.control('button', '查看验证码与注册结果').click()
  const code = await page.locator('.vrd-qa samp').innerText()
  await lookAt(journey, 'inbox')
  await page.getByRole('textbox', { name: '验证码' }).fill(code)
  await journey.control('textbox', '密码').fill('a-new-password')
  await togglePanel()
  await journey.control('button', '立即注册').click()
  await page.getByRole('radio').first().check()
  await journey.control('button', '用这个头像').click()

  // Sending the task is what makes the app ask for a folder, so the press is handed over as the
  // action that brings up the chooser.
  const chooseFolder = (path: string) => journey.chooseFolder(path, () => journey.control('button', '发送任务').click())
  await journey.control('textbox', '描述你的科研任务').fill('你好')
  await chooseFolder(installation.folder)
  await page.getByText('请在当前 QA 账号的测试目录内创建或选择项目。').waitFor()
  await lookAt(journey, 'folder-refused')
  const accountKey = deriveAccountIdentity(phone, services.origin).legacy
  const folder = join(installation.userData, 'qa-workspaces', accountKey, '试验')
  // Without the recursive option this fails unless the app has already made the account's own
  // directory, so it also checks that directory's name.
  await mkdir(folder)
  await chooseFolder(folder)
  await page.locator('.vrd-turn-timing-finished').waitFor()

  await pressOnServicePage(journey, `/developers/qa-runs/${runId}/revoke`)
  await journey.control('heading', '欢迎使用').waitFor()
  await expect.poll(() => qaRuns.read(runId).stage).toBe('closed')
})

test('the ordinary build shows no QA panel and writes no QA file', async () => {
  const journey = await startJourney()
  const { page, installation } = journey
  await signIn(page, journey.services.trial)
  // The call exists in the ordinary build too, and answers with a success that says QA is off.
  const answer = await page.evaluate(() => window.desktop.qaExperience({ kind: 'join', ticket: '' }))
  expect(answer).toEqual({ ok: true, value: { enabled: false } })
  expect(await page.getByText('本轮测试').count()).toBe(0)
  expect((await readdir(installation.userData)).filter(name => name.startsWith('qa-'))).toEqual([])
})
