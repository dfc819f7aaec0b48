/*
 * Submits MAFFT jobs through the sandbox app and compares a real result with what the program
 * gives when it is run directly. Along the way it has an overlong paste and a wrong parameter
 * refused, and closing the app with unsent input questioned. The second job starts after the
 * office's programs have been made unavailable, so the first must have finished by then. The two
 * charges counted at the end cover the whole test.
 */
import { execFileSync } from 'node:child_process'
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { sampleProteins } from '../../services/sandbox/samples.ts'
import { lookAt, startJourney } from '../support/journeys/journey.ts'
import { enterNewProject } from '../support/journeys/task-journey.ts'
import { openApp, signIn } from '../support/person.ts'
import { faults } from '../support/services.ts'

test('a shared FASTA goes through MAFFT, and another job is found after a lost answer and stopped', {
  timeout: 400_000,
}, async () => {
  const journey = await startJourney({ samples: ['sandbox'] })
  const { page, services } = journey
  const programs = await services.office.shelf.get('programs')
  const press = (name: string) => journey.control('button', name).click()
  // The space after the name keeps a job from matching another whose name merely begins the same
  // way. The name goes into the pattern as it is, so it must hold no special characters.
  const row = (name: string) => journey.control('row', new RegExp(`^${name} `))
  // Ends with the shared file chosen and the job not yet submitted, so the caller can still set
  // parameters.
  async function fillForm(name: string) {
    await press('应用目录')
    await journey.control('group', 'MAFFT').getByRole('button').click()
    await journey.control('textbox', '任务名称').fill(name)
    await press('选择共享文件')
    await journey.control('button', 'oxrA 同源蛋白.fasta').waitFor()
    await journey.picture('picker')
    await press('oxrA 同源蛋白.fasta')
  }
  await signIn(page, services.trial)
  const folder = await enterNewProject(journey, '同源蛋白')
  await openApp(page, '沙盒应用')
  await journey.control('combobox', '当前项目').selectOption({ label: '氧化应激调控' })
  await press('应用目录')
  await lookAt(journey, 'catalog')

  await press('应用目录')
  await journey.control('group', 'MAFFT').getByRole('button').click()
  const sequences = journey.control('group', '序列').getByRole('textbox')
  await sequences.click()
  // With the heading line this comes to 64,006 characters. It is pasted rather than filled in,
  // because the refusal is about what a paste does: the field stays empty and is marked invalid,
  // instead of keeping the part that fits.
  await page.evaluate(text => navigator.clipboard.writeText(text), `>oxrA\n${'M'.repeat(64_000)}`)
  await page.keyboard.press('Control+v')
  await page.locator('textarea:invalid:focus').waitFor()
  expect(await sequences.inputValue()).toBe('')
  await journey.picture('too-long')

  await fillForm('比对')
  await journey.control('spinbutton', '迭代次数').fill('10')
  // Not awaited here, because the question that the press raises has to be answered before the
  // closing can end.
  const closing = press('关闭 沙盒应用')
  const question = await journey.messageBox()
  expect(question.text).toContain('沙盒应用有未保存或未提交的内容，放弃这些内容？')
  await question.press('取消')
  await closing
  await press('预览并提交')
  await lookAt(journey, 'confirmation')
  await press('确认提交')
  await page.getByText('当前条件下不应提供参数：迭代次数').waitFor()
  await lookAt(journey, 'refused')
  // The refused form keeps its other contents, so clearing the one parameter is enough to submit
  // it again.
  await journey.control('spinbutton', '迭代次数').fill('')
  await press('预览并提交')
  await press('确认提交')

  await row('比对').getByText('已完成').waitFor()
  await press('查看结果')
  await journey.control('button', '预览').first().click()
  await writeFile(join(folder, 'proteins.fasta'), sampleProteins)
  // The same sequences, run by the same program outside the app, give the expected alignment.
  const direct = execFileSync(join(programs.folder, 'bin/mafft'), ['--auto', '--quiet', 'proteins.fasta'], {
    cwd: folder,
    encoding: 'utf8',
  })
  // The preview may break lines and number positions differently, so spaces and digits are dropped
  // on both sides. For example, 'MK 10\nL-' becomes 'MKL-'.
  const letters = (text: string) => text.replaceAll(/[\s\d]/g, '')
  // Gaps in the output make sure that the comparison is with an alignment and not with the
  // sequences as they went in.
  expect(direct).toContain('--')
  await expect
    .poll(async () => letters(await page.locator('.vrd-sandbox-preview').innerText()))
    .toContain(letters(direct))
  await lookAt(journey, 'result')

  // Programs that are never ready keep the next job under way.
  services.office.shelf.get = () => new Promise(() => {})
  // The office takes the job but the app never hears of it, so the job has to be found again in
  // the list of records.
  services.faults.next('POST /api/v1/sandbox/jobs', faults.loseAnswer())
  await fillForm('重复')
  await press('预览并提交')
  await press('确认提交')
  await page.getByText('提交结果尚未确认。').waitFor()
  // With the form gone, the same job can't be submitted a second time by mistake.
  expect(await journey.control('form', 'MAFFT').count()).toBe(0)
  await press('任务记录')
  await row('重复').getByRole('button', { name: '停止任务' }).click()
  await row('重复').getByText('已停止').waitFor()
  await journey.picture('stopped')
  // One charge for each of the two jobs. Neither the refused parameter nor the lost answer added
  // another.
  expect(services.effects('sandbox-job.charged')).toHaveLength(2)
  expect(services.refusals.filter(refusal => !refusal.includes('error-reports'))).toEqual([])
})
