/*
 * Tests who gets keys and clicks when guests, the window's own field, menus, dialogs and debuggers
 * compete for them. The first group uses the desktop's real mouse and keyboard, the second sends
 * input through a debugger, often while the user is in the window's field. That field fills the
 * window's page, and the guests' field copies its text into the title, so either side shows what
 * reached it. The window outlives each test, so tests reset the field where they rely on its text
 * and remove the elements they add.
 */
import { describe, expect, test, vi } from 'vitest'
import { within } from '../../../lib/waiting/within.ts'
import type { Guest } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent, recordEvents } from '../waiting.fixture.ts'
import { area, fill, TestGuests, titleBecomes } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell({ body: `<input id="own" ${fill}>` })
const guests = new TestGuests(running)
const web = new TestWeb()

const field = `<textarea ${fill} oninput="document.title = value"></textarea>`
/**
 * Its source text is also put into scripts that run in the window's page, so it may refer only to
 * what exists there.
 */
const ownField = () => document.querySelector('input') as HTMLInputElement
const ownFieldGetsFocus = () =>
  eventually(async () => expect(await running.inPage(() => document.activeElement?.id)).toBe('own'))
const ownText = () => running.window.evaluate(`(${ownField})().value`)

/** Chromium takes a moment to find out whom a click is for, and a key would overtake it. */
async function clickOwnField(): Promise<void> {
  // The point (150, 100) lies 50 px to the left of where guests are shown, so the click meets the
  // window's field even beside a visible guest.
  await running.pointAt(area.x - 50, area.y)
  await running.xdotool('click', 1)
  await ownFieldGetsFocus()
}

async function clickInto(guest: Guest): Promise<void> {
  await guests.click(guest)
  await eventually(async () => expect(await guest.evaluate('document.hasFocus()')).toBe(true))
}

async function shownField(options?: Parameters<TestGuests['open']>[1]): Promise<Guest> {
  // The window's field starts out empty and focused, so the click further down really has to move
  // the focus into the guest.
  await running.window.evaluate(`(${ownField})().value = ''; (${ownField})().focus()`)
  const guest = await guests.open(web.page(field), options)
  await guests.show(guest)
  await clickInto(guest)
  return guest
}

describe('keyboard and mouse', () => {
  test('keys go to a guest until it is blurred, hidden or locked', async () => {
    const guest = await shownField()
    const input = vi.fn()
    guest.events.on('input', input)
    await running.pressKeys('a')
    await titleBecomes(guest, 'a')
    expect(input).toHaveBeenCalledWith({ type: 'keyDown', key: 'a', isComposing: false })

    // Each round makes the guest visible and focused again before it takes the keys away. Locking
    // comes last, because nothing in the loop unlocks the guest for another round.
    for (const takeAway of [() => guest.blur(), () => guest.setVisible(false), () => guest.setLocked(true)]) {
      guest.setVisible(true)
      await clickInto(guest)
      // The listener is set before `takeAway`, which may cause the event at once.
      const blurred = nextEvent(guest.events, 'blur')
      takeAway()
      await blurred
    }
    await clickOwnField()
    await running.pressKeys('b')
    await eventually(async () => expect(await ownText()).toBe('b'))
    expect(guest.state.title).toBe('a')
  })

  test.each(['hidden', 'closed'])('a guest that takes the place of a %s one with the keys gets them', async fate => {
    const guest = await shownField()
    // `replace` changes only the first space and so gives `<textarea autofocus ...`. The field is
    // thus ready for keys without a click, which this test doesn't make.
    const next = await guests.open(web.page(field.replace(' ', ' autofocus ')))
    // A closed guest is gone before the next one is shown, so for a while no guest has the keys. A
    // hidden one goes only afterwards, so until then two visible guests lie in the same place.
    if (fate === 'closed') await guest.requestClose()
    await guests.show(next)
    if (fate === 'hidden') guest.setVisible(false)
    await eventually(async () => expect(await next.evaluate('document.hasFocus()')).toBe(true))
    await running.pressKeys('a')
    await titleBecomes(next, 'a')
  })

  test("a hidden guest is in the way of neither the user's mouse nor the Tab key", async () => {
    await running.window.evaluate(`(${ownField})().value = ''; (${ownField})().blur()`)
    const guest = await guests.open(web.page(field))
    const heard = recordEvents(guest.events, 'input', 'blur')

    await clickOwnField()
    // The button comes after everything else in the document and gives the Tab key a place to go.
    // If the hidden guest took part in the tab order, the focus would stop there first.
    await running.inPage(() =>
      document.documentElement.append(Object.assign(document.createElement('button'), { id: 'last' })),
    )
    await running.pressKeys('Tab')

    await eventually(async () => expect(await running.inPage(() => document.activeElement?.id)).toBe('last'))
    await running.inPage(() => document.querySelector('#last')?.remove())
    expect(heard).toEqual([])
  })

  test("hidden guests and their pop-ups can't take the user's focus", async () => {
    await running.window.evaluate(`(${ownField})().value = ''`)
    await clickOwnField()
    // The page reaches for the focus by `autofocus` and by calling `focus()` once loaded, and the
    // opener calls `focus()` on the pop-up as well.
    const grabbing = '<input autofocus><script>onload = () => { focus(); document.title = "Grabbed" }</script>'
    const guest = await guests.open(web.page(grabbing), { allowPopup: () => true })
    const opened = nextEvent(guest.events, 'popup')

    await guest.evaluate(`open('${web.page(grabbing, 'b')}').focus()`)

    // The title tells that the pop-up has made its attempt, so the focus isn't checked too early.
    await titleBecomes((await opened)[0], 'Grabbed')
    await ownFieldGetsFocus()
    await running.pressKeys('a')
    await eventually(async () => expect(await ownText()).toBe('a'))
  })

  test('a page may read the clipboard as soon as the user has allowed it in a question of the window', async () => {
    const reading = `onclick = () => navigator.clipboard.readText().then(
      () => { document.title = 'Read' }, ({ message }) => { document.title = message })`
    const guest = await guests.open(web.page(`<script>${reading}</script>`), {
      // Chromium lets only a focused page read the clipboard, and this question takes the focus
      // away: the guest is hidden and the user clicks into the window. The title becomes 'Read'
      // only if the guest has the focus again by the time the permission takes effect.
      async allowPermission(_question, asking) {
        asking.setVisible(false)
        await clickOwnField()
        asking.setVisible(true)
        return true
      },
    })
    await guests.show(guest)

    await guests.click(guest)

    await titleBecomes(guest, 'Read')
  })

  test('the window is focused while a guest is, and no longer once the user turns elsewhere', async () => {
    await shownField()
    await running.pressKeys('a')

    // Going to another desktop takes the focus from the window without a click or a key that the
    // guest could notice.
    await running.xdotool('set_desktop', 1)
    await eventually(() => expect(running.window.isFocused()).toBe(false))

    await running.xdotool('set_desktop', 0)
    await eventually(() => expect(running.window.isFocused()).toBe(true))
  })

  test("the application's shortcuts are kept from the page, and the browser's from the window", async () => {
    // The shortcut for 'l' doesn't mention Shift and matches with or without it. The one for 'w'
    // demands that Shift is up, so ctrl+shift+w goes to the page, where it is the first key seen,
    // as 'W'.
    const guest = await shownField({ shortcuts: [{ key: 'l' }, { key: 'w', shift: false }] })
    // Only single characters and F5 are noted, which leaves out the presses of Control and Shift
    // themselves.
    await guest.evaluate(`seen = []; addEventListener('keydown', ({ key }) => /^(.|F5)$/.test(key) && seen.push(key))`)
    const pressed = vi.fn()
    guest.events.on('shortcut', pressed)
    const windowEvents = recordEvents(running.window.events, 'navigation', 'close')

    await running.pressKeys('ctrl+l', 'ctrl+w', 'ctrl+shift+l', 'ctrl+shift+w', 'F5', 'ctrl+r', 'x')

    // The plain 'x' was pressed last, so once it is in the title, the keys before it have been
    // dealt with.
    await titleBecomes(guest, 'x')
    expect(pressed.mock.calls.flat()).toEqual([
      { key: 'l', shift: false },
      { key: 'w', shift: false },
      { key: 'l', shift: true },
    ])
    expect(await guest.evaluate('seen')).toEqual(['W', 'F5', 'r', 'x'])
    expect(windowEvents).toEqual([])
  })

  test.each([
    ['a page', 'document'],
    ['a frame', 'frames[0].document'],
  ])('%s that is written anew keeps its keys from the window, too', async (_, page) => {
    const guest = await guests.open(web.page(`<iframe ${fill}></iframe>`), { shortcuts: [{ key: 'l' }] })
    const written = JSON.stringify(`<textarea ${fill} oninput="top.document.title = value"></textarea>`)
    // Opening a document anew removes the event listeners set on it, so keeping keys from the
    // window must not depend on listeners from before. The frame's field writes to the title of
    // the top page, where both cases are read.
    await guest.evaluate(`{ const page = ${page}; page.open(); page.write(${written}); page.close() }`)
    await guests.show(guest)
    await clickInto(guest)
    const shortcuts = recordEvents(guest.events, 'shortcut')
    const windowEvents = recordEvents(running.window.events, 'navigation', 'close')

    await running.pressKeys('ctrl+l', 'F5', 'x')

    await eventually(async () => expect(await guest.evaluate('document.title')).toBe('x'))
    expect(shortcuts).toEqual(['shortcut'])
    expect(windowEvents).toEqual([])
  })

  test('a guest takes no input while a dialog stands over the window', async () => {
    const guest = await shownField()
    const closing = new AbortController()
    const box = running.shell.dialogs.showMessageBox({
      type: 'info',
      title: 'Box',
      message: 'Wait',
      signal: closing.signal,
    })
    await running.pageTitled('Box')
    const heard: unknown[] = []
    guest.events.on('input', input => heard.push(input))

    // The point is (205, 495), near the guest's lower left corner, so the click is aimed at the
    // guest and not at the window's field.
    await running.pointAt(area.x + 5, area.y + area.height - 5)
    await running.xdotool('click', 1, 'key', 'a')
    // Waiting for an answer from the guest gives input that is under way time to show up in
    // `heard` before the box closes.
    await guest.capture()
    closing.abort()
    await box

    expect(heard).toEqual([])
    await eventually(async () => expect(await running.windowsOnScreen('Box')).toEqual([]))
    await clickInto(guest)
    await running.pressKeys('b')
    await titleBecomes(guest, 'b')
  })

  test('the quit key works in a guest', async () => {
    await shownField()
    // The key really asks the application to quit, so the event is prevented to keep the shared
    // shell running for the other tests.
    const stopPreventing = running.shell.app.events.on('before-quit', event => event.preventDefault())
    const asked = nextEvent(running.shell.app.events, 'before-quit')

    await running.pressKeys('ctrl+q')

    await asked
    stopPreventing()
  })

  test("a right click in a frame of another site tells its link and its point in the window's page", async () => {
    const link = `${web.origin()}/paper`
    const frame = `<iframe src="${web.page(`<a href="${link}" ${fill}></a>`, 'b')}" style="position: fixed; left: 100px; top: 100px">`
    const guest = await guests.open(web.page(frame))
    await guests.show(guest)
    // This click at (50, 50) lies outside the frame, which begins at (100, 100), so it doesn't
    // follow the link.
    await guests.click(guest)
    const told = nextEvent(guest.events, 'context-menu')

    // The point lies inside the frame, about 50 px from its left edge and 60 px from its top. The
    // menu must tell it as (350, 260), counted from the corner of the window's page and not from
    // that of the frame or the guest.
    await running.pointAt(area.x + 150, area.y + 160)
    await running.xdotool('click', 3)

    expect(await told).toEqual([
      { x: area.x + 150, y: area.y + 160, linkUrl: link, selectedText: '', isEditable: false },
    ])
  })

  test('a menu stands over a guest and edits its field', async () => {
    const guest = await shownField()
    await running.shell.clipboard.writeText('基因')
    const told = nextEvent(guest.events, 'context-menu')
    await guests.click(guest, 50, 50, 3)
    const [menu] = await told
    expect(menu.isEditable).toBe(true)

    running.shell.menus.popup([{ label: 'Paste', click: () => guest.edit('paste') }], menu)
    // The menu's text is looked for in the focused element of the window's page, so finding it
    // also shows that the menu has the keys for the presses that follow.
    await eventually(async () =>
      expect(await running.inPage(() => document.activeElement?.shadowRoot?.textContent)).toBe('Paste'),
    )
    await running.pressKeys('Down', 'Return')
    await titleBecomes(guest, '基因')

    // The clipboard is emptied first, so that the text read from it below can only come from the
    // cut.
    await running.shell.clipboard.writeText('')
    guest.edit('selectAll')
    guest.edit('cut')
    await titleBecomes(guest, '')
    expect(await running.shell.clipboard.readText()).toBe('基因')
    guest.edit('undo')
    await titleBecomes(guest, '基因')
  })

  test('without a rule the user answers dialogs in a box over the guest, and can silence them', async () => {
    // The title joins the three answers with commas. 'b' takes the place of the suggested 'Ada',
    // 'Sure?' is confirmed, and 'Really?' yields false.
    const asking = `document.title = [prompt('Name?', 'Ada'), confirm('Sure?'), confirm('Really?')]`
    const guest = await guests.open(web.page(`<button ${fill} onclick="${asking}"></button>`))
    const boxSays = (text: string) =>
      eventually(async () =>
        expect(await running.inPage(() => document.activeElement?.shadowRoot?.textContent)).toContain(text),
      )
    await guests.show(guest)
    await guests.click(guest)

    await boxSays('a.localhost')
    await running.pressKeys('b', 'Return')
    await boxSays('Sure?')
    // Two steps back and the space bar choose to silence the page, then two steps forward and
    // Return confirm 'Sure?'. The next question is then answered with false without a box, so no
    // keys are pressed for it.
    await running.pressKeys('shift+Tab', 'shift+Tab', 'space', 'Tab', 'Tab', 'Return')

    await titleBecomes(guest, 'b,true,false')
  })
})

describe("a debugger's input", () => {
  const click = { x: 50, y: 50, button: 'left', clickCount: 1 }

  test("reaches a hidden guest while the user types in the window, and neither gets the other's keys", async () => {
    await running.window.evaluate(`(${ownField})().value = ''; (${ownField})().focus()`)
    const guest = await guests.open(web.page(field))
    const driver = await guest.attachDebugger()
    await guest.capture()
    await running.pressKeys('m')
    await eventually(async () => expect(await ownText()).toBe('m'))

    // The user's 'ine' arrives while the debugger clicks and types. Nothing may stray: the
    // window's field goes from 'm' to 'mine', and the guest gets 'your' and 's'. The 'x' at the
    // end shows that the focus is back in the window's field.
    const typing = running.xdotool('type', 'ine')
    await Promise.all([
      driver.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...click }),
      driver.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...click }),
      driver.send('Input.insertText', { text: 'your' }),
      driver.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 's', text: 's' }),
      typing,
    ])

    await titleBecomes(guest, 'yours')
    await ownFieldGetsFocus()
    await running.pressKeys('x')
    await eventually(async () => expect(await ownText()).toBe('minex'))
  })

  test('makes way for a user who begins to type while two programs do', async () => {
    await running.window.evaluate(`(${ownField})().value = ''; (${ownField})().focus()`)
    const driven = await Promise.all(['a', 'b'].map(site => guests.open(web.page(field, site))))
    let isDriving = true
    const driving = driven.map(async guest => {
      const driver = await guest.attachDebugger()
      await guest.capture()
      await guest.evaluate(`document.querySelector('textarea').focus()`)
      // Both programs press and release '0' without a pause until the flag is cleared, so they ask
      // for the focus again and again while the user types.
      while (isDriving) {
        await driver.send('Input.dispatchKeyEvent', { type: 'keyDown', key: '0', text: '0' })
        await driver.send('Input.dispatchKeyEvent', { type: 'keyUp', key: '0' })
      }
    })
    // Three zeros in either title show that both programs are under way before the user begins.
    for (const guest of driven) await eventually(() => expect(guest.state.title).toMatch(/^000/))

    // The 26 letters come 50 ms apart, over about 1.3 seconds. Some of 'a' to 'm' may get lost at
    // the start, but from 'n' on each letter has to arrive, in order and without a '0' among them.
    await running.xdotool('type', '--delay', 50, 'abcdefghijklmnopqrstuvwxyz')
    isDriving = false
    await Promise.all(driving)

    // The first keys may come during a loan.
    await eventually(async () => expect(await ownText()).toMatch(/^[a-m]*nopqrstuvwxyz$/))
  })

  test('waits for the end of a word that the user is composing', async () => {
    await running.window.evaluate(`(${ownField})().value = ''; (${ownField})().focus()`)
    const driver = await (await guests.open(web.page(field))).attachDebugger()
    const page = await running.pageTitled('Main')
    const inputMethod = await page.context().newCDPSession(page)
    // Leaves the field in the middle of a composition, with five letters that aren't final yet.
    // Moving the focus away now would cut it short, so the debugger's text has to wait.
    await inputMethod.send('Input.imeSetComposition', { text: 'jiyin', selectionStart: 5, selectionEnd: 5 })

    const driving = driver.send('Input.insertText', { text: 'driven' })
    await within(1500, driving)
    // The finished word replaces the five letters and ends the composition, after which the
    // debugger's call can go through.
    await inputMethod.send('Input.insertText', { text: '基因' })
    await driving

    expect(await ownText()).toBe('基因')
  })

  test('goes unnoticed by the field that the user is in, unless they leave it meanwhile', async () => {
    // Each key keeps the guest's page busy for 400 ms, which leaves the test time to act while the
    // debugger's input is still being handled.
    const busy = 'for (const end = performance.now() + 400; performance.now() < end; );'
    const driver = await (
      await guests.open(web.page(`<textarea ${fill} onkeydown="${busy}"></textarea>`))
    ).attachDebugger()
    await running.inPage(() => {
      const own = document.querySelector('input') as HTMLInputElement
      own.value = ''
      own.focus()
      // A blur that reaches the field writes 'left' into it, so an empty text afterwards means
      // that the field noticed nothing.
      own.addEventListener('blur', () => Object.assign(own, { value: 'left' }), { once: true })
    })

    await driver.send('Input.insertText', { text: 'driven' })
    await ownFieldGetsFocus()
    expect(await ownText()).toBe('')

    // It is refused if the user is quicker still.
    const driving = driver.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' }).catch(() => {})
    // While the guest has the focus, the active element of the window's page has no id. This is
    // the sign that the debugger's key is being handled.
    await eventually(async () => expect(await running.inPage(() => document.activeElement?.id)).toBe(''))
    // Now the focus goes to another element while the debugger still has it on loan. The field has
    // then really been left and must hear of it after all.
    await running.inPage(() => document.body.appendChild(document.createElement('button')).focus())
    await driving
    await eventually(async () => expect(await ownText()).toBe('left'))
    await running.inPage(() => document.querySelector('button')?.remove())
  })

  test('gives the focus back also when it closes its page', async () => {
    // The handler never returns, so the call that sends the key can't be answered in the normal
    // way and ends only with the guest.
    const guest = await guests.open(
      web.page(`<textarea ${fill} onkeydown="document.title = 'pressed'; for (;;);"></textarea>`),
    )
    const driver = await guest.attachDebugger()
    await guest.capture()
    await guest.evaluate(`document.querySelector('textarea').focus()`)
    await running.inPage(() => (document.querySelector('input') as HTMLInputElement).focus())
    const driving = driver.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'a', text: 'a' }).catch(() => {})
    await eventually(async () => expect(await running.inPage(() => document.activeElement?.id)).toBe(''))
    guest.close()
    await driving
    await ownFieldGetsFocus()
  })

  test("doesn't look to the page as if the user had left the window and come back", async () => {
    const driver = await (await guests.open(web.page(field))).attachDebugger()
    await running.inPage(() => {
      ;(document.querySelector('input') as HTMLInputElement).focus()
      document.body.dataset.heard = ''
      // Focus events of elements don't bubble, so these listeners on `window` hear only the page
      // as a whole losing or gaining the focus.
      for (const name of ['blur', 'focus']) {
        window.addEventListener(name, () => {
          document.body.dataset.heard += `${name} `
        })
      }
    })
    for (const type of ['mousePressed', 'mouseReleased']) {
      await driver.send('Input.dispatchMouseEvent', { type, ...click })
    }
    await driver.send('Input.insertText', { text: 'driven' })
    await ownFieldGetsFocus()
    expect(await running.inPage(() => document.body.dataset.heard)).toBe('')
  })

  test('leaves the focus in the guest where the user has it', async () => {
    const users = await shownField()
    const driven = await guests.open(web.page(field, 'b'))
    const driver = await driven.attachDebugger()
    // Chromium drops input for a page that hasn't been drawn yet.
    await driven.capture()

    for (const type of ['mousePressed', 'mouseReleased'])
      await driver.send('Input.dispatchMouseEvent', { type, ...click })
    await driver.send('Input.insertText', { text: 'driven' })
    // The debugger's click and text went to the other guest, so the focus has to come back to the
    // guest that the user had clicked, not to the window's field.
    await eventually(async () => expect(await users.evaluate('document.hasFocus()')).toBe(true))
    await running.pressKeys('u')

    await titleBecomes(users, 'u')
    await titleBecomes(driven, 'driven')
  })

  test('is refused rather than typed into a modal dialog of the window', async () => {
    const driver = await (await guests.open(web.page(field))).attachDebugger()
    // `showModal` makes the rest of the page inert, so a guest in it can't be given the focus. The
    // call has to fail, and the text must not land in the dialog.
    await running.inPage(() => document.body.appendChild(document.createElement('dialog')).showModal())

    await expect(driver.send('Input.insertText', { text: 'x' })).rejects.toThrow("can't get the focus")

    await running.inPage(() => document.querySelector('dialog')?.remove())
  })
})
