/*
 * Drives the web preview store against a fake desktop and checks which pages it asks for and which
 * states it heeds. One helper starts a store with a target, lists the targets opened so far and
 * pushes page states as the desktop would. The cases cover typed addresses, links, saves, stopping
 * and reloading.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LocalPreviewState, LocalPreviewTarget } from '../../../common/files/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { WebPreviewStore } from './web-preview-store.ts'

// The placeholder below is a bare object without layout, so measuring and following it are
// replaced.
vi.mock('./preview-bounds.ts', () => ({ previewBoundsOf: () => ({}), followPreviewBounds: () => {} }))

const report = { kind: 'localHtml', projectId: 'p', path: 'report.html' } as const
const site = { kind: 'website', url: 'https://example.org/' } as const

function aPreview(target: LocalPreviewTarget) {
  const fake = new FakeDesktop().answer('vrd:browser-preview', () => null)
  const store = new WebPreviewStore({ desktop: fake.desktop, onFile: () => {} })
  // Must be set before the target is shown, since the store opens nothing without a placeholder.
  store.placeholder.current = {} as HTMLDivElement
  onTestFinished(store.start())
  store.show(target)
  const opened = () => fake.asked('vrd:browser-preview').flatMap(ask => (ask.kind === 'open' ? [ask.target] : []))
  // The id is read at the time of the call, so a state belongs to the newest opening unless the
  // caller gives another id. The empty url doesn't count as a move.
  const tell = (page: Partial<LocalPreviewState>) =>
    fake.push('vrd:browser-preview-state', { id: store.state.id, url: '', ...page } as LocalPreviewState)
  return { fake, store, opened, tell }
}

test.each([
  [' example.org/a b ', 'https://example.org/a%20b', undefined],
  ['  ', site.url, undefined],
  ['file:///etc/passwd', site.url, '请输入有效的 HTTP 或 HTTPS 网址。'],
  ['https://me@example.org', site.url, '请输入有效的 HTTP 或 HTTPS 网址。'],
])('the address %j shows %s', (typed, url, openError) => {
  const { store, opened } = aPreview(site)
  store.typeAddress(typed)
  store.submitAddress()
  // A refused or blank address opens nothing, so the last opening is still the first site.
  expect(opened().at(-1)).toEqual({ kind: 'website', url })
  expect(store.state.openError).toEqual(openError)
})

test('a refused address is forgotten once the page has moved on', () => {
  const { store, tell } = aPreview(site)
  tell({ url: site.url })
  store.typeAddress('file:///etc/passwd')
  store.submitAddress()
  // The url is the same as before, so only the title is new and the refusal stays.
  tell({ url: site.url, title: 'Example' })
  expect(store.state.openError).toBeDefined()
  tell({ url: `${site.url}next` })
  expect(store.state).toMatchObject({ address: `${site.url}next`, openError: undefined })
})

test('a saved page is opened anew, until one of its links has led to a website', () => {
  const { store, opened, tell } = aPreview(report)
  const saved = { ...report, confirmedLargeFileStamp: 'saved' }
  // A copy with equal content opens nothing, but the saved one has another stamp and does.
  store.show({ ...report })
  store.show(saved)
  tell({ target: site })
  // The website reached by the link stays, so this target is only remembered.
  store.show(report)
  expect(opened()).toEqual([report, saved, site])
})

test('a stopped page is closed and no longer heard, and a reload opens another', async () => {
  const { fake, store, opened, tell } = aPreview(site)
  const { id } = store.state
  store.stop()
  // Were this link followed, the last request would be an open instead of the close.
  tell({ target: site })
  expect(fake.asked('vrd:browser-preview').at(-1)).toEqual({ kind: 'close', id })
  await store.reload()
  // The reload made a new id, so this error of the old page is dropped.
  tell({ id, error: 'late' })
  expect(opened().length).toBe(2)
  expect(store.state.stopped).toBe(false)
  expect(store.state.page).toBeUndefined()
})
