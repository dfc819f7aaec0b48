/*
 * Takes papers through the library: entering, linking to a drive PDF, reading, annotating, tagging
 * and deleting. aScientistWith puts the PDF in the drive before signing in and returns once the
 * library shows 12 papers. link then ties that PDF to the paper whose details are open, which is
 * why each test opens or makes a paper first. The reading place is kept by the services, where a
 * test can look it up directly.
 */
import { expect, test } from 'vitest'
import { deferred } from '../../lib/pure/waiting/deferred.ts'
import { cutAfter } from '../../services/faults/fault.ts'
import { samplePdf } from '../../services/pdf/sample-pdf.ts'
import { type Journey, lookAt, narrowWindow, startJourney } from '../support/journeys/journey.ts'
import { enterNewProject } from '../support/journeys/task-journey.ts'
import { openApp, signIn } from '../support/person.ts'
import { makePdf } from '../support/samples/make-pdf.ts'

const title = 'Catalase protects dormant cells'
const finding = 'Dormant cells survived four times as long.'

async function aScientistWith(name: string, bytes: Buffer): Promise<Journey> {
  const journey = await startJourney({ samples: ['drive', 'literature'] })
  const { office, trial } = journey.services
  office.drive.uploads.saveFile(trial.id, { name, bytes })
  await signIn(journey.page, trial)
  await enterNewProject(journey, '休眠细胞')
  await openApp(journey.page, '文献库')
  await journey.page.getByText('共 12 篇').waitFor()
  return journey
}

/**
 * Searches by the first four characters, such as Chen for Chen 2026.pdf, then picks the full name.
 * Waiting for the title makes sure the link exists before the caller goes on.
 */
async function link(journey: Journey, name: string): Promise<void> {
  await journey.control('button', '＋ 关联云盘文件').click()
  await journey.control('searchbox', '搜索云盘文件').fill(name.slice(0, 4))
  await journey.control('button', name).click()
  await journey.page.getByTitle(name).waitFor()
}

/**
 * The click is started but awaited only after the message box is answered, since it may not finish
 * while the box is open. The text is returned so that callers can check which question was asked.
 */
async function answer(journey: Journey, button: string, label: string): Promise<string> {
  const clicking = journey.control('button', button).click()
  const question = await journey.messageBox()
  await question.press(label)
  await clicking
  return question.text
}

test('a paper is made, linked to its PDF, annotated from selected text, and opens again at its page', async () => {
  const sections = ['Summary', 'Results', 'Methods'].map(heading => ({ heading, text: finding }))
  const journey = await aScientistWith('Chen 2026.pdf', samplePdf(title, sections))
  const press = (name: string | RegExp) => journey.control('button', name).click()
  const field = (name: string) => journey.control('textbox', name)

  await press('＋ 新建文献')
  await field('标题').fill(title)
  // Full-width and plain semicolons both separate names, and blank entries fall out: this text
  // gives 陈默, 许知 and R. Haddad.
  await field('作者（分号分隔）').fill('陈默； ; 许知; R. Haddad')
  await journey.control('spinbutton', '年份').fill('2026')
  await field('期刊').fill('Sample Methods')
  await field('DOI').fill(' 10.5555/dormant ')
  await field('摘要').fill('休眠细胞依靠过氧化氢酶抵御氧化损伤。')
  await lookAt(journey, 'editor')

  // A notification may bring up the conversation meanwhile, which the dialog mustn't block.
  await journey.control('button', '对话').dispatchEvent('click')
  await journey.page.getByRole('dialog').waitFor({ state: 'hidden' })
  expect(await journey.page.locator('dialog:modal').count()).toBe(0)
  // The dialog was hidden by the switch to the conversation, not discarded: 保存题录 must still save
  // the fields typed before.
  await press('应用')
  await press('保存题录')
  const detail = journey.control('region', '文献详情')
  await detail.getByText('陈默, 许知, R. Haddad', { exact: true }).waitFor()
  await detail.getByText('DOI: 10.5555/dormant', { exact: true }).waitFor()

  await press('＋ 关联云盘文件')
  await journey.control('button', 'Chen 2026.pdf').waitFor()
  await lookAt(journey, 'link')
  await press('关闭')
  await link(journey, 'Chen 2026.pdf')
  await journey.control('checkbox', '氧化应激').click()
  await press('收藏')
  await journey.control('button', /^Catalase.*1 个原件 · 已收藏$/).waitFor()
  await lookAt(journey, 'library')

  await press('阅读 PDF')
  await journey.page.getByText('1 / 3').waitFor()
  await press('下一页')
  const pageTwo = journey.control('figure', '第 2 页')
  const line = pageTwo.getByText(finding)
  // The width is compared with the page as a ratio, about 0.343, so the zoom doesn't matter. Two
  // digits allow a difference of less than 0.005.
  const selectable = await line.boundingBox()
  const paper = await pageTwo.boundingBox()
  // Drawn in Helvetica, the line takes 204 of the page's 595 points.
  expect((selectable?.width ?? 0) / (paper?.width ?? 1)).toBeCloseTo(204 / 595, 2)
  // Three clicks select the whole line, which fills 引用原文 without typing. The trim allows for
  // blanks at the ends of a selection.
  await line.click({ clickCount: 3 })
  expect((await field('引用原文').inputValue()).trim()).toBe(finding)
  await field('批注').fill('与我们的结果一致')
  await press('保存批注')
  await journey.control('button', '第 2 页').waitFor()
  await field('文献笔记').fill('值得重复')
  await lookAt(journey, 'reader')
  expect(await answer(journey, '← 返回文献库', '取消')).toContain('笔记尚未保存，确认关闭？')
  expect(await answer(journey, '关闭 文献库', '取消')).toContain('文献库有未保存或未提交的内容')
  await field('批注').fill('草稿')
  await press('保存笔记')
  // Both buttons rest until the note is saved.
  await journey.control('button', '保存批注').click({ trial: true })
  // The note is saved by now, so the draft annotation alone must hold the library open.
  expect(await answer(journey, '关闭 文献库', '取消')).toContain('文献库有未保存或未提交的内容')

  // This goes from page 2 to page 3, the last one. The button is then marked by aria-disabled and
  // must keep the focus.
  await press('下一页')
  await journey.page.locator('[aria-disabled="true"]:focus', { hasText: '下一页' }).waitFor()
  expect(await answer(journey, '← 返回文献库', '确定')).toContain('批注尚未保存，确认关闭？')
  await journey
    .control('button', /^Catalase protects/)
    .and(journey.page.locator(':focus'))
    .waitFor()
  const readPlace = () =>
    journey.services.office.papers.page(journey.services.trial.id, { favorite_only: true, page: 1 })
  // page_idx counts from 0, so 2 stands for page 3. The place may be stored a moment after the
  // reader closes, and the restart has to wait for it.
  await expect.poll(() => readPlace().items[0]?.reading_state.page_idx).toBe(2)
  await journey.restart()
  await enterNewProject(journey, '重复实验')
  await openApp(journey.page, '文献库')
  await press(/^Catalase protects/)
  await press('阅读 PDF')
  await journey.control('figure', '第 3 页').getByText('Methods').waitFor()
  await journey.page.getByRole('blockquote').getByText(finding).waitFor()
  expect(await field('文献笔记').inputValue()).toBe('值得重复')
  await press('第 2 页')
  await journey.control('figure', '第 2 页').getByText('Results').waitFor()
  expect(journey.services.refusals).toEqual([])
})

test('a PDF whose download was cut off is read again at a click', async () => {
  const journey = await aScientistWith('综述全文.pdf', makePdf(['一', '二']))
  await journey.control('button', /^细菌氧化应激反应研究进展/).click()
  await link(journey, '综述全文.pdf')
  const download = /^GET .*\/literature\/.+\/content$/
  const retry = journey.control('button', '重试')
  // The handler reads this variable anew on each request. It starts resolved, so the first
  // download is cut at once; a pending promise put here later holds back only the requests that
  // follow.
  let held = Promise.resolve()
  const repair = journey.services.faults.always(download, async (...call) => {
    await held
    return cutAfter(100)(...call)
  })
  await journey.control('button', '阅读 PDF').click()
  await retry.waitFor()
  await lookAt(journey, 'cut-off')

  // Holding the download gives the test time to see 重试 disappear. Once released it is cut again,
  // and the button that returns must have the focus for the next Enter.
  const { promise, resolve } = deferred()
  held = promise
  await retry.press('Enter')
  await retry.waitFor({ state: 'detached' })
  resolve()
  await journey.page.locator(':focus', { hasText: '重试' }).waitFor()

  // Takes the fault away, so the third attempt gets the whole file with its 2 pages.
  repair()
  await retry.press('Enter')
  await journey.page.getByText('1 / 2').waitFor()
  expect(await journey.page.getByRole('alert').count()).toBe(0)
})

test('papers are sorted under a new tag, a PDF’s links lead on, and a deleted paper is gone', async () => {
  // The number links to a page, the strings to addresses. Only the https address may become a
  // link, hence the count of 1 below, while page 3 is offered as a button.
  const links = [3, 'https://journal.example.org/', 'file:///etc/passwd']
  const journey = await aScientistWith('综述全文.pdf', makePdf(['一', '二', '三'], { links }))
  const { page } = journey
  const press = (name: string | RegExp) => journey.control('button', name).click()

  await press('新建标签')
  await journey.control('textbox', '名称').fill('综述')
  await press('保存')
  await page.getByRole('dialog').getByText('此名称已存在。').waitFor()
  await journey.control('textbox', '名称').fill('组会')
  await press('保存')
  await press(/^细菌氧化应激反应研究进展/)
  await journey.control('checkbox', '组会').click()
  await link(journey, '综述全文.pdf')

  await press('阅读 PDF')
  await journey.control('link', 'https://journal.example.org/').waitFor()
  expect(await page.getByRole('figure').getByRole('link').count()).toBe(1)
  await press('转到第 3 页')
  await page.getByText('3 / 3').waitFor()
  await press('← 返回文献库')

  await page.setViewportSize(narrowWindow)
  await press('展开文献分类')
  await lookAt(journey, 'sidebar')
  // Sets the width again, so that the next clicks don't depend on the size lookAt leaves.
  await page.setViewportSize(narrowWindow)
  await press('组会')
  await page.getByText('共 1 篇').waitFor()
  await press(/^细菌氧化应激反应研究进展/)
  await answer(journey, '删除', '确定')
  await page.getByText('暂无文献。新建题录后，可关联云盘中的 PDF 原件。').waitFor()
  await page.locator('.vrd-literature-columns button:focus').waitFor()
  await lookAt(journey, 'empty')
})

test('a PDF with a password asks until it is given the right one', async () => {
  const journey = await aScientistWith('审稿全文.pdf', makePdf(['一', '二'], { password: 'review' }))
  const { page } = journey
  const tryPassword = async (password: string) => {
    await page.getByLabel('文档打开密码').fill(password)
    await journey.control('button', '打开').click()
  }

  await journey.control('button', /^细菌氧化应激反应研究进展/).click()
  await link(journey, '审稿全文.pdf')
  await journey.control('button', '阅读 PDF').click()
  // The wrong password must leave the prompt usable, because the same field is filled again with
  // the right one.
  await tryPassword('wrong')
  await page.getByRole('alert').getByText('密码不正确，请重试。').waitFor()
  await lookAt(journey, 'password')
  await tryPassword('review')
  await page.getByText('1 / 2').waitFor()
  expect(await page.getByRole('alert').count()).toBe(0)
})
