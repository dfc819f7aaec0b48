/*
 * Checks how long a message notice stays and what becomes of it while it is being opened, with
 * fake timers and a fake desktop. `aToast` starts a store for revision 1, pushes a first notice
 * and holds the open requests, so that a test chooses when they are answered.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { DesktopNotice } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { DesktopNoticeStore } from './desktop-notice-store.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

describe('a message notice', () => {
  const aNotice = (messageId: string, revision = 1): DesktopNotice => ({
    revision,
    conversation: { kind: 'group', id: 'group_1' },
    messageId,
    title: '群聊有新消息',
  })

  function aToast() {
    const fake = new FakeDesktop()
    const store = new DesktopNoticeStore(fake.desktop, 1)
    store.start()
    fake.push('vrd:desktop-notice', aNotice('first'))
    return {
      fake,
      store,
      openings: fake.hold('vrd:desktop-open-conversation'),
      shown: () => store.state.notice?.messageId,
    }
  }

  test('stays for 7 s, which a newer one begins again, and goes with one of another account', () => {
    const { fake, shown } = aToast()
    vi.advanceTimersByTime(6_000)
    fake.push('vrd:desktop-notice', aNotice('second'))
    // The second notice came at 6 s and began a new 7 s, so the toast is due to go at 13 s; this
    // stops 1 ms short.
    vi.advanceTimersByTime(6_999)
    expect(shown()).toBe('second')
    vi.advanceTimersByTime(1)
    expect(shown()).toBeUndefined()

    fake.push('vrd:desktop-notice', aNotice('third'))
    // Revision 2 isn't the store's own, so this clears the third notice at once, with no time
    // passing.
    fake.push('vrd:desktop-notice', aNotice('foreign', 2))
    expect(shown()).toBeUndefined()
  })

  test('waits while it is being opened, and shows a failure for 7 s', async () => {
    const { store, openings, shown } = aToast()
    void store.open()
    // The hiding timer is off while an opening is pending, so even a minute changes nothing.
    vi.advanceTimersByTime(60_000)
    openings[0]?.reject(new DesktopError('NOTIFICATION_UNAVAILABLE', '这条消息已不可用'))
    // The async form lets the rejection reach the store before time moves, so the 7 s count from
    // the failure.
    await vi.advanceTimersByTimeAsync(6_999)
    expect(shown()).toBe('first')
    expect(store.state.error).toBe('这条消息已不可用')
    vi.advanceTimersByTime(1)
    expect(shown()).toBeUndefined()
  })

  test('that arrives while another is being opened is not hidden with it', async () => {
    const { fake, store, openings, shown } = aToast()
    const opened = store.open()
    fake.push('vrd:desktop-notice', aNotice('second'))
    // This answers the opening of `first`, while `second` is already on screen.
    openings[0]?.resolve(null)
    await opened
    expect(shown()).toBe('second')
  })
})
