/*
 * Checks the object that `createDesktop` gives the page, and the window state mirror, against a
 * link made of mocks. An emitter plays the main process: a test emits on a channel and then looks
 * at what the link was asked to send back. The handlers of pushes answer asynchronously and the
 * emitter hands back no promise for that, so those tests poll for the answer.
 */
import { expect, test, vi } from 'vitest'
import { gatedRequests, pushes } from '../common/bridge/index.ts'
import { Emitter } from '../lib/pure/emitter.ts'
import type { PageLink } from '../lib/pure/wire/page-link.ts'
import { createDesktop } from './desktop.ts'
import { mirrorWindowState } from './window-state-mirror.ts'

/**
 * Every call makes a new emitter and new mocks, so no test sees the calls of another. The default
 * reply carries an `id` because a cloud drop reads one from the answer to `begin`.
 */
function aBridge() {
  const main = new Emitter<Record<string, unknown[]>>()
  const link = {
    platform: 'linux',
    invoke: vi.fn<PageLink['invoke']>(async () => ({ ok: true, value: { id: 'drop' } })),
    send: vi.fn(),
    on: (channel, listener) => main.on(channel, listener),
    pathsOf: async files => files.map(file => `/data/${(file as File).name}`),
  } satisfies PageLink
  return { main, link, desktop: createDesktop(link) }
}

const filesOf = (count: number) => Array.from({ length: count }, (_, index) => new File([], `${index}.fasta`))

test('the page gets a frozen object with a method of its own for each channel that names one', () => {
  const { desktop } = aBridge()
  expect(Object.isFrozen(desktop)).toBe(true)
  // `method ?? []` lets `flatMap` drop the channels that name no method.
  const methods = Object.values({ ...gatedRequests, ...pushes }).flatMap(({ method }) => method ?? [])
  expect(Object.keys(desktop)).toEqual(expect.arrayContaining(methods))
  // A `Set` drops repeats, so this fails when two channels name the same method and one would
  // overwrite the other.
  expect(methods).toEqual([...new Set(methods)])
})

test('a method sends one payload at most, and none when it takes none', async () => {
  const { desktop, link } = aBridge()

  // `Reflect.apply` gets past the declared parameters, so a surplus argument or a click event can
  // be passed as untyped page code might.
  await Reflect.apply(desktop.copyText, undefined, ['ATGC', 'surplus'])
  await Reflect.apply(desktop.snapshot, undefined, [new Event('click')])
  await desktop.resolveProjectFileDrop(filesOf(1), 'project')

  expect(link.invoke.mock.calls).toEqual([
    ['vrd:copy-text', 'ATGC'],
    ['vrd:snapshot'],
    ['vrd:file-drag-drop', { paths: ['/data/0.fasta'], projectId: 'project' }],
  ])
})

// `refusedAt` counts requests from 0, and -1 matches none. With 450 files, request 0 is `begin`
// and requests 1 and 2 carry 200 paths each, so a refusal at 2 holds back the last 50 and
// `finish`.
test.each([
  { files: 450, refusedAt: -1, sent: ['begin', 200, 200, 50, 'finish'] },
  { files: 0, refusedAt: -1, sent: ['begin', 'finish'] },
  { files: 450, refusedAt: 0, sent: ['begin'] },
  { files: 450, refusedAt: 2, sent: ['begin', 200, 200] },
])('a drop of $files files, refused at request $refusedAt, sends $sent', async ({ files, refusedAt, sent }) => {
  const { desktop, link } = aBridge()
  const seen: unknown[] = []
  link.invoke.mockImplementation(async (_, payload) => {
    const { kind, paths } = payload as { kind: string; paths?: string[] }
    // `push` returns the new length, so one less is the position of this request.
    const position = seen.push(paths?.length ?? kind) - 1
    return { ok: position !== refusedAt, value: { id: 'drop' } }
  })

  const result = await desktop.cloudUploadDrop(filesOf(files), 'folder')

  expect(seen).toEqual(sent)
  expect(result.ok).toBe(refusedAt < 0)
})

/**
 * Throws at once instead of returning a rejected promise, the harder case for a handler that only
 * catches rejections.
 */
const throwing = () => {
  throw new Error('unsaved')
}

test.each([
  [async () => true, true],
  [throwing, false],
])('the question before closing is always answered', async (mayClose, answer) => {
  const { desktop, link, main } = aBridge()
  desktop.onCloseRequested(mayClose)

  main.emit('vrd:confirm-close', 7)

  await expect.poll(() => link.send.mock.calls).toEqual([['vrd:close-response', 7, answer]])
})

test.each([
  [async () => {}, { id: 'move' }],
  [throwing, { id: 'move', error: 'DRAFT_SAVE_FAILED' }],
])('a task navigation hears whether the drafts were saved', async (saveDrafts, report) => {
  const { desktop, link, main } = aBridge()
  desktop.onTaskNavigationPrepare(saveDrafts)

  main.emit('vrd:task-navigation-prepare', { id: 'move', taskId: 'task' })

  await expect.poll(() => link.invoke.mock.calls).toEqual([['vrd:task-navigation-ready', report]])
})

test('the root element shows platform and full screen, also when the push came before the page', () => {
  const { link, main } = aBridge()
  const page = new EventTarget()
  const dataset = {}
  // The page has no root element yet, so the first push can only be remembered until
  // `DOMContentLoaded`.
  mirrorWindowState(link, page as Document)

  main.emit('vrd:window-fullscreen', true)
  Object.assign(page, { documentElement: { dataset } }).dispatchEvent(new Event('DOMContentLoaded'))
  // Not a boolean, so it is ignored and `fullscreen` stays `'true'`.
  main.emit('vrd:window-fullscreen', 'no')

  expect(dataset).toEqual({ platform: 'linux', fullscreen: 'true' })
})
