/*
 * Runs the built gallery page in a headless window against a fake desktop, and checks what needs a
 * real browser: layout, selection, clipboard, focus and scrolling. Tests start from
 * `aConversation`, which opens the conversation page and returns handles to its sections and to
 * the answer that is still being written. `write` replaces that answer's text, and `finish` ends
 * its streaming.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

async function aConversation() {
  const fake = new FakeDesktop().answer('vrd:copy-text', () => null)
  const page = await openWindow(fake, { folder: 'out/gallery' })
  await page.getByRole('link', { name: '对话记录' }).click()
  // The first match is taken, as a name may occur more than once.
  const section = (name: string) => page.getByRole('region', { name, exact: true }).first()
  const written = section('正在写的回答')
  return {
    fake,
    page,
    section,
    answer: written.locator('.chat-md-body'),
    opened: () => page.getByLabel('打开了').innerText(),
    finish: () => written.getByRole('checkbox', { name: '还在写' }).click(),
    /** Moves neither the focus nor the selection. */
    write: (text: string) =>
      written.getByRole('textbox').evaluate((field, value) => {
        // React puts its own `value` property on the field to notice changes. Going through the
        // prototype's setter passes it by, so React sees a new value when the event arrives and
        // doesn't drop it.
        Reflect.set(HTMLTextAreaElement.prototype, 'value', value, field)
        field.dispatchEvent(new Event('input', { bubbles: true }))
      }, text),
  }
}

/**
 * The whole height must be within the window; a heading that is cut off at an edge doesn't count.
 */
const isOnScreen = (element: Locator) =>
  element.evaluate(
    found => found.getBoundingClientRect().top >= 0 && found.getBoundingClientRect().bottom <= innerHeight,
  )

test('every item is accessible; formulas are typeset and code is coloured, and a broken formula spoils only itself', async () => {
  const { page, section } = await aConversation()
  const answer = section('回答')
  await answer.locator('.katex-display').waitFor()
  await answer.locator('.language-r .hljs-string').first().waitFor()
  // Just the broken source is marked as an error, while the other formulas are typeset.
  expect(await answer.locator('.katex-error').allInnerTexts()).toEqual(['\\frac{1'])
  expect(await answer.locator('.chat-md-code-lang').allInnerTexts()).toEqual(['r', 'python'])
  expect(await accessibilityProblems(page)).toEqual([])
})

test('a formula paints nothing outside its own message', async () => {
  const { answer, write, finish } = await aConversation()
  // The formula claims no width or height, yet paints a large box that is raised far above its
  // line.
  await write(String.raw`$\rlap{\smash{\raisebox{4em}{\colorbox{red}{\rule{20em}{8em}}}}}$`)
  await finish()
  await answer.locator('.katex').waitFor({ state: 'attached' })
  // The point lies 100 pixels above the message. The message is centred first because
  // `elementsFromPoint` finds nothing outside the window, and the test would then pass without
  // showing anything.
  const isCovered = await answer.evaluate(body => {
    body.scrollIntoView({ block: 'center' })
    const { left, top } = body.getBoundingClientRect()
    return document.elementsFromPoint(left + 100, top - 100).some(element => body.contains(element))
  })
  expect(isCovered).toBe(false)
})

test('a selection is copied with the sources of its formulas, also of one that is selected in part', async () => {
  const { page, answer, write, finish } = await aConversation()
  await write('平均 $a_1$ 克\n\n$$\nb^2\n$$\n\n共 $c_3$')
  await finish()
  await answer.locator('.katex').nth(2).waitFor()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  // The selection ends inside the last formula, on a piece of its typeset form. The copied text
  // must still hold the whole `$c_3$`.
  await answer.evaluate(body => {
    const last = [...body.querySelectorAll('.katex-html .mord')].at(-1)
    if (last) getSelection()?.setBaseAndExtent(body, 0, last, 1)
  })
  await page.keyboard.press('Control+c')
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toMatch(/^平均 \$a_1\$ 克\n+\$\$b\^2\$\$\n+共 \$c_3\$$/)
  // The sources belong in the clipboard only: the page must not go on showing them.
  await expect.poll(() => answer.innerText()).not.toContain('$')
})

test('links go to the host, and a jump stays within its own message', async () => {
  const { page, section, answer, opened, write, finish } = await aConversation()
  await section('回答').getByRole('link', { name: 'deseq2.csv' }).click()
  expect(await opened()).toBe('文件 results/deseq2.csv')
  // An address written without a scheme is opened as http, and Shift asks for a new window.
  await page.getByRole('link', { name: 'www.example.org/deseq2' }).click({ modifiers: ['Shift'] })
  expect(await opened()).toBe('新窗口 http://www.example.org/deseq2')
  await page.getByRole('link', { name: 'Cidea 促进脂滴融合' }).click()
  expect(await opened()).toBe('网页 https://example.org/cidea')

  // Sixty paragraphs push the heading and the footnote out of the window, so only a real jump can
  // bring them into view.
  await write(`开头[^a] [去](#方法)\n\n${'段落\n\n'.repeat(60)}## 方法\n\n[^a]: 注`)
  await finish()
  await answer.getByRole('link', { name: '去' }).click()
  expect(await isOnScreen(answer.getByRole('heading', { name: '方法' }))).toBe(true)
  // This is the footnote's link back to the place that refers to it.
  await answer.getByRole('link', { name: '返回正文' }).click()
  expect(await isOnScreen(answer.getByText('开头'))).toBe(true)
})

test('each copy button copies its source, and tells of a failure', async () => {
  const { fake, page, section } = await aConversation()
  // Counts the requests before the click and waits for one more, so that the text returned belongs
  // to this click and not to an earlier one.
  const copiedBy = async (name: string) => {
    const count = fake.asked('vrd:copy-text').length
    await page.getByRole('button', { name, exact: true }).first().click()
    await expect.poll(() => fake.asked('vrd:copy-text')).toHaveLength(count + 1)
    return fake.asked('vrd:copy-text').at(-1)
  }
  expect(await copiedBy('复制代码')).toMatch(/^# ① 按批次校正 ✅\ndds <- /)
  expect(await copiedBy('复制用户消息')).toContain('按 `batch` 校正')
  expect(await copiedBy('复制回答')).toMatch(/^##差异表达结果/)
  expect(await copiedBy('复制差异')).toMatch(/^修改 scripts\/volcano.R\n@@/)

  // The return value goes to the browser's own clipboard, not through the desktop channel, and so
  // is read from there.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.getByRole('button', { name: '复制返回值' }).click()
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe('{ "status": "completed" }')

  // From here on the host refuses to copy. The request is still recorded, so `copiedBy` keeps
  // working. The user message shows its own general text, while the answer shows the host's
  // reason.
  fake.refuse('vrd:copy-text', 'INVALID_INPUT', '内容过长。')
  await copiedBy('复制用户消息')
  await section('用户消息').getByText('复制失败，请重试').waitFor()
  await copiedBy('复制回答')
  await page.getByText('内容过长。').waitFor()
  // Using another button of the answer takes the old error away.
  await page.getByRole('button', { name: '点踩回答' }).click()
  await page.getByText('内容过长。').waitFor({ state: 'detached' })
})

test('a user message of sixteen lines is folded to fifteen', async () => {
  const { section } = await aConversation()
  const messages = section('用户消息')
  // The height in lines of 22 pixels: folded, the viewport is 330 pixels high, and open it is 352.
  // The second message is the long one.
  const lines = () =>
    messages
      .locator('.vrd-user-text-viewport')
      .nth(1)
      .evaluate(viewport => viewport.clientHeight / 22)
  expect(await lines()).toBe(15)
  await messages.getByRole('button', { name: '展开全文' }).click()
  expect(await lines()).toBe(16)
})

test('an answer stands still while text in it is selected, and catches up afterwards', async () => {
  const { page, answer, write } = await aConversation()
  await write('Cidea')
  // A double click selects the word under the pointer, which must survive the next write.
  await answer.dblclick({ position: { x: 10, y: 10 } })
  await write('Cidea **上调**')
  expect(await answer.innerText()).toBe('Cidea')
  expect(await page.evaluate(() => String(getSelection()))).toBe('Cidea')

  // Nothing more is written: giving up the selection is enough to bring the held text in.
  await page.evaluate(() => getSelection()?.removeAllRanges())
  await answer.getByText('上调').waitFor()
})

test('the lightbox closes by Escape or a click beside it, not by a drag out of it, and gives the focus back', async () => {
  const { fake, page } = await aConversation()
  const thumbnail = page.getByRole('button', { name: '查看图片：volcano.svg' })
  const lightbox = page.getByRole('dialog', { name: 'volcano.svg · v2' })
  await thumbnail.click()
  // With the menu's channel cut off, the right click must end in a visible message rather than in
  // silence.
  fake.disconnect('vrd:image-menu')
  await lightbox.getByRole('img').click({ button: 'right' })
  await lightbox.getByText('图像操作未完成，请重试。').waitFor()
  // The name sent to the host carries the version, unlike the thumbnail's.
  expect(fake.asked('vrd:image-menu')).toMatchObject([{ name: 'volcano_v2.svg' }])

  // The press begins in the lightbox and ends beside it. A browser may report that as a click on
  // an element around both, which must not close the lightbox; the plain click at the same place
  // must.
  await lightbox.locator('header b').hover()
  await page.mouse.down()
  await page.mouse.move(4, 400)
  await page.mouse.up()
  expect(await lightbox.count()).toBe(1)
  await page.mouse.click(4, 400)
  await lightbox.waitFor({ state: 'detached' })

  await thumbnail.click()
  await page.keyboard.press('Escape')
  // Matches only once the thumbnail itself has the focus.
  await thumbnail.and(page.locator(':focus')).waitFor()
})

test('the image viewer fits its picture, and zooms by keys and wheel within its limits', async () => {
  const { page, section } = await aConversation()
  const viewer = section('图片预览')
  const shows = (percent: string) => viewer.getByRole('button', { name: percent, exact: true }).waitFor()
  // (334 − 32) × 0.9 of the picture's 1000 pixels
  await shows('27%')
  // The click brings the keyboard to the viewer. Twenty presses are more than enough to reach the
  // upper limit: 435% is sixteen times the fitted 27.18%.
  await viewer.getByRole('img').click()
  for (let press = 0; press < 20; press++) await page.keyboard.press('Control+=')
  await shows('435%')
  const middleOf = (shown: Locator) =>
    shown.evaluate(element => {
      const { x, width } = element.getBoundingClientRect()
      return x + width / 2
    })
  // Zooming must keep the picture about the middle of its viewport, give or take 50 pixels,
  // instead of growing away from one corner.
  const drift =
    (await middleOf(viewer.getByRole('img'))) - (await middleOf(viewer.locator('.vrd-local-image-viewport')))
  expect(Math.abs(drift)).toBeLessThan(50)
  await page.keyboard.press('Control+0')
  await shows('27%')
  // The wheel zooms here with Control held, from 27% to 30% in one step.
  await page.keyboard.down('Control')
  await page.mouse.wheel(0, -100)
  await shows('30%')
})
