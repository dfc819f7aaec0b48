/*
 * Drives the conversation view in a browser page and measures where its text stands after
 * scrolling, new items, jumps, selections and copying. Most tests start from `aReader`, open at
 * the end of a 60-turn conversation, then act through the mouse, the keyboard or the turn markers.
 * New content is written into the shared `state` and sent with `manager.announce()`. The page may
 * need several frames to draw turns and correct its position, so `settle` has to come between an
 * action and its measurement. Positions are taken relative to the scrolling viewport, not the
 * window.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { anItem } from '../../../common/conversation/conversation.fixture.ts'
import type { DisplayItem } from '../../../common/conversation/index.ts'
import { button, workspacePages } from '../page/workspace-page.fixture.ts'
import { aLongConversation, paragraph } from './long-conversation.fixture.ts'

/**
 * The scroll bar has to be there for the test that drags it with the mouse.
 */
const aWorkspace = workspacePages({ scrollBars: true })

/** Turns 101 to 160, the last of which is still running. */
async function aReader() {
  // Item ids begin with the turn they belong to, so `t101:request` is the first turn's request and
  // `t160:…` belongs to the running one.
  const state = { ...aLongConversation(60, 101), status: 'running' as const, turnId: 't160' }
  const { fake, manager, page } = await aWorkspace({ state })
  const viewport = page.locator('.vrd-message-scroll')
  // The first frame holds just the latest turns. Waiting for the first marker and the first turn's
  // anchor as well keeps a test from starting before the earlier turns exist. The anchor is far
  // above the screen, so being attached is enough.
  await page.getByText('第 160 个结论').waitFor()
  await button(page, '跳转到第 1 轮').waitFor()
  await page.locator('[data-user-message-id="t101:request"]').waitFor({ state: 'attached' })
  // Wheel events go to whatever is under the pointer, so it has to rest on the viewport before
  // `wheel` is used.
  await viewport.hover({ position: { x: 400, y: 200 } })
  return {
    fake,
    manager,
    page,
    state,
    viewport,
    // Zero means the end is in view. `scrollTop` can be fractional, hence the rounding.
    distanceToEnd: () => viewport.evaluate(it => Math.round(it.scrollHeight - it.clientHeight - it.scrollTop)),
    async append(text: string, fields: Partial<DisplayItem> = {}) {
      // The id is made from the text, so a test must append a different text each time. The text
      // comes after five paragraphs, which makes the item tall enough to push the end away
      // visibly.
      state.items.push(anItem({ id: `t160:${text}`, text: paragraph.repeat(5) + text, ...fields }))
      manager.announce()
      await viewport.getByText(text).waitFor()
      await settle(page)
    },
    async wheel(deltaY: number) {
      await page.mouse.wheel(0, deltaY)
      await settle(page)
    },
  }
}

/** Until position and height have stood still for some frames. */
function settle(page: Page): Promise<void> {
  return page.locator('.vrd-message-scroll').evaluate(async viewport => {
    // `last` starts empty, so the first frame counts as a change. Eight equal frames must follow
    // it, which makes nine the least; one change in position or height starts the count again.
    for (let still = 0, last = ''; still < 8; ) {
      await new Promise(requestAnimationFrame)
      const now = `${viewport.scrollTop} ${viewport.scrollHeight}`
      still = now === last ? still + 1 : 0
      last = now
    }
  })
}

const topOf = (element: Locator) =>
  element.evaluate(
    it => it.getBoundingClientRect().top - (it.closest('.vrd-message-scroll')?.getBoundingClientRect().top ?? 0),
  )

const item = (page: Page, id: string) => page.locator(`[data-timeline-item-id="${id}"]`)

/**
 * Allows a deviation of less than two pixels, since layout positions can be fractional.
 */
async function expectAt(element: Locator, top: number): Promise<void> {
  expect(Math.abs((await topOf(element)) - top)).toBeLessThan(2)
}

async function jumpTo(page: Page, turn: number): Promise<Locator> {
  // The markers count from 1 and the ids from 101, so turn 120 has marker 20. A dispatched click
  // leaves the pointer over the viewport and doesn't need the marker to be in sight.
  await button(page, `跳转到第 ${turn - 100} 轮`).dispatchEvent('click')
  await settle(page)
  return item(page, `t${turn}:request`)
}

test('the view follows a growing answer, stays while the user reads, and follows again from the end', async () => {
  const { page, append, wheel, distanceToEnd } = await aReader()
  await append('新的一段')
  expect(await distanceToEnd()).toBe(0)

  // Leaving the end stops the following. The answer of turn 159 must then keep its place although
  // content is added below it.
  await wheel(-500)
  const read = item(page, 't159:answer')
  const top = await topOf(read)
  await append('又一段')
  await expectAt(read, top)

  // More than the 500 scrolled up, so the view is stopped by the end and follows from there.
  await wheel(5000)
  await append('再一段')
  expect(await distanceToEnd()).toBe(0)

  await wheel(-5000)
  await button(page, '回到最新消息').click()
  // The button also puts the focus into the composer. Waiting for it makes sure that the click has
  // been dealt with before the next text arrives.
  await page.locator('.vrd-agent-composer textarea:focus').waitFor()
  await append('最后一段')
  expect(await distanceToEnd()).toBe(0)
})

test('only turns near the screen have contents, and drawing those above never moves the text', async () => {
  const { page, wheel } = await aReader()
  const drawn = page.locator('.vrd-turn:not([data-waiting])')
  // The elements of all 60 turns exist, ten items in each, even where they have no contents yet.
  expect(await page.locator('[data-user-message-id]').count()).toBe(60)
  expect(await page.locator('[data-timeline-item-id]').count()).toBe(600)

  // Goes up 16 times by 450 pixels, reading turn 159 first and turn 144 last. A turn must move
  // down by exactly the wheel's distance; any height gained above it without correction would show
  // as a difference.
  for (let step = 0; step < 16; step++) {
    const read = drawn.filter({ has: item(page, `t${159 - step}:request`) })
    const top = await topOf(read)
    await wheel(-450)
    await expectAt(read, top + 450)
  }
  // Turns left behind lose their contents again, so the number drawn stays bounded however far the
  // user has scrolled.
  expect(await drawn.count()).toBeLessThan(16)
  expect(await item(page, 't159:answer').textContent()).toBe('')
})

test('a jump lands on a turn that was never drawn, and its place outlasts a late picture and a narrower window', async () => {
  const { page } = await aReader()
  const request = await jumpTo(page, 120)
  // A jump leaves 20 pixels between the top of the viewport and the request.
  await expectAt(request, 20)
  expect(await request.innerText()).toContain('第 120 个问题')

  // Makes the turn just above the target taller after the jump, as a picture does that loads late.
  await item(page, 't119:remark').evaluate(remark => remark.append(new Image(300, 300)))
  await settle(page)
  await expectAt(request, 20)

  // A narrower window wraps the text anew and so changes the heights of the turns above.
  await page.setViewportSize({ width: 640, height: 650 })
  await settle(page)
  await expectAt(request, 20)
})

test('Home reaches the first turn, older turns come in above it unseen, and End follows again', async () => {
  const { fake, manager, page, state, viewport, wheel, append, distanceToEnd } = await aReader()
  await viewport.press('Home')
  await settle(page)
  expect(await viewport.evaluate(it => it.scrollTop)).toBe(0)

  manager.fields.hasMoreHistory = true
  await append('还有更早的')
  const first = item(page, 't101:request')
  const top = await topOf(first)
  // Holds back the answer until `arrive()` is called, so that the loading line can be seen before
  // the older turns come.
  const arrive = manager.delay('historyMore')
  // Adds turns 91 to 100 in front. The view is already at the top, so the wheel can't move it
  // further, but the gesture still asks for older records.
  state.items.unshift(...aLongConversation(10, 91).items)
  await wheel(-100)
  await page.getByText('正在加载更早记录…').waitFor()
  arrive()
  await item(page, 't100:answer').getByText('第 100 个结论').waitFor()
  await settle(page)
  await expectAt(first, top)
  // One gesture must lead to one request, also while the answer is outstanding and after the new
  // turns have come in.
  expect(fake.askedKind('vrd:workbench', 'historyMore')).toHaveLength(1)

  await viewport.press('End')
  await settle(page)
  await append('新的一段')
  expect(await distanceToEnd()).toBe(0)
})

test('dragging the scroll bar across turns that get drawn, and back to the end, follows again', async () => {
  const { page, viewport, append, distanceToEnd } = await aReader()
  // `toJSON` turns the rectangle into a plain object, whose numbers can be handed from the page to
  // the test.
  const { right, bottom } = await viewport.evaluate(it => it.getBoundingClientRect().toJSON())
  await page.mouse.move(right - 5, bottom - 8)
  await page.mouse.down()
  // The button stays down until the end is reached again, so turns are drawn, and heights change,
  // in the middle of the drag.
  await page.mouse.move(right - 5, bottom - 400, { steps: 10 })
  await settle(page)
  expect(await distanceToEnd()).toBeGreaterThan(5000)

  await page.mouse.move(right - 5, bottom + 5, { steps: 10 })
  await settle(page)
  await page.mouse.up()
  await append('新的一段')
  expect(await distanceToEnd()).toBe(0)
})

test('selected text is neither scrolled away by new content nor dropped when it is far from the screen', async () => {
  const { page, append } = await aReader()
  const selected = page.getByText('第 159 个结论')
  await selected.selectText()
  await settle(page)
  // The view stands at the end here, where it would otherwise follow. The selection alone has to
  // hold it.
  const top = await topOf(selected)
  await append('新的一段')
  await expectAt(selected, top)

  // Turn 159 is now far from the screen, and the selection would lose its text if that turn's
  // contents were removed.
  await jumpTo(page, 105)
  expect(await page.evaluate(() => String(getSelection()).trim())).toBe('第 159 个结论')
})

test('all that is selected is copied, also what is not drawn, and that stays so', async () => {
  const { page, viewport, distanceToEnd } = await aReader()
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await viewport.press('Control+a')
  await settle(page)
  const copied = () => page.evaluate(() => navigator.clipboard.readText())
  // The second round shows that the first copy has left the whole conversation selected. Emptying
  // the clipboard in between keeps the first result from passing for the second.
  for (const _time of ['first', 'second']) {
    await page.evaluate(() => navigator.clipboard.writeText(''))
    await page.keyboard.press('Control+c')
    // The clipboard may be filled some time after the key press, hence the polling. One conclusion
    // for each of the 60 turns must be found.
    await expect.poll(async () => (await copied()).match(/第 \d+ 个结论/g)).toHaveLength(60)
    await settle(page)
    expect(await page.locator('.vrd-turn:not([data-waiting])').count()).toBeLessThan(16)
  }
  expect(await distanceToEnd()).toBe(0)
})

test('what the user has opened in a turn stays open when that is far from the screen', async () => {
  const { page, manager, state } = await aReader()
  const opened = { text: '一行\n'.repeat(40), images: [{ name: 'gel.png', dataURL: 'data:image/png;base64,' }] }
  const toolDisplay = { title: '运行命令', state: 'completed' as const, status: '已完成', fields: [] }
  state.items = state.items.map(each => {
    if (each.id === 't130:request') return { ...each, ...opened }
    return each.id === 't120:command0' ? { ...each, toolDisplay } : each
  })
  manager.announce()
  await jumpTo(page, 130)
  await button(page, '展开全文').click()
  // Moves the focus out of the turn, so that focus can't be what keeps it drawn.
  await page.getByRole('textbox').first().focus()
  await jumpTo(page, 105)
  // The neighbouring turn has lost its contents, so turn 130 is kept for what is open in it and
  // not for being near.
  expect(await item(page, 't131:answer').textContent()).toBe('')
  expect(await button(page, '收起').count()).toBe(1)

  await jumpTo(page, 120)
  const command = item(page, 't120:command0')
  await page.locator('.vrd-process-group', { has: command }).getByText('执行了 7 次命令').click()
  await command.getByRole('button', { name: '运行命令' }).click()
  await command.getByText('技术详情', { exact: true }).click()
  await page.getByRole('textbox').first().focus()
  await jumpTo(page, 105)
  expect(await item(page, 't121:answer').textContent()).toBe('')
  expect(await command.locator('details[open]').count()).toBe(1)

  await jumpTo(page, 130)
  // Folds the text again first, so that the open picture is what keeps the turn.
  await button(page, '收起').click()
  await button(page, '查看图片：gel.png').click()
  await jumpTo(page, 105)
  expect(await page.getByRole('dialog', { name: 'gel.png' }).count()).toBe(1)
})

test('a scroll without a gesture, as the focus makes one, is not pulled back', async () => {
  const { page, append } = await aReader()
  const request = item(page, 't158:request')
  // Scrolls without wheel, key or pointer and puts the request at the very top, so 0 is expected
  // below and not the 20 of a jump.
  await request.evaluate(it => it.scrollIntoView())
  await settle(page)
  await append('新的一段')
  await expectAt(request, 0)
})

test('the card of a message goes when its marker is left, also while the markers scroll', async () => {
  const { page } = await aReader()
  const marker = button(page, '跳转到第 50 轮')
  await marker.focus()
  await page.getByRole('tooltip').waitFor()
  await marker.evaluate(it => {
    it.blur()
    // Leaves the marker and scrolls the list in the same step; `instant` makes the scroll take
    // effect without an animation.
    it.closest('nav > div')?.scrollBy({ top: -2, behavior: 'instant' })
  })
  await page.getByRole('tooltip').waitFor({ state: 'detached' })
})
