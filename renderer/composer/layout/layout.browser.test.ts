/*
 * Drives the split layouts in a headless browser, on a gallery page that shows both. Each test
 * starts from `aSplit`, then works the page with mouse, keys or viewport size and reads the result
 * from attributes, element boxes and visibility.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

async function aSplit() {
  const page = await openWindow(new FakeDesktop(), { folder: 'out/gallery' })
  // Lifts the page's width limit so that the layouts can use the whole viewport. A reload drops
  // this style, hence its repetition below.
  await page.addStyleTag({ content: 'body > main { max-width: none }' })
  const splitter = page.getByRole('separator', { name: '调整对话栏宽度' })
  await splitter.scrollIntoViewIfNeeded()
  return { page, splitter }
}

const widthOf = (splitter: Locator) => splitter.getAttribute('aria-valuenow').then(Number)

async function drag(page: Page, splitter: Locator, byPx: number) {
  const { x = 0, y = 0 } = (await splitter.boundingBox()) ?? {}
  // Grabs 2 px in, which is inside the 5 px wide splitter.
  await page.mouse.move(x + 2, y + 100)
  await page.mouse.down()
  await page.mouse.move(x + 2 + byPx, y + 100, { steps: 5 })
  await page.mouse.up()
}

test('dragging and folding rewrap the document, and leave the line that is read where it was', async () => {
  const { page, splitter } = await aSplit()
  const pane = page.locator('.vrd-rendered-file')
  const read = pane.getByText('第 20 段')
  await read.evaluate(paragraph => paragraph.scrollIntoView())
  await splitter.scrollIntoViewIfNeeded()
  // Without the browser's own scroll anchoring, only the layout's code can hold the line in place.
  await pane.evaluate(element => element.style.setProperty('overflow-anchor', 'none'))
  const distance = async () => Math.round(((await read.boundingBox())?.y ?? 0) - ((await pane.boundingBox())?.y ?? 0))

  const fold = () => page.getByRole('button', { name: '折叠对话' }).click()
  for (const resize of [() => drag(page, splitter, -150), fold]) {
    const height = await pane.evaluate(element => element.scrollHeight)
    await resize()
    // The keeper takes the attribute away two frames after the end, when its last restore is done.
    await page.locator('[data-reading-resize]').waitFor({ state: 'detached' })
    // A narrower conversation gives the document more width, so its text needs fewer lines.
    expect(await pane.evaluate(element => element.scrollHeight)).toBeLessThan(height)
    expect(await distance()).toBe(0)
  }
  expect(await splitter.count()).toBe(0)
  expect(await page.locator('.vrd-panel-resizing').count()).toBe(0)
})

test('keys move the splitter within its limits, and the next start remembers it unless it is out of range', async () => {
  const { page, splitter } = await aSplit()
  // `ArrowLeft` follows `Home`, so it proves that 280 is a floor. From there Shift with the arrow
  // adds 48 and the plain arrow 16.
  const steps = { End: Number(await splitter.getAttribute('aria-valuemax')), Home: 280, ArrowLeft: 280 }
  for (const [key, width] of Object.entries({ ...steps, 'Shift+ArrowRight': 328, ArrowRight: 344 })) {
    await splitter.press(key)
    expect(await widthOf(splitter)).toBe(width)
  }
  await page.reload()
  await page.addStyleTag({ content: 'body > main { max-width: none }' })
  await expect.poll(() => widthOf(splitter)).toBe(344)

  // One below the 240 that the layout accepts for this key, so it has to be dropped, not clamped:
  // clamping would give 280, the usual 40% gives over 400.
  await page.evaluate(() => localStorage.setItem('vrd.fileConversationPaneWidth', '239'))
  await page.reload()
  await page.addStyleTag({ content: 'body > main { max-width: none }' })
  await expect.poll(() => widthOf(splitter)).toBeGreaterThan(400)
})

test('without room for both, main conversation and sub-agents become tabs', async () => {
  const { page } = await aSplit()
  const shown = () => Promise.all(['主对话的内容', '子智能体的内容'].map(text => page.getByText(text).isVisible()))
  await expect.poll(shown).toEqual([true, true])
  // Below the 820 px limit, where the sub-agents' tab is the one shown first.
  await page.setViewportSize({ width: 800, height: 820 })
  await expect.poll(shown).toEqual([false, true])
  await page.getByRole('tab', { name: '主对话' }).click()
  expect(await shown()).toEqual([true, false])
})

test('a plain wheel moves the open files sideways', async () => {
  const { page } = await aSplit()
  const strip = page.getByRole('navigation', { name: '打开的文件' })
  await strip.hover()
  await page.mouse.wheel(0, 60)
  await expect.poll(() => strip.evaluate(element => element.scrollLeft)).toBe(60)
})
