/*
 * Drives `LocalPreviewView` with fake guests and a window of 1000 by 800, and looks at the guests
 * still alive and the states told. The cases are refused requests, placement and history, an
 * opening overtaken by the next, and a change of account. The last test takes the list of resource
 * notices by itself.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { FakeGuests } from '../../../shell/fake/guests.fixture.ts'
import { LocalPreviewView } from './local-preview-view.ts'
import { describeResourceFailure, ResourceNoticeList } from './resource-notices.ts'

/**
 * Reaches past the right edge on purpose: `x` rounds to 700, which leaves 300 of the 500 in width.
 */
const bounds = { x: 700.4, y: 0, width: 500, height: 400 }
const website = (url: string) => ({ target: { kind: 'website', url } })

function aView() {
  const guests = new FakeGuests()
  const dependencies = {
    guests,
    window: { contentSize: () => ({ width: 1000, height: 800 }) },
    findAccountKey: vi.fn(() => 'first'),
    authorize: vi.fn(async () => {}),
    projectRoot: async () => '.',
    tell: vi.fn(),
  }
  const view = new LocalPreviewView(dependencies)
  // Closing also stops the check that the view repeats every second.
  onTestFinished(() => view.close())
  const open = (fields = {}) => view.action({ id: 'a', kind: 'open', bounds, ...website('https://a.test'), ...fields })
  const shown = () => guests.all.filter(guest => !guest.isDestroyed())
  return { ...dependencies, view, open, shown }
}

test.each([
  [{ id: 'a_b' }, '预览请求无效。'],
  [{ target: { kind: 'drive' } }, '预览目标无效。'],
  [{ target: { kind: 'localHtml', projectId: 'p', path: '../a.html' } }, 'PATH_BLOCKED'],
  [{ bounds: { ...bounds, x: Number.NaN } }, '预览区域无效。'],
  [website('a.test'), '请输入完整的 HTTP 或 HTTPS 网址。'],
  [website('file:///etc/passwd'), '仅支持 HTTP 或 HTTPS 网址。'],
  [website('https://user@a.test'), '仅支持 HTTP 或 HTTPS 网址。'],
])('%j is refused and leaves nothing open', async (fields, message) => {
  const { open, shown } = aView()
  await expect(open(fields)).rejects.toThrow(message)
  expect(shown()).toEqual([])
})

test('a website lies within the window, hides, and goes back', async () => {
  const { view, open, shown, tell } = aView()
  await open()
  const [guest] = shown()
  expect(guest?.placement).toMatchObject({ x: 700, width: 300, visible: true })
  guest?.finishLoad()
  guest?.navigate('https://b.test/')
  // The user name in the address gets this navigation refused, so the URL told below is still the
  // one before it.
  guest?.navigate('https://user@refused.test/')
  guest?.failLoad()
  expect(tell.mock.lastCall).toMatchObject([{ url: 'https://b.test/', back: true, error: expect.any(String) }])

  await view.action({ id: 'a', kind: 'back' })
  guest?.finishLoad()
  expect(tell.mock.lastCall).toMatchObject([{ url: 'https://a.test/', back: false, error: undefined }])
  // No width means hidden. The guest keeps its last size of 300.
  await view.action({ id: 'a', kind: 'bounds', bounds: { ...bounds, width: 0 } })
  expect(guest?.placement).toMatchObject({ width: 300, visible: false })
})

test('an opening that is overtaken shows nothing, and its late close spares the next', async () => {
  const { view, open, shown, authorize } = aView()
  const slow = deferred<void>()
  // Only the first call waits, so `a` hangs before it has a guest while `b` opens in full.
  authorize.mockReturnValueOnce(slow.promise)
  const overtaken = open()
  await open({ id: 'b' })
  slow.resolve()
  await overtaken
  // The current preview is `b` by now, so a close for `a` must do nothing.
  await view.action({ id: 'a', kind: 'close' })
  expect(shown()).toHaveLength(1)
})

test('another account hears nothing of the preview, which closes within a second', async () => {
  // The clock has to be fake before the opening starts its repeated check.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { open, shown, findAccountKey, tell } = aView()
  await open()
  findAccountKey.mockReturnValue('second')
  tell.mockClear()
  // The load ends after the account has changed but before the next check, and even then nothing
  // may be told.
  shown()[0]?.finishLoad()
  await vi.advanceTimersByTimeAsync(1000)
  expect(shown()).toEqual([])
  expect(tell.mock.calls).toEqual([])
})

test('a page that misses files without end leaves 100 notices', () => {
  const notices = new ResourceNoticeList()
  const miss = (index: number) =>
    describeResourceFailure({ url: `a://b/${index}`, resourceType: 'image' }, { status: 404 })
  // Shifting gives each index twice, so 300 calls make 150 different notices.
  const changes = Array.from({ length: 300 }, (_, index) => notices.add(miss(index >> 1)))
  // The 100 notices that are kept each count as a change, and so does the first one over the
  // limit. Repeats don't.
  expect(changes.filter(Boolean).length).toBe(101)
  expect(notices.items.length).toBe(100)
  expect(notices.truncated).toBe(true)
})
