/*
 * Drives the built gallery page in a headless window with real mouse and keyboard input, and reads
 * back what each viewer reports. Helpers turn a letter of a line or a share of a turn into page
 * coordinates, which the tests then press or drag through. A report reads as start, arrow, end,
 * length in brackets, then perhaps type and name; the arrow shows the direction. Steps within a
 * test build on the selection and pointer position left by the step before.
 */
import type { Locator } from 'playwright-core'
import { describe, expect, test } from 'vitest'
import { accessibilityProblems } from '../../../tests/support/window/accessibility.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { headlessWindows } from '../../../tests/support/window/headless-window.ts'

const openWindow = headlessWindows()

type Point = [x: number, y: number]

async function boxOf(locator: Locator) {
  const box = await locator.boundingBox()
  // boundingBox gives null for an element that is not visible; throwing here names the locator
  // instead of failing later on a missing coordinate.
  if (!box) throw new Error(`Not drawn: ${locator}`)
  return box
}

/** One of the gallery's viewers. Above it the gallery writes what it last reported. */
async function aViewer(heading: '质粒' | '短序列' | '长记录的一个区间') {
  const page = await openWindow(new FakeDesktop(), { folder: 'out/gallery' })
  await page.goto(new URL('?sequences', page.url()).href)
  // Or the wheel would move the page as well.
  await page.addStyleTag({ content: 'html { overflow: hidden }' })
  const sample = page.getByRole('region', { name: heading, exact: true })
  // Mouse coordinates count from the viewport, so the sample must be in view before its boxes are
  // measured.
  await sample.evaluate(element => element.scrollIntoView({ block: 'center' }))
  const circle = sample.getByRole('img', { name: '环形图谱' })
  const scroller = sample.getByRole('region', { name: '线性图谱' })
  const lines = scroller.locator('.la-vz-seq')

  return {
    page,
    sample,
    circle,
    scroller,
    // Returns a polling expectation, not a text: the output is read again until it matches, as the
    // page may render after the input event.
    reported: () => expect.poll(() => sample.locator('output').textContent()),
    scrollTop: () => scroller.evaluate(element => element.scrollTop),
    /** Just before a letter of a drawn line. */
    async beforeLetter(line: number, column: number): Promise<Point> {
      // Each letter has its own tspan, so the column is its index. One pixel inside the left edge
      // stays on this letter and nearest to the boundary before it.
      const { x, y, height } = await boxOf(lines.nth(line).locator('tspan').nth(column))
      return [x + 1, y + height / 2]
    },
    /** A share of a turn from the top; without a radius, on the empty ring around the title. */
    async onCircle(turn: number, radius = 70): Promise<Point> {
      const { x, y, width, height } = await boxOf(circle)
      // Sine goes to x and minus cosine to y, so that 0 is the top and shares grow clockwise: 0.25
      // lies straight to the right of the centre.
      const angle = turn * 2 * Math.PI
      return [x + width / 2 + radius * Math.sin(angle), y + height / 2 - radius * Math.cos(angle)]
    },
    async drag(from: Point, ...way: Point[]) {
      await page.mouse.move(...from)
      await page.mouse.down()
      // Four steps for each stretch send intermediate moves, so the page sees the way taken and
      // not just its end.
      for (const point of way) await page.mouse.move(...point, { steps: 4 })
      await page.mouse.up()
    },
    /** Its middle, whichever of the element's shapes and texts lies on top there. */
    async press(locator: Locator, clickCount = 1) {
      // One element can be drawn in several pieces; the first is pressed.
      const { x, y, width, height } = await boxOf(locator.first())
      await page.mouse.click(x + width / 2, y + height / 2, { clickCount })
    },
  }
}

describe('on the linear map', () => {
  test('a drag selects backward too, ends with the button, and Ctrl+C copies in reading order', async () => {
    const { page, scroller, reported, beforeLetter, drag } = await aViewer('短序列')
    await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    await drag(await beforeLetter(1, 12), await beforeLetter(0, 30))
    // This move comes after the button was released; if the drag were still on, the report would
    // end at 20.
    await page.mouse.move(...(await beforeLetter(0, 20)))
    await reported().toBe('52←30 (22)')
    // One shape for each line touched: 40 to 52 on the second and 30 to 40 on the first.
    expect(await scroller.locator('.la-vz-selection').count()).toBe(2)

    await page.keyboard.press('Control+c')
    // The expected text is joined from the drawn lines, so the whole sequence has to be drawn for
    // the slice to fit.
    const seq = (await scroller.locator('.la-vz-seq').allTextContents()).join('')
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(seq.slice(30, 52))
  })

  test('keys move and extend the selection, Shift+click extends it, and three clicks take all', async () => {
    const { page, reported, beforeLetter } = await aViewer('短序列')
    await page.mouse.click(...(await beforeLetter(0, 10)))
    // Each key starts from the previous result. Down adds a line of 40 to 10; with Shift the start
    // stays at 50 while the end goes to 49 and then up a line to 9, 41 bases back. From the whole
    // sequence, right steps past 100 to 1.
    for (const [key, selection] of [
      ['ArrowDown', '50→50 (0) SEQ'],
      ['Shift+ArrowLeft', '50←49 (1) SEQ'],
      ['Shift+ArrowUp', '50←9 (41) SEQ'],
      ['Control+a', '0→100 (100) SEQ'],
      ['ArrowRight', '1→1 (0) SEQ'],
    ] as const) {
      await page.keyboard.press(key)
      await reported().toBe(selection)
    }

    // The click moves just the end, so the start stays at 1, where the last arrow key left it.
    await page.keyboard.down('Shift')
    await page.mouse.click(...(await beforeLetter(0, 20)))
    await page.keyboard.up('Shift')
    await reported().toBe('1→20 (19)')
    await page.mouse.click(...(await beforeLetter(0, 25)), { clickCount: 3 })
    await reported().toBe('0→100 (100)')
  })

  test('a press selects the element under it, and a second one on an amino acid its translation', async () => {
    const { scroller, reported, press } = await aViewer('质粒')
    for (const [selector, selection] of [
      ['.la-vz-primer', '12→32 (20) PRIMER seq-F'],
      ['.la-vz-highlight', '40→52 (12) HIGHLIGHT'],
      ['.la-vz-cut-site-text:text("EcoRI")', '59→65 (6) ENZYME'],
      ['.la-vz-annotation-label:text("MCS")', '59→116 (57) ANNOTATION MCS'],
      ['.la-vz-translation-handle', '120→204 (84) TRANSLATION_HANDLE peptide'],
    ] as const) {
      // Every round starts from the same scroll position, whatever the previous element needed.
      await scroller.evaluate(element => element.scrollTo(0, 0))
      await scroller.locator(selector).first().scrollIntoViewIfNeeded()
      await press(scroller.locator(selector))
      await reported().toBe(selection)
    }

    // Too soon after the last press, one click counts as the second.
    await expect
      .poll(
        async () => {
          // The second amino acid covers the second codon of the translation that starts at 120,
          // hence 123 to 126. The press is repeated every 400 ms until it counts as a single
          // click.
          await press(scroller.locator('.la-vz-amino-acid').nth(1))
          return scroller.page().locator('output').first().textContent()
        },
        { interval: 400 },
      )
      .toBe('123→126 (3) AMINOACID')
    // A click count of 2 selects the whole translation, 84 bases, whichever of its amino acids is
    // pressed.
    await press(scroller.locator('.la-vz-amino-acid').nth(3), 2)
    await reported().toBe('120→204 (84) TRANSLATION peptide')
  })
})

describe('on the circular map', () => {
  test('a drag selects the way round that it took, also after the wheel has turned the map', async () => {
    const { page, circle, reported, onCircle, drag } = await aViewer('短序列')
    // With 100 bases, the pointer goes from 10 back over the top to 80. The points near the origin
    // matter: they show that the short way was taken, 30 bases backward.
    await drag(await onCircle(0.1), await onCircle(0.01), await onCircle(0.9), await onCircle(0.8))
    await reported().toBe('10←80 (30) SEQ')

    const tick = circle.locator('.la-vz-index-tick').first()
    const before = await tick.getAttribute('transform')
    // The pointer still rests on the circle after the drag, so the wheel acts there. Waiting for
    // the tick to move keeps the next drag from starting on the old rotation.
    await page.mouse.wheel(0, 1250)
    await expect.poll(() => tick.getAttribute('transform')).not.toBe(before)
    // The map has turned by 25 bases: 0.4 of a turn is now 25 + 40 = 65, and 0.9 is 115, which
    // wraps to 15.
    await drag(await onCircle(0.4), await onCircle(0.55), await onCircle(0.7), await onCircle(0.9))
    await reported().toBe('65→15 (50) SEQ')
  })

  test('a reverse annotation is selected from its end, and the linear map goes there and lights up with it', async () => {
    const { page, circle, scroller, reported, onCircle } = await aViewer('质粒')
    // Position 1050 of 2000 is the middle of the annotation from 800 to 1300, and radius 125
    // reaches its arc.
    await page.mouse.click(...(await onCircle(1050 / 2000, 125)))
    await reported().toBe('1300←800 (500) ANNOTATION AmpR')

    // Waiting for this label to take the hover also proves that the linear map scrolled there.
    const name = scroller.locator('.la-vz-annotation-label', { hasText: 'AmpR' }).first()
    await name.hover()
    const opacities = () =>
      circle.locator('.la-vz-annotation').evaluateAll(arcs => arcs.map(arc => getComputedStyle(arc).fillOpacity))
    // Exactly one arc may be fully opaque, so highlighting its neighbours as well would fail.
    await expect.poll(async () => (await opacities()).filter(opacity => opacity === '1')).toHaveLength(1)
  })

  test('crowded labels open as a box whose names select, and which closes when left', async () => {
    const { page, circle, reported, press } = await aViewer('质粒')
    const gathered = circle.getByText('MCS,+7')
    const { x, y, width, height } = await boxOf(gathered)
    // Hovering opens the box; HindIII can be pressed only after that.
    await page.mouse.move(x + width / 2, y + height / 2)
    await press(circle.locator('.la-vz-label-box tspan', { hasText: 'HindIII' }))
    await reported().toBe('110→116 (6) ENZYME')
    // While the box is open it takes the place of the gathered label, which returns once the
    // pointer has left for the corner.
    expect(await gathered.count()).toBe(0)

    await page.mouse.move(5, 5)
    await gathered.waitFor()
  })
})

describe('with a caller that holds the selection', () => {
  test('its selection is scrolled to and not reported, only blocks in view are drawn, and drags leave the view still', async () => {
    const { sample, scroller, reported, scrollTop, beforeLetter, drag } = await aViewer('长记录的一个区间')
    await sample.getByRole('button', { name: '选中 17006–17030' }).click()
    await scroller.getByText('17010').waitFor()
    // The caller set this selection itself, so the output must still say that there is none.
    await reported().toBe('没有选区')
    expect(await scroller.locator('.la-vz-seqblock').count()).toBeLessThan(10)

    // Taken after the jump to the selection, so that any later change can come only from the drag.
    const top = await scrollTop()
    const lineCount = await scroller.locator('.la-vz-seq').count()
    await drag(await beforeLetter(lineCount - 2, 10), await beforeLetter(lineCount - 2, 25))
    // Columns 10 and 25 fix the last digits and the length. The other digits stay open, because
    // which line is second to last depends on how many are drawn.
    await reported().toMatch(/^7\d\d0→7\d\d5 \(15\)$/)
    expect(await scrollTop()).toBe(top)

    await sample.getByRole('button', { name: '清除选区' }).click()
    await expect.poll(() => scroller.locator('.la-vz-selection').count()).toBe(0)
  })

  test('a drag to the bottom scrolls on until the button is let go', async () => {
    const { page, scroller, reported, scrollTop, beforeLetter } = await aViewer('长记录的一个区间')
    const { x, y, height } = await boxOf(scroller)
    await page.mouse.move(...(await beforeLetter(0, 5)))
    await page.mouse.down()
    // The pointer stops two pixels above the lower edge and then rests, so the scrolling that
    // follows needs no further mouse moves.
    await page.mouse.move(x + 200, y + height - 2, { steps: 50 })
    await expect.poll(scrollTop).toBeGreaterThan(1000)
    await page.mouse.up()
    // The start stays at the letter pressed, though its line has scrolled away, and the end has
    // reached at least three digits.
    await reported().toMatch(/^5→\d{3,}/)

    const afterFrames = async () => {
      // Two animation frames leave time for a scroll step that is still pending to take effect.
      await page.evaluate(() => new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done))))
      return scrollTop()
    }
    // The two readings are made one after the other, so equal values mean that scrolling has
    // stopped.
    expect(await afterFrames()).toBe(await afterFrames())
  })
})

test('a new query is searched and reported, and no viewer has a serious accessibility problem', async () => {
  const { page, sample, circle } = await aViewer('质粒')
  await sample.getByRole('searchbox').fill('ATGGTGAGCAAG')
  await sample.getByText('1 处匹配').waitFor()
  // The id carries the match's range: twelve letters found at 120 end at 132.
  expect(await circle.locator('[id^="circular-120-132"]').count()).toBe(1)
  expect(await accessibilityProblems(page)).toEqual([])
})
