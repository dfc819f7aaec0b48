/*
 * Checks in a real browser that the message list keeps its place when heights change around it.
 * Both tests open a conversation of a hundred messages served by a fake desktop, change a size,
 * and poll positions, since scrolling and resize reports settle later. One reads in the middle of
 * the list, the other stays at its end.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { AppSnapshot } from '../../../common/app-snapshot.ts'
import type { CollaborationMessage } from '../../../common/collaboration/index.ts'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { serveResearchGroups } from '../../../tests/gallery/research-groups-service.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'
import { MemoryDrafts } from '../../../tests/support/window/memory-drafts.ts'

const openWindow = headlessWindows()

const square = new Uint8Array(readFileSync('renderer/collaboration/stickers/pictures/yes.webp'))

function aPicture(sequence: number): CollaborationMessage {
  const image = { kind: 'image' as const, part_index: 0, file_name: '凝胶.webp', media_type: 'image/webp' }
  const preview_path = `/api/v1/collaboration/pictures/${sequence}/preview`
  return aMessage(sequence, { composition: { conversation_id: 'liver', parts: [{ ...image, preview_path }] } })
}

/** A conversation of a hundred messages, at its end. */
async function aStream(messageAt: (sequence: number) => CollaborationMessage = sequence => aMessage(sequence)) {
  const messages = Array.from({ length: 100 }, (_, index) => messageAt(index + 1))
  const fake = serveResearchGroups(new MemoryDrafts().serveOn(new FakeDesktop()), () => messages).answer(
    'vrd:snapshot',
    () => ({ account: { status: 'signed-in', revision: 1 } }) as AppSnapshot,
  )
  // Picture requests stay unanswered until a test resolves them, so the slot can be measured
  // before its picture arrives.
  const pictures = fake.hold('vrd:collaboration-image')
  const page = await openWindow(fake, { folder: 'out/gallery' })
  await page.goto(`${page.url()}?research-groups`)
  const groups = page.getByRole('navigation', { name: '研究群会话' })
  await groups.getByRole('button', { name: /肝脏代谢组/ }).click()
  const stream = page.getByRole('log')
  await stream.getByText('text 100', { exact: true }).waitFor()
  return { page, stream, pictures }
}

test('a picture that turns out taller than its slot doesn’t move the message below it that is being read', async () => {
  const { page, stream, pictures } = await aStream(sequence => (sequence === 40 ? aPicture(40) : aMessage(sequence)))
  const slot = stream.locator('.collaboration-protected-image')
  const read = stream.getByText('text 41', { exact: true })
  await stream.hover()
  // Above sixty messages only the rows near the view are drawn, so message 40 has no slot at
  // first. Each poll scrolls up another 300 px until it has.
  await expect.poll(() => page.mouse.wheel(0, -300).then(() => slot.count())).toBe(1)
  const topOf = async (target: typeof slot) => (await target.boundingBox())?.y ?? Number.NaN
  // The message above still reaches into the view, but its text is out of sight.
  await page.mouse.wheel(0, (await topOf(slot)) - (await topOf(stream)) - 30)
  // With the slot at 400 and the stream's top at 100, the wheel moves 270 and leaves 30 between
  // them.
  await expect.poll(async () => (await topOf(slot)) - (await topOf(stream))).toBeCloseTo(30, 0)

  const place = await topOf(read)
  const { height = 0 } = (await slot.boundingBox()) ?? {}
  pictures[0]?.resolve({
    status: 200,
    contentType: 'image/webp',
    bytes: square,
    imageGeometry: { width: 512, height: 512 },
  })
  // Without this wait the last check could pass before the row has grown at all.
  await expect.poll(async () => (await slot.boundingBox())?.height).toBeGreaterThan(height + 50)
  expect(await topOf(read)).toBeCloseTo(place, 0)
})

test('the newest message stays in view when a sent picture leaves the composer and its progress takes the room', async () => {
  const { page, stream } = await aStream()
  const distanceToEnd = () => stream.evaluate(list => list.scrollHeight - list.clientHeight - list.scrollTop)
  const takeRoom = (...heights: number[]) =>
    page.locator('.collaboration-chat-pane').evaluate((pane, heights) => {
      for (const height of heights) {
        pane.style.paddingBottom = `${height}px`
        // Reading the box forces a layout at each height. Without it the browser would lay out
        // only the last one, as the loop runs without a pause.
        pane.querySelector('[role=log]')?.getBoundingClientRect()
      }
    }, heights)
  await takeRoom(100)
  await expect.poll(distanceToEnd).toBeLessThan(1)
  // At 0 the list gains 100 px and the browser cuts its scroll position back by as much. At 56 it
  // loses 56 px again, which would leave the end that far out of view if the list didn't follow.
  await takeRoom(0, 56)
  await expect.poll(distanceToEnd).toBeLessThan(1)
})
