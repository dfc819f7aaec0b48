import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { DesktopNotice } from '../../../common/account/index.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { FakeDesktop } from '../../../tests/support/fake-desktop.ts'
import { DesktopNoticeStore } from './desktop-notice-store.ts'
import { OfficeToastStore } from './office-toast-store.ts'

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
    vi.advanceTimersByTime(6_999)
    expect(shown()).toBe('second')
    vi.advanceTimersByTime(1)
    expect(shown()).toBeUndefined()

    fake.push('vrd:desktop-notice', aNotice('third'))
    fake.push('vrd:desktop-notice', aNotice('foreign', 2))
    expect(shown()).toBeUndefined()
  })

  test('waits while it is being opened, and shows a failure for 7 s', async () => {
    const { store, openings, shown } = aToast()
    void store.open()
    vi.advanceTimersByTime(60_000)
    openings[0]?.reject(new DesktopError('NOTIFICATION_UNAVAILABLE', '这条消息已不可用'))
    await vi.advanceTimersByTimeAsync(6_999)
    expect([shown(), store.state.error]).toEqual(['first', '这条消息已不可用'])
    vi.advanceTimersByTime(1)
    expect(shown()).toBeUndefined()
  })

  test('that arrives while another is being opened is not hidden with it', async () => {
    const { fake, store, openings, shown } = aToast()
    const opened = store.open()
    fake.push('vrd:desktop-notice', aNotice('second'))
    openings[0]?.resolve(null)
    await opened
    expect(shown()).toBe('second')
  })
})

describe('the Office toast', () => {
  test.each([
    ['downloading close downloading installing checking', false],
    ['checking close downloading', false],
    ['downloading close installing error', true],
    ['error close error', false],
    ['error close downloading', true],
    ['downloading ready', false],
  ])('after "%s" is shown: %s', (story, shown) => {
    const fake = new FakeDesktop()
    const store = new OfficeToastStore(fake.desktop)
    store.start()
    for (const step of story.split(' ')) {
      if (step === 'close') store.close()
      else fake.push('vrd:office-component-state', { phase: step as 'error', message: step })
    }
    expect(store.shown).toBe(shown)
  })

  test('prefers a push to the answer that it overtook', async () => {
    const fake = new FakeDesktop().answer('vrd:office-component', () => ({
      phase: 'downloading' as const,
      message: '',
    }))
    const store = new OfficeToastStore(fake.desktop)
    store.start()
    fake.push('vrd:office-component-state', { phase: 'ready', message: '' })
    await vi.runAllTimersAsync()
    expect(store.shown).toBe(false)
  })
})
