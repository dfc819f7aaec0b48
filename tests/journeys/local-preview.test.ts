/*
 * Opens an HTML report in the preview and follows it by the states it emits. open writes a script
 * into a.js, asks for the preview under a fresh id and waits for a matching state. The calls must
 * run one after another, since each overwrites a.js and the last relies on the scroll place left
 * by the one before.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { LocalPreviewRequest, LocalPreviewState } from '../../common/files/index.ts'
import { newId } from '../../lib/pure/clock.ts'
import { aScientist, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'

/**
 * The same missing picture stands here twice but must be reported once. The tall paragraphs give
 * both the page and the pane something to scroll.
 */
const report = {
  '报告 (1).html': `<link rel="stylesheet" href="a.css"><h1>体重报告</h1><img src="{{plot}}.png"><img src="{{plot}}.png">
    <a href="next.html">下一页</a> <a href="https://example.org">网站</a> <a href="gone.html">缺失</a>
    <div id="pane"><p></p></div><p></p><script src="a.js"></script>`,
  'a.css':
    'body { background: #eef7f3 } p { height: 3000px } #pane { height: 80px; overflow: auto; border: 1px solid }',
  'next.html': '',
}

test('a report shows with its files, keeps to itself, and opens again where it was left', async () => {
  const { journey, folder } = await aScientist()
  const { page } = journey
  for (const [name, content] of Object.entries(report)) await writeFile(join(folder, name), content)
  await startTask(journey, folder, '你好')
  await untilTurnsEnded(journey, 1)
  const view = await page.evaluate(() => window.desktop.workbench({ kind: 'snapshot' }))
  const projectId = (view.ok && view.value.projectId) || ''

  const states: LocalPreviewState[] = []
  await page.exposeFunction('onPreview', (state: LocalPreviewState) => states.push(state))
  // States from all openings gather in one list. void keeps the result of subscribing from being
  // sent back to the driver.
  await page.evaluate('void desktop.onBrowserPreview(onPreview)')
  const ask = (request: LocalPreviewRequest) => page.evaluate(sent => window.desktop.browserPreview(sent), request)

  /** The driver can't reach into a guest, so the report's own script plays the reader. */
  async function open(script: string, expected: Partial<LocalPreviewState>) {
    await writeFile(join(folder, 'a.js'), script)
    const id = newId()
    const target = { kind: 'localHtml', projectId, path: '报告 (1).html' } as const
    const bounds = { x: 600, y: 100, width: 500, height: 400 }
    expect(await ask({ id, kind: 'open', target, bounds })).toEqual({ ok: true, value: null })
    // The list also holds states of earlier openings, so the id picks out those of this one.
    await expect.poll(() => states, { timeout: 20_000 }).toContainEqual(expect.objectContaining({ id, ...expected }))
  }

  // The title carries typeof desktop out of the report: undefined means that the bridge isn't
  // exposed to its scripts.
  await open("alert('unseen'); document.title = typeof desktop", { title: 'undefined', loading: false })
  await journey.picture('report')
  expect(states.at(-1)?.resourceFailures.map(({ summary }) => summary)).toEqual([
    '图片未找到：{{plot}}，该地址可能包含尚未替换的模板占位符。',
  ])

  const click = (index: number) => `onload = () => document.links[${index}].click()`
  await open(click(0), { target: { kind: 'localHtml', projectId, path: 'next.html' } })
  await open(click(1), { target: { kind: 'website', url: 'https://example.org/' } })
  await open(click(2), { error: '链接文件不可用或位于项目之外。' })
  await open("onload = () => { location = 'about:blank' }", { error: '页面已停止，可刷新或返回源码。' })

  // Scrolls a second after loading, the page to 700 and the pane to 300, and sets the title only
  // then. The next opening doesn't scroll, so its title, an array joined to 700,300, shows
  // restored places.
  const scrollLater = "setTimeout(() => { scrollTo(0, 700); pane.scrollTop = 300; document.title = 'read' }, 1000)"
  await open(`onload = () => ${scrollLater}`, { title: 'read' })
  await open('setInterval(() => { document.title = [scrollY, pane.scrollTop] }, 50)', { title: '700,300' })
})
