/*
 * Checks how a download is placed by its partition's `placeDownload` rule, how it tells its
 * progress and ending, and what it leaves on the disk. `aDownload` holds a transfer at its half
 * and hands over the guest, the partition, the download and the open response, with which a test
 * finishes or breaks it. Two further tests are about the page instead, which must not seem to go
 * on loading after its link or pop-up became a download.
 */
import { readdir, readFile } from 'node:fs/promises'
import type { ServerResponse } from 'node:http'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { GuestDownload } from '../../index.ts'
import { sharedShell } from '../running-shell.fixture.ts'
import { eventually, nextEvent } from '../waiting.fixture.ts'
import { TestGuests } from './guests.fixture.ts'
import { TestWeb } from './web.fixture.ts'

const running = sharedShell()
const guests = new TestGuests(running)
const web = new TestWeb()

describe('downloads', () => {
  /** Half of the file has been sent. */
  async function aDownload(path: string | undefined) {
    const begun = deferred<GuestDownload>()
    const sending = deferred<ServerResponse>()
    let requestCount = 0
    const url = web.route((_request, response) => {
      // Chromium tries a broken download again.
      if (requestCount++ > 0) return void response.writeHead(404).end()
      // Eight bytes are promised and four are written, so the download stands at 4 of 8 until the
      // test ends or destroys the response.
      const headers = {
        'content-type': 'text/csv',
        'content-length': 8,
        'content-disposition': 'attachment; filename=t.csv',
      }
      response.writeHead(200, headers).write('a,b\n')
      sending.resolve(response)
    })
    const partition = await guests.partition({
      placeDownload(download) {
        begun.resolve(download)
        return path
      },
    })
    const guest = await guests.openIn(partition, web.page())
    guest.load(url)
    const download = await begun.promise
    // Listening for the ending begins before the test acts. The promise is wrapped in an object,
    // because an async function that returned it bare would wait for it.
    return { partition, guest, download, response: await sending.promise, ended: nextEvent(download.events, 'ended') }
  }
  type Begun = Awaited<ReturnType<typeof aDownload>>
  // A folder that doesn't exist counts as empty.
  const leftBehind = () => readdir(join(running.options.userDataFolder, 'chromium/taken')).catch(() => [])

  test('one tells its progress and lands at the chosen path, also after its guest has closed', async () => {
    const path = join(await temporaryFolder(), 'table.csv')
    const { guest, download, response, ended } = await aDownload(path)

    await eventually(() => expect(download).toMatchObject({ suggestedName: 't.csv', receivedBytes: 4, totalBytes: 8 }))
    // The last four bytes are sent only after the guest has closed, so a complete file shows that
    // the download doesn't depend on its guest.
    guest.close()
    response.end('1,2\n')

    expect(await ended).toEqual(['completed'])
    expect(await readFile(path, 'utf8')).toBe('a,b\n1,2\n')
    expect(await leftBehind()).toEqual([])
  })

  test('one that a page or its PDF viewer asks for leaves the page as it was', async () => {
    const saved = deferred()
    // The rule returns no path, so nothing is saved. It serves only to tell that the download has
    // been recognised.
    const partition = await guests.partition({ placeDownload: () => void saved.resolve() })
    const guest = await guests.openIn(partition, web.page(`<a download href="${web.file('text/csv', 'a,b')}">Save</a>`))

    await guest.evaluate('document.querySelector("a").click()')

    await saved.promise
    await eventually(() => expect(guest.state.loading).toBe(false))
  })

  test('a pop-up that turns out to be one stops loading', async () => {
    const saved = deferred()
    const partition = await guests.partition({ allowPopup: () => true, placeDownload: () => void saved.resolve() })
    const opener = await guests.openIn(partition, web.page())
    const opened = nextEvent(opener.events, 'popup')

    // `void` keeps the window that `open` returns out of the result of the evaluation.
    await opener.evaluate(`void open('${web.file('text/csv', 'a,b')}')`)

    const [popup] = await opened
    await saved.promise
    // Only now does it tell of its empty document.
    await popup.evaluate('0')
    await eventually(() => expect(popup.state.loading).toBe(false))
  })

  // Each row holds the case, the expected ending, the file's name and what happens at half time.
  // The first needs no action, since a download without a path is cancelled by itself. In the last
  // the server sends everything, but the folder 'missing' doesn't exist.
  test.each<[string, string, string | undefined, (begun: Begun) => unknown]>([
    ['gets no path', 'cancelled', undefined, () => {}],
    ['is cancelled', 'cancelled', 'file', ({ download }) => download.cancel()],
    ['loses its partition', 'cancelled', 'file', ({ partition }) => partition.close()],
    ['breaks off', 'interrupted', 'file', ({ response }) => response.destroy()],
    ["can't be written", 'interrupted', 'missing/file', ({ response }) => response.end('1,2\n')],
  ])('one that %s ends as %s and leaves no file', async (_case, ending, name, happen) => {
    const folder = await temporaryFolder()
    // Without a name, `undefined` is passed on as the path.
    const begun = await aDownload(name && join(folder, name))

    await happen(begun)

    expect(await begun.ended).toEqual([ending])
    // Polled, because files may vanish a little after the ending has been told.
    await eventually(async () => expect([await readdir(folder), await leftBehind()]).toEqual([[], []]))
  })
})
