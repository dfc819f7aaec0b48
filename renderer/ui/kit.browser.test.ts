/*
 * Drives the built component gallery in a headless browser, for what static markup can't show:
 * focus, modal layers, popovers, scrolling and timing. Each test opens its own window on a fake
 * desktop and finds controls by their accessible names, so a changed label in the gallery breaks
 * tests here. State that settles later is polled; the rest is read once, right after the action.
 */
import type { Page } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { defaultAppSettings } from '../../common/settings/index.ts'
import { accessibilityProblems } from '../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

async function aGallery() {
  const settings = { ...defaultAppSettings(), showContextUsage: true }
  const fake = new FakeDesktop().answer('vrd:app-settings', () => ({ accountRevision: 1, settings }))
  const page = await openWindow(fake, { folder: 'out/gallery' })
  // `exact` matters, as names would otherwise match as substrings.
  return { page, button: (name: string) => page.getByRole('button', { name, exact: true }) }
}

/**
 * Names the focused element by its label, or else by its text. With no focus that is the text of
 * the whole body, so a comparison still fails clearly.
 */
const focused = (page: Page) =>
  page.evaluate(() => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent)
/**
 * Returns a function, because `expect.poll` has to count anew at each try.
 */
const count = (page: Page, selector: string) => () => page.locator(selector).count()

test('no component has a serious accessibility problem', async () => {
  const { page, button } = await aGallery()
  await button('上下文已用 38%').waitFor()
  expect(await accessibilityProblems(page)).toEqual([])
  await button('编辑项目').click()
  await page.getByRole('dialog').getByRole('button', { name: '按时间排序' }).click()
  await page.getByRole('menu').waitFor()
  // The second check covers the menu while it is open on top of the dialog.
  expect(await accessibilityProblems(page)).toEqual([])
})

test('clearing a search gives the field the focus and takes the button away', async () => {
  const { page, button } = await aGallery()
  await button('清除搜索').click()
  expect(await focused(page)).toBe('搜索基因')
  expect(await button('清除搜索').count()).toBe(0)
})

describe('a dialog', () => {
  test('is found by everything that looks for a modal, honours autoFocus and gives the focus back', async () => {
    const { page, button } = await aGallery()
    await button('编辑项目').click()
    // One selector proves several things at once: opened as a modal, marked as such for other
    // code, and an input inside holding the focus.
    expect(await page.locator('dialog:modal.vrd-modal-backdrop[aria-modal=true] input:focus').count()).toBe(1)
    await button('关闭弹窗').click()
    expect(await focused(page)).toBe('编辑项目')
  })

  test('gives the focus back to an opener that was disabled until the dialog came', async () => {
    const { page, button } = await aGallery()
    const opener = button('编辑项目')
    await opener.focus()
    await opener.evaluate(element => element.setAttribute('disabled', ''))
    // Disabling drops the focus, and the test waits until that has happened.
    await expect.poll(count(page, ':focus')).toBe(0)
    // A click made by script doesn't move the focus, so the opener isn't the active element when
    // the dialog opens. The dialog can't learn its opener from `document.activeElement` alone.
    await opener.evaluate((element: HTMLButtonElement) => {
      element.disabled = false
      element.click()
    })
    await page.keyboard.press('Escape')
    expect(await focused(page)).toBe('编辑项目')
  })

  test('that refuses outlasts any number of Escapes and the backdrop', async () => {
    const { page, button } = await aGallery()
    await button('编辑项目').click()
    await page.getByRole('checkbox', { name: '正忙，拒绝关闭' }).click()
    // One press would prove too little: a browser may close a dialog on a repeated Escape even
    // though the page cancelled the first.
    for (let press = 0; press < 4; press++) await page.keyboard.press('Escape')
    await page.mouse.click(5, 5)
    expect(await page.locator('dialog:modal').count()).toBe(1)

    // With the refusal switched off, the same backdrop click has to close it, which shows that the
    // click above did reach the backdrop.
    await page.getByRole('checkbox', { name: '正忙，拒绝关闭' }).click()
    await page.mouse.click(5, 5)
    expect(await page.locator('dialog').count()).toBe(0)
  })

  test('stays when a selection is dragged out of it, and when Escape belongs to an input method', async () => {
    const { page, button } = await aGallery()
    await button('编辑项目').click()
    // Pressed inside and released on the backdrop, the mouse yields a click whose target is their
    // common ancestor, the dialog itself, just as for a click on the backdrop.
    await page.getByText('名称会同步给项目里的同事。').hover()
    await page.mouse.down()
    await page.mouse.move(5, 5)
    await page.mouse.up()
    // Dispatched by hand, since a simulated key press can't say that it belongs to a composition.
    await page
      .getByRole('textbox', { name: '名称', exact: true })
      .dispatchEvent('keydown', { key: 'Escape', isComposing: true })
    expect(await page.locator('dialog:modal').count()).toBe(1)
  })

  test('stays when its opener is double-clicked, and has no text selected', async () => {
    const { page, button } = await aGallery()
    await button('编辑项目').dblclick()
    expect(await page.locator('dialog:modal').count()).toBe(1)
    expect(await page.evaluate(() => String(getSelection()))).toBe('')
  })

  test('lets Escape close one layer at a time, and its menu be used', async () => {
    const { page, button } = await aGallery()
    const dialog = page.getByRole('dialog', { name: '编辑项目' })
    await button('编辑项目').click()
    // Compared again once the menu is open, which must not shift the dialog's layout.
    const place = await button('保存').boundingBox()
    await dialog.getByRole('button', { name: '按时间排序' }).click()
    await page.getByRole('menu').waitFor()
    expect(await button('保存').boundingBox()).toEqual(place)
    await page.getByRole('menuitemradio', { name: '名称' }).click()
    await expect.poll(count(page, ':popover-open')).toBe(0)

    // The button's new name shows that the choice above took effect. Escape waits until the focus
    // is inside the menu.
    await dialog.getByRole('button', { name: '按名称排序' }).press('Enter')
    await page.locator('dialog :popover-open :focus').waitFor()
    await page.keyboard.press('Escape')
    await expect.poll(count(page, ':popover-open')).toBe(0)

    await dialog.getByRole('button', { name: '删除…' }).click()
    // The backdrop click must leave the alert open; the two Escapes then take away the alert first
    // and the dialog second.
    await page.mouse.click(5, 5)
    await page.getByRole('alertdialog').waitFor()
    await page.keyboard.press('Escape')
    expect(await page.locator('dialog').count()).toBe(1)
    await page.keyboard.press('Escape')
    expect(await page.locator('dialog').count()).toBe(0)
  })
})

test('a context menu is a popover, and a tooltip is not', async () => {
  const { page, button } = await aGallery()
  await button('悬停提示').hover()
  // Waiting for the text first matters: a count of zero would also hold before the tooltip
  // appears.
  await page.getByText('展开项目文件').waitFor()
  expect(await page.locator(':popover-open').count()).toBe(0)
  await button('右键点击').click({ button: 'right' })
  await page.locator(':popover-open').getByRole('menuitem', { name: '置顶' }).waitFor()
})

describe('a floating menu', () => {
  test('closes on a choice, on its trigger and when that scrolls, but not on its plain text nor when others scroll', async () => {
    const { page, button } = await aGallery()
    const trigger = button('搜索会话')
    const expanded = () => trigger.getAttribute('aria-expanded')
    await trigger.scrollIntoViewIfNeeded()
    // Each way closes a freshly opened menu: a choice, the trigger, scrolling the page under the
    // trigger, and Escape.
    const ways = [
      () => button('批次效应排查').click(),
      () => trigger.click(),
      () => page.evaluate(() => scrollBy(0, 40)),
      () => page.keyboard.press('Escape'),
    ]
    for (const close of ways) {
      await trigger.click()
      await expect.poll(() => focused(page)).toBe('会话名称')
      await page.getByText('最近', { exact: true }).click()
      // A scroll event on another element must not close the menu, unlike the page scroll above.
      await button('悬停提示').dispatchEvent('scroll')
      expect(await expanded()).toBe('true')
      await close()
      await expect.poll(expanded).toBe('false')
    }
  })

  test('as a hover card survives the way from trigger to card, and hides 120 ms after both are left', async () => {
    const { page, button } = await aGallery()
    const card = page.getByRole('tooltip', { name: '上下文已用 38%' })
    // Installed before the hover, so that the timers it starts run on the fake clock.
    await page.clock.install()
    await button('上下文已用 38%').hover()
    // Jumps far past any delay in opening, then stops the clock; from here time moves only through
    // `runFor`.
    await page.clock.pauseAt(Date.now() + 60_000)
    await card.hover()
    // Far longer than the 120 ms, so a hide timer left over from leaving the trigger would have
    // fired.
    await page.clock.runFor(1_000)
    expect(await card.innerText()).toContain('已用 48,640 tokens')

    await page.mouse.move(5, 5)
    // Still visible at 119 ms, and gone with the one further millisecond that makes 120.
    await page.clock.runFor(119)
    expect(await card.isVisible()).toBe(true)
    await page.clock.runFor(1)
    expect(await card.isVisible()).toBe(false)
  })
})
