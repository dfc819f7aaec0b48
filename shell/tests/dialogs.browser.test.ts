/*
 * Checks the shell's dialogs in a running app: message boxes, the page's `confirm()` and
 * unsaved-work question, and the choice of files and folders where no portal offers it. A dialog
 * is a window with a page of its own, so a test starts it without awaiting the answer, finds its
 * page by title or address, acts there, and only then awaits the answer. The tests share one
 * `app`, and after each of them the main window must be the only one left. The checkbox in the
 * main page shows whether a click got through to it.
 */
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterEach, describe, expect, onTestFinished, test } from 'vitest'
import type { MessageBoxOptions } from '../index.ts'
import { X11Connection } from '../systems/linux/x11-connection.ts'
import { hasPainted, press, sharedShell } from './running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from './waiting.fixture.ts'

/**
 * Makes the top 40 pixels draggable like a native title bar, which the test with the maximised
 * window double-clicks.
 */
const titleBar = '<div style="height: 40px; app-region: drag"></div>'
const app = sharedShell({ body: `${titleBar}<input type="checkbox" style="position: fixed; inset: auto auto 0 0">` })

// A dialog's page may outlast its window for a moment, and the next test would take it for its own.
afterEach(() =>
  eventually(async () => {
    // Both are needed: the window can be gone while its page is still listed.
    expect(await app.windowsOnScreen('Example')).toHaveLength(1)
    expect(await app.pages()).toHaveLength(1)
  }),
)

/** With the real keyboard, since the window closes before a driven key is released. */
async function typeInto(page: Page, key: string): Promise<void> {
  // Waits until the box is drawn and then until the window manager has made it the active window.
  // A key sent earlier would go to the main window.
  await page.waitForFunction(hasPainted)
  await eventually(async () =>
    expect(await app.xdotool('getactivewindow', 'getwindowname')).toContain(await page.title()),
  )
  await app.xdotool('key', key)
}

describe('a message box', () => {
  // The message contains markup on purpose, to show that it is treated as plain text. The default
  // button is 1, and a test adds what else it needs.
  async function aBox(options?: Partial<MessageBoxOptions>) {
    const buttons = ['Cancel', 'Default', 'Other']
    const question = { type: 'question', title: 'Box', message: 'Go <b>on</b>?', buttons, defaultId: 1 } as const
    const answer = app.shell.dialogs.showMessageBox({ ...question, ...options })
    // The answer is wrapped in an object because an async function that returned the bare promise
    // would wait for it, and nobody could press a button meanwhile.
    return { answer, page: await app.pageTitled('Box') }
  }

  // Return takes `defaultId`, which is 1. Escape and closing the window both give `cancelId`, here
  // 2.
  test.each([
    ['Return', 1],
    ['Escape', 2],
    ['alt+F4', 2],
  ])('answers %s with %i', async (key, expected) => {
    const { answer, page } = await aBox({ cancelId: 2 })
    await typeInto(page, key)
    expect(await answer).toBe(expected)
    await eventually(() => expect(app.window.isFocused()).toBe(true))
  })

  test('shows a long text whole and as text, takes no scripted click, and keeps input from the window', async () => {
    const { answer, page } = await aBox({ detail: Array(12).fill('line').join('\n') })
    // The tags are part of the accessible name. Had they been parsed as HTML, the name would be
    // `Go on?`.
    await page.getByRole('alertdialog', { name: 'Go <b>on</b>?' }).waitFor()
    // An element is cut when its content is taller than its box; one pixel is allowed for
    // rounding.
    const isCut = () => [...document.querySelectorAll('body *')].some(part => part.scrollHeight > part.clientHeight + 1)
    await eventually(async () => expect(await page.evaluate(isCut)).toBe(false))
    // The first button is `Cancel`, so if this scripted click counted, the answer would be 0 and
    // not the 2 expected below.
    await page.evaluate(() => document.querySelector('button')?.click())

    const main = await app.pageTitled('Main')
    // Ten pixels from the left and bottom edges lies the checkbox.
    const clickCheckbox = () => main.mouse.click(10, app.window.contentSize().height - 10)
    await clickCheckbox()
    await press(page, 'Other')
    expect(await answer).toBe(2)
    expect(await app.inPage(() => document.querySelector('input')?.checked)).toBe(false)
    // Once the box is gone, the window takes input again.
    await main.getByRole('checkbox').check()
  })

  test('is modal for the window manager, also after the window was hidden, and has no maximise button', async () => {
    // A connection of the test's own, to read what the window manager sees rather than what the
    // shell reports.
    const x11 = await X11Connection.open(app.desktop.env)
    onTestFinished(() => x11.close())
    const { answer, page } = await aBox()
    const idOf = (title: string) =>
      eventually(async () => Number((await app.windowsOnScreen(title))[0] ?? expect.unreachable()))
    const main = await idOf('Main')
    const box = await idOf('Box')
    const modal = [await x11.atom('_NET_WM_STATE_MODAL'), await x11.atom('_NET_WM_STATE_SKIP_TASKBAR')]
    // Checks the box against the parents it should have. With `[main]` it is transient for that
    // window, modal, absent from the task bar and stacked above it. With an empty list it has none
    // of these and is the only window listed.
    const standsOver = (parents: number[]) =>
      eventually(async () => {
        expect(await x11.propertyWords(box, 'WM_TRANSIENT_FOR')).toEqual(parents)
        expect(await x11.propertyWords(box, '_NET_WM_STATE')).toEqual(parents.length > 0 ? modal : [])
        expect(await x11.propertyWords(x11.rootWindow, '_NET_CLIENT_LIST_STACKING')).toEqual([...parents, box])
      })

    await standsOver([main])
    await page.waitForFunction(() => matchMedia('(resizable: false)').matches)
    // A box that stayed tied to a hidden parent could vanish with it, so it has to stand alone
    // until the parent returns.
    app.window.hide()
    await standsOver([])
    app.window.show()
    await standsOver([main])
    // A real click on the main window must not take the keyboard from the box, which still has to
    // be the active window for `typeInto` to go on.
    await app.pointAt(20, 600)
    await app.xdotool('click', 1)
    await typeInto(page, 'Return')
    expect(await answer).toBe(1)
  })

  test('is closed by its signal, also while it is still opening', async () => {
    const control = new AbortController()
    const { answer } = await aBox({ cancelId: 2, signal: control.signal })
    // Not awaited, so the abort comes before this box is up. The first box answers its `cancelId`,
    // 2; this one names none and answers 0.
    const opening = app.shell.dialogs.showMessageBox({ type: 'info', message: 'Late', signal: control.signal })
    control.abort()
    expect(await Promise.all([answer, opening])).toEqual([2, 0])
  })

  test.each([
    ['确定', true],
    ['取消', false],
  ])('stands in for the page’s confirm(): %s', async (label, expected) => {
    await app.pages()
    // `confirm()` blocks the page's script, so this promise stays open until a button in the box
    // is pressed.
    const answer = app.inPage(() => confirm('Delete it?'))
    await press(await app.pageAt('/.shell/dialog'), label)
    expect(await answer).toBe(expected)
  })

  test('is all that confirm() shows, and the page takes no click that was made meanwhile', async () => {
    const main = await app.pageTitled('Main')
    const chromiumsOwn: string[] = []
    // Hears of dialogs that Chromium would open itself; the list has to stay empty.
    main.on('dialog', dialog => chromiumsOwn.push(dialog.type()))
    await main.getByRole('checkbox').uncheck()
    // Puts the real pointer on the checkbox before the box opens, so that the later click is aimed
    // at it.
    await app.pointAt(10, app.window.contentSize().height - 10)
    const answer = app.inPage(() => confirm('删除？ a&b'))
    const box = await app.pageAt('/.shell/dialog')
    await box.getByRole('alertdialog', { name: '删除？ a&b' }).waitFor()
    // Made while the page waits in `confirm()`. Were the click kept and delivered afterwards, the
    // checkbox would be ticked once the answer is in.
    await app.xdotool('click', 1)
    await press(box, '确定')

    expect(await answer).toBe(true)
    expect(await app.inPage(() => document.querySelector('input')?.checked)).toBe(false)
    expect(chromiumsOwn).toEqual([])
  })

  test('keeps its size over a maximised window', async () => {
    const { width } = app.window.contentSize()
    // At a height of 20 the pointer is on the draggable bar, where a double click maximises the
    // window.
    await app.pointAt(300, 20)
    await app.xdotool('click', '--repeat', 2, 1)
    await eventually(() => expect(app.window.contentSize().width).toBeGreaterThan(width))
    onTestFinished(() => app.window.setBounds({}))
    const { answer, page } = await aBox()
    await page.waitForFunction(() => matchMedia('(resizable: false)').matches)
    // The box must not take on the size of its maximised parent.
    expect(await page.evaluate(() => innerWidth)).toBeLessThan(500)
    await typeInto(page, 'Return')
    await answer
  })

  test('asks before a page with unsaved work reloads itself, and the page goes on meanwhile', async () => {
    const heard = recordEvents(app.window.events, 'close')
    // Listens before the reload is set off, so the event can't be missed.
    const reloaded = nextEvent(app.window.events, 'dom-ready')
    await app.inPage(() => {
      addEventListener('beforeunload', event => event.preventDefault())
      // The timer lets this call return before the reload begins; otherwise the call could be cut
      // off by it.
      setTimeout(() => location.reload())
    })
    const box = await app.pageAt('/.shell/dialog')
    // A frozen page would stand under a box of Chromium's own.
    expect(await app.inPage(() => document.title)).toBe('Main')
    await press(box, '重新载入')
    await reloaded
    // A reload leaves the page too, but must not be reported as closing the window.
    expect(heard).toEqual([])
  })
})

describe('without a portal', () => {
  test('files are chosen through a file input that the page can’t see', async () => {
    const paths = [join(app.folder, '表 1.csv'), join(app.folder, '2.csv')]
    for (const path of paths) await writeFile(path, '')
    const main = await app.pageTitled('Main')
    const opened = main.waitForEvent('filechooser')
    // A round trip to the page, so that listening for the chooser is in place before the dialog
    // asks for one.
    await main.title()
    const filters = [{ name: 'Tables', extensions: ['csv'] }]
    const chosen = app.shell.dialogs.showOpenDialog({ kind: 'file', title: 'Open', multiple: true, filters })
    const chooser = await opened
    // The filter's bare extension `csv` becomes `.csv`, the form the input expects.
    expect(await chooser.element().getAttribute('accept')).toBe('.csv')
    // Counted while the chooser is open: the input works without being found in the page's
    // document.
    expect(await main.locator('input[type=file]').count()).toBe(0)
    await chooser.setFiles(paths)
    expect(await chosen).toEqual(paths)
  })

  test('a new, empty folder can be chosen', async () => {
    await mkdir(join(app.folder, 'projects'))
    const options = { kind: 'folder', title: 'Folder', defaultPath: app.folder, buttonLabel: 'Allow' } as const
    const chosen = app.shell.dialogs.showOpenDialog(options)
    const page = await app.pageTitled('Folder')
    // The location field shows where the dialog stands, and moves on only after the folder was
    // read or made, hence the retries.
    const isAt = (path: string) =>
      eventually(async () => expect(await page.getByLabel('位置').inputValue()).toBe(join(app.folder, path)))
    await press(page, 'projects')
    await isAt('projects')
    await press(page, '新建文件夹')
    await page.getByLabel('文件夹名称').fill('新项目')
    await press(page, '确定')
    // Making a folder also enters it, so the next press chooses the new folder and not `projects`.
    await isAt('projects/新项目')
    await press(page, 'Allow')
    expect(await chosen).toEqual([join(app.folder, 'projects/新项目')])
    expect(existsSync(join(app.folder, 'projects/新项目'))).toBe(true)
  })

  test('a cancelled save dialog answers nothing', async () => {
    const chosen = app.shell.dialogs.showSaveDialog({ title: 'Save', defaultPath: 'table.csv' })
    await typeInto(await app.pageTitled('Save'), 'Escape')
    // Cancelling is told by `undefined`, not by an empty path or an error.
    expect(await chosen).toBeUndefined()
  })

  test('the page’s download is saved where the user says, although its address is long released', async () => {
    const path = join(app.folder, 'invoice.txt')
    // The file exists already, so saving there has to raise the question about replacing it.
    await writeFile(path, 'old')
    await app.inPage(() => {
      const href = URL.createObjectURL(new Blob(['new']))
      Object.assign(document.createElement('a'), { href, download: '发票.txt' }).click()
      // Released right after the click, long before the user has chosen a place, so the content
      // has to be held elsewhere until then.
      URL.revokeObjectURL(href)
    })
    const page = await app.pageTitled('保存文件')
    // The suggested name comes from the link's `download` attribute; the test then replaces the
    // whole path.
    expect(await page.getByLabel('位置').inputValue()).toMatch(/发票\.txt$/)
    await page.getByLabel('位置').fill(path)
    await press(page, '保存')
    await press(await app.pageTitled('Example'), '替换')
    await eventually(async () => expect(await readFile(path, 'utf8')).toBe('new'))
    // After saving, no copy may remain in the folder where the download was kept.
    await eventually(async () => expect(await readdir(join(app.options.userDataFolder, 'chromium/taken'))).toEqual([]))
  })
})
