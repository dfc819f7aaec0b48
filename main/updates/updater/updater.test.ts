/*
 * Runs the updater against the test services and follows a release from feed to download to the
 * final confirmation before installing. Faults injected into single requests show that a bad feed
 * or archive leaves nothing to install and that the next check recovers. The later tests cover
 * closing during a download, changes between download and installation, and the choice of channel
 * with its stored preference.
 */
import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import type { Fault } from '../../../services/faults/fault.ts'
import { chunked, content } from '../../../services/http/reply.ts'
import { faults } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aFeedText } from '../feed/releases.fixture.ts'
import { readUpdateChannelPreference, writeUpdateChannelPreference } from './channel-preference.ts'
import { anUpdater, installerBytes } from './updater.fixture.ts'

const feed = /\.yml$/
const archive = /\.tar\.gz$/
const store = async () => {}

const serve =
  (body: string | Buffer): Fault =>
  async () => ({ reply: content('text/plain', body) })
/**
 * Sends the text in chunks and with the headers emptied, so the reader isn't told the length and
 * has to count the bytes as they come.
 */
const withoutLength =
  (text: string): Fault =>
  async () => {
    async function* chunks() {
      yield Buffer.from(text)
    }
    return { reply: { ...chunked('text/plain', 0, chunks()), headers: {} } }
  }
/**
 * Points to a place on the same host, so the failure comes from the redirect itself and not from
 * where it leads.
 */
const redirect = faults.answerWith(302, {}, { location: '/updates/vrd/' })
const failed = '更新检查或下载失败，当前版本不受影响。'
const wrongDigest = '更新文件校验失败，未准备安装。'

test('a release is downloaded once, and the window hears of each percent at most once', async () => {
  const { services, updater, installer } = await anUpdater()
  const seen: string[] = []
  updater.events.on('visible-change', ({ phase, message, progress }) => seen.push(`${phase} ${message} ${progress}`))

  // The second call doesn't start another check; it returns at once with the state of the first,
  // which is still 'checking'.
  const checks = await Promise.all([updater.check(), updater.check()])

  expect(checks).toMatchObject([
    { phase: 'ready', version: '2.0.0', progress: 100, channel: 'stable' },
    { phase: 'checking' },
  ])
  expect((await readFile(installer)).equals(installerBytes)).toBe(true)
  // A set drops duplicates, so equality means that no combination of phase, message and percent
  // was announced twice, however many chunks arrived.
  expect(seen).toEqual([...new Set(seen)])
  expect(seen).toContain('downloading 正在后台下载更新… 100')
  expect(await updater.check()).toMatchObject({ phase: 'ready' })
  // Three checks make two feed requests, as the first two shared one. The archive is requested
  // once, because the last check finds the intact installer on disk.
  expect(services.requests(feed).length).toBe(2)
  expect(services.requests(archive).length).toBe(1)
})

test('a later release takes the place of the earlier installer', async () => {
  const { updater, publish, downloads } = await anUpdater()
  await updater.check()
  await publish('3.0.0')

  expect(await updater.check()).toMatchObject({ phase: 'ready', version: '3.0.0' })

  // The download of 3.0.0 removes the other installers once its own file has its final name.
  expect(await downloads()).toEqual(['vrd-3.0.0.tar.gz'])
})

// Each row names the request to spoil, the fault, and the phase and message that follow. A failure
// at the feed never gets as far as 'available', whereas a bad archive ends there, since the
// release itself was found. The size limit shows in its two neighbours: 262,144 bytes are read and
// then rejected for their content, and one more is too large. For the archive, 300,001 bytes fail
// on size while streaming, 299,999 fail at the final comparison, and 300,000 zero bytes have the
// right length and fail on the digest alone.
test.each<[string, RegExp, Fault, string, string]>([
  ['no feed', feed, faults.answerWith(404), 'no-release', '更新服务已就绪，当前通道尚未发布版本。'],
  ['an old release', feed, serve(aFeedText({ version: '1.0.0' })), 'current', '当前已是该通道的最新版本。'],
  ['a failing host', feed, faults.answerWith(503), 'error', '更新服务暂不可用，请稍后重试。'],
  ['a redirected feed', feed, redirect, 'error', failed],
  ['a feed without a body', feed, faults.answerWith(204), 'error', '更新信息为空。'],
  ['a feed of the largest size', feed, serve('#'.repeat(262_144)), 'error', '更新版本信息无效。'],
  ['a larger feed', feed, serve('#'.repeat(262_145)), 'error', '更新信息过大。'],
  ['a larger feed that hides its length', feed, withoutLength('#'.repeat(262_145)), 'error', '更新信息过大。'],
  ['a forged feed', feed, serve(aFeedText({}, { version: '3.0.0' })), 'error', '更新清单与发布签名不一致。'],
  ['a missing archive', archive, faults.answerWith(404), 'available', '更新文件下载失败。'],
  ['a redirected archive', archive, redirect, 'available', failed],
  ['a cut archive', archive, faults.cutAfter(1000), 'available', failed],
  ['a longer archive', archive, serve(`${installerBytes}a`), 'available', '更新文件大小与版本信息不一致。'],
  ['a shorter archive', archive, serve(installerBytes.subarray(1)), 'available', wrongDigest],
  ['another archive', archive, serve(Buffer.alloc(installerBytes.length)), 'available', wrongDigest],
])('after %s nothing is kept and nothing can be installed', async (_, request, fault, phase, message) => {
  const { services, updater, downloads } = await anUpdater()
  // The fault hits the next matching request and no later one, which is why the last check of this
  // test can succeed.
  services.faults.next(request, fault)

  expect(await updater.check()).toMatchObject({ phase, message })

  expect(await downloads()).toEqual([])
  // Confirming is refused after each of these outcomes, even where a version is known to be
  // available.
  await expect(updater.confirm(true, vi.fn())).rejects.toMatchObject({ code: 'UPDATE_NOT_READY' })
  expect(await updater.check()).toMatchObject({ phase: 'ready' })
})

test('a slow download goes on while its bytes keep coming', async () => {
  // Six chunks at 400 ms apart take about 2.4 seconds, longer than the limit of 2 seconds, yet no
  // single pause comes near it. A limit on the whole download would fail here.
  const { services, updater } = await anUpdater(undefined, { silenceLimitMs: 2000 })
  services.faults.next(archive, async () => {
    async function* chunks() {
      for (let start = 0; start < installerBytes.length; start += 50_000) {
        await sleep(400)
        yield installerBytes.subarray(start, start + 50_000)
      }
    }
    return { reply: chunked('text/plain', installerBytes.length, chunks()) }
  })
  expect(await updater.check()).toMatchObject({ phase: 'ready' })
})

test('closing in the middle of a download leaves no partial file, and tells nobody', async () => {
  const { services, updater, downloads } = await anUpdater()
  services.faults.next(archive, async (_work, signal) => {
    async function* chunks() {
      yield installerBytes.subarray(0, 100_000)
      // Holds the response open until the client goes away, so the download is sure to be
      // unfinished when the updater is closed.
      await new Promise(resolve => signal.addEventListener('abort', resolve))
    }
    return { reply: chunked('text/plain', installerBytes.length, chunks()) }
  })
  void updater.check()
  // 100,000 of 300,000 bytes round down to 33 percent. Waiting for this value proves that the
  // first chunk was handled.
  await expect.poll(() => updater.state.progress).toBe(33)
  const told = vi.fn()
  // Added after the progress was reported, so any call it records comes from the closing.
  updater.events.on('change', told)

  // Closing has to wait for the aborted download to clean up, or the partial file could still be
  // listed below.
  await updater.close()

  expect(await downloads()).toEqual([])
  expect(told).not.toHaveBeenCalled()
})

type Setting = Awaited<ReturnType<typeof anUpdater>>

// Each row changes something between the finished download and the confirmation. The swapped file
// keeps its length, so a comparison of sizes wouldn't notice it. With the services stopped, the
// release can't be confirmed at all, and the downloaded file alone isn't enough.
test.each<[string, (setting: Setting) => unknown, string]>([
  ['withdrawn', ({ services }) => services.office.releases.withdraw('stable'), '该版本已变更或撤回，请重新检查更新。'],
  ['replaced', ({ publish }) => publish('2.0.1'), '该版本已变更或撤回，请重新检查更新。'],
  [
    'swapped on the disk',
    ({ installer }) => writeFile(installer, Buffer.alloc(installerBytes.length)),
    '缓存安装包已改变，请重新检查更新。',
  ],
  ['out of reach', ({ services }) => services.stop(), '安装未完成，请重试。'],
])('a release that is %s after its download is not installed', async (_, change, message) => {
  const setting = await anUpdater()
  await setting.updater.check()
  await change(setting)
  const install = vi.fn()

  // The caller gets the rejection, and the state carries the message for the window; install must
  // not have been called in either case.
  await expect(setting.updater.confirm(true, install)).rejects.toThrow()

  expect(setting.updater.state).toMatchObject({ phase: 'error', message })
  expect(install).not.toHaveBeenCalled()
})

test('choosing stable leads back a version, and stays pending when it is chosen again', async () => {
  const { updater, publish } = await anUpdater({ channel: 'latest', switching: false })
  // The updater runs 1.0.0, so this stable release is older than the running version and would not
  // count as an update without a switch.
  await publish('0.9.0', 'stable')
  // When the choice can't be stored, the error reaches the caller and the channel stays 'latest',
  // as checked below.
  await expect(updater.selectChannel('stable', () => Promise.reject(new Error('disk full')))).rejects.toThrow(
    'disk full',
  )
  await expect(updater.selectChannel('beta', store)).rejects.toMatchObject({ code: 'INVALID_INPUT' })
  expect(updater.selectedChannel).toBe('latest')

  // Deliberately not awaited, so that the next choice meets one still in progress and is turned
  // away as busy.
  const chosen = updater.selectChannel('stable', store)
  await expect(updater.selectChannel('latest', store)).rejects.toMatchObject({ code: 'BUSY' })

  const back = { phase: 'ready', version: '0.9.0', channel: 'stable', switching: true }
  expect(await chosen).toMatchObject(back)
  // Choosing the current channel again must not clear the pending switch, or the way back to 0.9.0
  // would be lost.
  expect(await updater.selectChannel('stable', store)).toMatchObject(back)
})

test('an internal build gets its own releases and no others', async () => {
  const { updater } = await anUpdater({ channel: 'internal', switching: false })
  // Refused although 'stable' is a valid public channel, because the build itself is bound to its
  // own.
  await expect(updater.selectChannel('stable', store)).rejects.toMatchObject({ code: 'CHANNEL_ISOLATED' })
  expect(await updater.check()).toMatchObject({ phase: 'ready', channel: 'internal' })
})

test('a chosen channel outlasts the version, and the switch to it does not', async () => {
  const path = join(await temporaryFolder(), 'update-channel.json')
  // With no file, a packaged beta reads as stable, since beta isn't among the channels a user can
  // choose.
  expect(await readUpdateChannelPreference(path, '1.0.0', 'beta')).toEqual({ channel: 'stable', switching: false })
  await writeUpdateChannelPreference(path, 'latest', '1.0.0')
  expect(await readUpdateChannelPreference(path, '1.0.0')).toEqual({ channel: 'latest', switching: true })
  expect(await readUpdateChannelPreference(path, '2.0.0')).toEqual({ channel: 'latest', switching: false })
  // The file still says 'latest' here, and an internal build ignores it.
  expect(await readUpdateChannelPreference(path, '1.0.0', 'internal')).toEqual({
    channel: 'internal',
    switching: false,
  })
  // A channel that isn't public is treated like a damaged file, so editing the file can't lead to
  // internal releases.
  await writeFile(path, '{"channel":"internal"}')
  expect(await readUpdateChannelPreference(path, '1.0.0')).toEqual({ channel: 'stable', switching: false })
})
