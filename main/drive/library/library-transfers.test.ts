/*
 * Drives LibraryTransfers through its action method with a scripted service, real temporary
 * folders and mocked dialogs. Each test checks the answer or error code and then often the disk,
 * where the chosen file must be whole, old or new, with nothing left beside it or in the staging
 * folder. The last group crosses kinds of request with the waits inside them, and changes the
 * account during each such wait.
 */
import { openAsBlob } from 'node:fs'
import { mkdir, open, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { ResourceTransferAnswers } from '../../../common/drive/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { GiB, MiB } from '../../../lib/pure/sizes.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aSignedInAccount, boris, failureOf, ownTheClock, tokenOf } from '../../account/account.fixture.ts'
import { json, silence } from '../../account/scripted-service.fixture.ts'
import { LibraryTransfers } from './library-transfers.ts'

// With spy the real functions still run, and a test can replace a single call to hold it up.
vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

/**
 * The replaced calls do their real work through this, so the file really exists when the account
 * changes.
 */
const actualFs = await vi.importActual<typeof import('node:fs')>('node:fs')

const record = 'GET /api/v1/assets/7'
const content = 'GET /api/v1/assets/7/content'
const upload = 'POST /api/v1/assets/upload'
const citation = { format: 'ris', name: 'refs.ris', text: 'TY  - JOUR' }
const expired = 'RESOURCE_EXPIRED 上传已失效，请重新选择。'

/** The library has asset 7, and the save dialog chooses a file that holds `old`. */
async function aLibrary(asset: object = {}) {
  const made = await aSignedInAccount()
  const folder = await temporaryFolder()
  const stagingRoot = await temporaryFolder()
  const chosen = join(folder, 'chosen')
  await writeFile(chosen, 'old')
  made.service.on(record, () => ({ asset: { file_name: 'a.docx', size_bytes: 3, ...asset } }))
  made.service.on(content, () => new Response('new'))
  made.service.on(upload, () => ({}))
  // By default the dialog chooses the file, a large preview is declined and the conversion gives
  // back its input.
  const host = {
    save: vi.fn(async (_name: string): Promise<string | undefined> => chosen),
    confirm: vi.fn(async () => false),
    office: vi.fn(async (_name: string, bytes: Uint8Array) => bytes),
  }
  const transfers = new LibraryTransfers({ ...made, ...host, stagingRoot })
  onTestFinished(() => transfers.dispose())

  // Taken once, so after a change of account act still speaks for the old one unless the fields
  // bring another revision.
  const revision = made.account.generation
  const act = <Kind extends keyof ResourceTransferAnswers>(kind: Kind, fields: object = { id: 7 }) =>
    transfers.action({ kind, revision, ...fields }) as Promise<unknown> as Promise<ResourceTransferAnswers[Kind]>
  const begin = (size = 0) => act('begin', { name: '数据.csv', size, folderId: null })
  /** What the chosen file holds, and the names of whatever else lies in its folder or is staged. */
  const disk = async () => [
    await readFile(chosen, 'utf8'),
    ...[...(await readdir(folder)), ...(await readdir(stagingRoot))].filter(name => name !== 'chosen'),
  ]
  return { ...made, ...host, transfers, chosen, act, begin, disk }
}

type Library = Awaited<ReturnType<typeof aLibrary>>

describe('a citation', () => {
  // Each change spoils one field of a good citation. Windows reserves con and lpt1 whatever the
  // extension or case, and toString is a property that every plain object inherits, so it mustn't
  // pass for a known format. The last text is MiB - 2 letters and one character of three UTF-8
  // bytes, which makes MiB + 1 bytes although it has fewer characters.
  test.for([
    { name: 'con.ris' },
    { name: 'Lpt1.x.ris' },
    { name: 'refs.ris ' },
    { name: 'refs.bib' },
    { name: '../refs.ris' },
    { name: `${'a'.repeat(117)}.ris` },
    { format: 'toString' },
    { text: `${'a'.repeat(MiB - 2)}文` },
  ])('is refused before the dialog (%#)', async change => {
    const { act, save } = await aLibrary()
    expect(await failureOf(act('citation', { ...citation, ...change }))).toBe('INVALID_INPUT 引用文件无效。')
    expect(save).not.toHaveBeenCalled()
  })

  test('replaces the chosen file, unless the dialog is cancelled', async () => {
    const { act, save, disk } = await aLibrary()
    save.mockResolvedValueOnce(undefined)
    expect(await act('citation', citation)).toEqual({ saved: false })
    expect(await disk()).toEqual(['old'])
    // MiB - 3 letters and a character of three bytes make exactly 1 MiB, the largest text that is
    // taken.
    const text = `${'a'.repeat(MiB - 3)}文`
    expect(await act('citation', { ...citation, text })).toEqual({ saved: true })
    expect(await disk()).toEqual([text])
  })
})

describe('an asset', () => {
  // The sizes are only claimed by the record, while the content stays the three bytes of 'new', so
  // limits up to 1 GiB are tried without large files. Each limit is tried at its value and one
  // byte above.
  test.for([
    ['preview', { size_bytes: 20 * MiB }, { allowed: true }],
    ['preview', { size_bytes: 20 * MiB + 1 }, { allowed: false }],
    ['preview', { size_bytes: 128 * MiB + 1 }, 'PREVIEW_LIMIT'],
    ['preview', { size_bytes: -1 }, 'RESOURCE_CONTRACT'],
    ['office', { file_name: 'A.PPTX', size_bytes: 128 * MiB }, { pdf: { length: 3 } }],
    ['office', { size_bytes: 128 * MiB + 1 }, 'PREVIEW_LIMIT'],
    ['office', { file_name: 'a.docx.exe' }, 'PREVIEW_FORMAT'],
    ['download', { size_bytes: GiB }, { saved: true }],
    ['download', { size_bytes: GiB + 1 }, 'RESOURCE_LIMIT'],
  ] as const)('%s of %j gives %j', async ([kind, asset, expected]) => {
    // A failure becomes a value here, so that one comparison serves both answers and errors.
    const outcome = await (await aLibrary(asset)).act(kind).catch(error => error)
    expect(outcome).toMatchObject(typeof expected === 'string' ? { code: expected } : expected)
  })

  test('is offered under its last name alone, and saved whole', async () => {
    // Both kinds of slash end a folder part, which leaves 'a', a line break and '.csv'; the line
    // break becomes an underscore.
    const { act, save, disk } = await aLibrary({ file_name: '../x\\a\n.csv' })
    await act('download')
    expect(save.mock.lastCall).toEqual(['a_.csv'])
    expect(await disk()).toEqual(['new'])
  })

  test.for([
    ['refused', () => json(404), 'RESOURCE_DOWNLOAD'],
    ['cut', () => new Response('ne', { headers: { 'content-length': '3' } }), 'RESOURCE_TRANSFER'],
  ] as const)('whose download is %s leaves the chosen file as it was', async ([, responder, code]) => {
    const { act, service, disk } = await aLibrary()
    service.on(content, responder)
    await expect(act('download')).rejects.toMatchObject({ code })
    expect(await disk()).toEqual(['old'])
  })

  test('downloads tell their progress, run four at a time, and end when cancelled or at the quit', async () => {
    const { act, service, save, transfers, disk } = await aLibrary()
    // The body sends one byte and stays open until its request is aborted, which keeps a download
    // running for as long as the test needs.
    service.on(content, ({ signal }) => {
      const start = (body: ReadableStreamDefaultController) => {
        body.enqueue(Buffer.from('n'))
        signal?.addEventListener('abort', () => body.error(signal.reason))
      }
      return new Response(new ReadableStream({ start }))
    })
    const token = newId()
    const first = failureOf(act('download', { id: 7, token }))
    // The one byte that was sent, out of the size of 3 that the record gives.
    await expect.poll(() => act('progress', { token })).toEqual({ received: 1, total: 3 })
    expect(await failureOf(act('download', { id: 7, token }))).toBe('INVALID_INPUT 下载标识无效。')

    const others = Promise.all([1, 2, 3].map(() => failureOf(act('download'))))
    // All four must have reached the service before the fifth is tried, or the limit might not be
    // reached yet.
    await vi.waitUntil(() => service.sentTo(content).length === 4)
    // Forgets the four earlier dialogs, so that the empty list below proves the fifth was refused
    // before its dialog.
    save.mockClear()
    expect(await failureOf(act('download'))).toBe('RESOURCE_BUSY 请等待当前下载完成。')
    expect(save.mock.calls).toEqual([])

    await act('cancel', { token })
    expect(await first).not.toBe('no failure')
    expect(await act('progress', { token })).toEqual({ received: 0, total: 0 })
    // Cancelling ended only the download with that token; the other three run on until dispose.
    expect(transfers.active).toBe(true)
    await transfers.dispose()
    expect(await others).not.toContain('no failure')
    expect(await disk()).toEqual(['old'])
    expect(transfers.active).toBe(false)
  })
})

describe('an upload', () => {
  test('takes its chunks only in order, one at a time and within its size', async () => {
    const { act, begin, disk } = await aLibrary()
    // One full chunk and two bytes, so that both the chunk limit and the remaining room can be
    // exceeded.
    const { token } = await begin(MiB + 2)
    const chunk = (offset: number, length: number) => act('chunk', { token, offset, bytes: new Uint8Array(length) })
    const invalid = 'INVALID_INPUT 上传分块顺序或大小无效。'
    expect(await failureOf(chunk(1, 1))).toBe(invalid)
    expect(await failureOf(chunk(0, MiB + 1))).toBe(invalid)
    // The first chunk marks the upload as busy before it waits for the disk, so the second is
    // refused although its offset would have fitted a moment before.
    expect(await Promise.all([chunk(0, MiB), failureOf(chunk(0, MiB))])).toEqual([
      { received: MiB },
      'RESOURCE_BUSY 传输正在进行。',
    ])
    // The offset is right, but only two bytes are still to come.
    expect(await failureOf(chunk(MiB, 3))).toBe(invalid)
    expect(await failureOf(act('upload', { token }))).toBe('INVALID_INPUT 上传文件不完整。')
    // The failed upload has removed the staged file and its token, so there is nothing left to
    // cancel.
    expect(await failureOf(act('cancel', { token }))).toBe(expired)
    expect(await disk()).toEqual(['old'])
  })

  test('is one of eight at most, also when all begin at once', async () => {
    const { begin } = await aLibrary()
    // All nine start before any has made its file, so the limit holds only if an upload counts
    // from its registration.
    const outcomes = await Promise.all(Array.from({ length: 9 }, () => failureOf(begin())))
    expect(outcomes.filter(outcome => outcome !== 'no failure')).toEqual([expect.stringMatching(/^RESOURCE_BUSY/)])
  })

  test('ends ten minutes after it began, even while it is sent', async () => {
    const { act, begin, service, transfers, disk } = await aLibrary()
    // Taken over before begin, so that the expiry set there runs on this clock.
    const advance = ownTheClock()
    const { token } = await begin()
    await advance(599_000)
    const sent = deferred()
    service.on(upload, request => {
      sent.resolve()
      return silence(request)
    })
    const outcome = failureOf(act('upload', { token }))
    // The request must be out before the clock moves on, or the expiry would strike an upload that
    // isn't being sent yet.
    await sent.promise
    expect(transfers.active).toBe(true)
    // 599 000 ms and 1000 ms make the full 600 000, and sending hasn't extended them.
    await advance(1000)
    expect(await outcome).not.toBe('no failure')
    expect(await disk()).toEqual(['old'])
    expect(transfers.active).toBe(false)
  })
})

describe('when the account changes', () => {
  const requests = {
    citation: ({ act }) => act('citation', citation),
    download: ({ act }) => act('download'),
    preview: ({ act }) => act('preview'),
    office: ({ act }) => act('office'),
    begin: ({ begin }) => begin(),
    chunk: async ({ act, begin }) => act('chunk', { ...(await begin(1)), offset: 0, bytes: new Uint8Array(1) }),
    upload: async ({ act, begin }) => act('upload', await begin()),
  } satisfies Record<string, (library: Library) => Promise<unknown>>

  /** Each lets `change` happen before that wait ends. */
  const waits = {
    'the record': ({ service }, change) => service.once(record, () => change({ asset: {} })),
    'the content': ({ service }, change) => service.once(content, () => change(new Response('new'))),
    'a piece of the content': ({ service }, change) => {
      const pull = async (body: ReadableStreamDefaultController) => body.enqueue(await change(Buffer.from('new')))
      service.once(content, () => new Response(new ReadableStream({ pull }, { highWaterMark: 0 })))
    },
    'the receipt': ({ service }, change) => service.once(upload, () => change({})),
    'the save dialog': ({ save, chosen }, change) => save.mockImplementationOnce(() => change(chosen)),
    'the question': ({ confirm }, change) => confirm.mockImplementationOnce(() => change(true)),
    'the conversion': ({ office }, change) => office.mockImplementationOnce((_, bytes) => change(bytes)),
    'the folder': (_, change) => vi.mocked(mkdir).mockImplementationOnce(() => change(undefined)),
    'the empty file': (_, change) =>
      vi.mocked(writeFile).mockImplementationOnce((...given) => actualFs.promises.writeFile(...given).then(change)),
    'the opened file': (_, change) =>
      vi.mocked(open).mockImplementationOnce((...given) => actualFs.promises.open(...given).then(change)),
    'the flush': (_, change) =>
      vi.mocked(open).mockImplementationOnce(async (...given) => {
        // An own sync property hides the handle's method, while writing and closing remain real.
        return Object.assign(await actualFs.promises.open(...given), { sync: () => change(undefined) })
      }),
    'the staged file': (_, change) =>
      vi.mocked(openAsBlob).mockImplementationOnce(path => actualFs.openAsBlob(path).then(change)),
  } satisfies Record<string, (library: Library, change: <Result>(result: Result) => Promise<Result>) => unknown>

  // Pairs a request with one of the waits it passes through; the account must be checked again
  // after each of them.
  test.for<[keyof typeof requests, keyof typeof waits]>([
    ['citation', 'the save dialog'],
    ['citation', 'the opened file'],
    ['citation', 'the flush'],
    ['download', 'the record'],
    ['download', 'the save dialog'],
    ['download', 'the opened file'],
    ['download', 'the content'],
    ['download', 'a piece of the content'],
    ['download', 'the flush'],
    ['preview', 'the record'],
    ['preview', 'the question'],
    ['office', 'the record'],
    ['office', 'the content'],
    ['office', 'the conversion'],
    ['begin', 'the folder'],
    ['begin', 'the empty file'],
    ['chunk', 'the opened file'],
    ['upload', 'the staged file'],
    ['upload', 'the receipt'],
  ])('%s, waiting for %s, fails, sends nothing as the new account and leaves nothing', async ([kind, wait]) => {
    // 21 MiB is above the size up to which a preview opens unasked, without which the question
    // would never come, and well below the refusal at 128 MiB.
    const library = await aLibrary({ size_bytes: 21 * MiB })
    // Set up only after aLibrary has written its own file, which would otherwise use up the single
    // replaced writeFile.
    waits[wait](library, async result => {
      await library.signInDesk.login(boris)
      return result
    })
    await expect(requests[kind](library)).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    // A chunk that fails leaves its upload staged, so the old account's files are cleared before
    // the disk is examined.
    await library.transfers.guard()
    expect(await library.disk()).toEqual(['old'])
    const assetRequests = library.service.sent.filter(({ path }) => path.startsWith('/api/v1/assets'))
    expect(assetRequests.map(({ token }) => token)).not.toContain(tokenOf(boris))
  })

  test('neither account can go on with what the old one has staged', async () => {
    const { act, begin, signInDesk, account } = await aLibrary()
    const { token } = await begin()
    await signInDesk.login(boris)
    // The old revision is refused as such. With the new one the request is valid, but the token
    // belongs to an upload of another revision and counts as expired.
    expect(await failureOf(act('upload', { token }))).toBe('SESSION_CHANGED 账户已变更，请重新操作。')
    expect(await failureOf(act('upload', { token, revision: account.generation }))).toBe(expired)
  })
})
