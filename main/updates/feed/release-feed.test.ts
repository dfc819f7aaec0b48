/*
 * Runs whole feeds through `parseReleaseFeed`, from the YAML text to the chosen installer. The
 * fixtures make a valid signed feed, and each case changes one thing about it. A change in the
 * first argument of `aFeedText` reaches the signed payload and the feed around it alike; one in
 * the second reaches only the feed, which is how the two come to differ.
 */
import { generateKeyPairSync, sign } from 'node:crypto'
import { expect, test } from 'vitest'
import { buildFeedUrl } from './feed-address.ts'
import { parseReleaseFeed } from './release-feed.ts'
import { aFeed, aFeedText, aFile, aReader, dayMs, inMs } from './releases.fixture.ts'
import type { FeedReader } from './update-release.ts'

/**
 * The feed's address is built from the same reader, so by default both agree on the channel.
 */
function read(text: string, given?: Partial<FeedReader>) {
  const reader = aReader(given)
  return parseReleaseFeed(text, buildFeedUrl(reader), reader, Date.now())
}

const { signed } = aFeed()
const withEnvelope = (change: object) => aFeedText({}, { signed: { ...signed, ...change } })
const withFile = (change: object) => aFeedText({ files: [aFile(change)] })
/**
 * A genuine Ed25519 signature of the very same payload, only with another key. Ed25519 takes no
 * separate digest, hence the `null`.
 */
const strangersSignature = sign(null, Buffer.from(signed.payload, 'base64'), generateKeyPairSync('ed25519').privateKey)
/**
 * Taken apart so that a case can put `url` last and change nothing but the order of the members.
 */
const { url, ...digestAndSize } = aFile()

const noVersion = '更新版本信息无效。'
const unsigned = '更新发布签名无效，未下载或安装。'
const differs = '更新清单与发布签名不一致。'
const expired = '更新清单已过期或时间无效，请稍后重新检查。'
const badFile = '安装文件的大小或校验信息无效。'
const outside = '更新文件地址不在受信通道内。'

// Some rows need a second look. A line break in base64 is skipped in decoding, so the signed bytes
// stay the same and the text itself must be refused. An expiry 89.1 days ahead is too long because
// the life counts from a publishing date already past. `%2e%2e` is resolved as `..`, and an
// address that starts with `//` replaces the host although its path looks right.
test.each([
  ['nothing in it', '', noVersion],
  ['no YAML', '{', noVersion],
  ['an alias', `${aFeedText()}a: &a [1]\nb: *a\n`, noVersion],
  ['a path for a version', aFeedText({ version: '../2.0.0' }), noVersion],
  ['no envelope', aFeedText({}, { signed: null }), unsigned],
  ['an unknown key', withEnvelope({ keyId: 'constructor' }), unsigned],
  ["a stranger's signature", withEnvelope({ signature: strangersSignature.toString('base64') }), unsigned],
  ['another payload', withEnvelope({ payload: aFeed({ notes: '别的' }).signed.payload }), unsigned],
  ['a line break in the payload', withEnvelope({ payload: `${signed.payload}\n` }), unsigned],
  ['another application', aFeedText({ appId: 'other' }), unsigned],
  ['another channel', aFeedText({ channel: 'latest' }), unsigned],
  ['another platform', aFeedText({ platform: 'darwin' }), unsigned],
  ['another processor', aFeedText({ arch: 'arm64' }), unsigned],
  ['endless notes', aFeedText({ notes: 'x'.repeat(12_001) }), unsigned],
  ['a date to come', aFeedText({ publishedAt: inMs(dayMs / 24) }), expired],
  ['a past expiry', aFeedText({ expiresAt: inMs(-1) }), expired],
  ['no expiry', aFeedText({ expiresAt: undefined }), expired],
  ['a life of more than 90 days', aFeedText({ expiresAt: inMs(89.1 * dayMs) }), expired],
  ['a floor above this version', aFeedText({ minimumVersion: '1.0.1' }), '此版本需要通过下载页面手动升级。'],
  ['a version that was not signed', aFeedText({}, { version: '3.0.0' }), differs],
  ['files that were not signed', aFeedText({}, { files: [aFile({ size: 1 })] }), differs],
  ['files with their members in another order', aFeedText({}, { files: [{ ...digestAndSize, url }] }), differs],
  ["only another system's installer", withFile({ url: 'virelo.dmg' }), badFile],
  ['a short digest', withFile({ sha512: 'AA==' }), badFile],
  ['an empty installer', withFile({ size: 0 }), badFile],
  ['an installer above 2 GiB', withFile({ size: 2 ** 31 + 1 }), badFile],
  ['an address that climbs out', withFile({ url: '%2e%2e/virelo.tar.gz' }), outside],
  ['another host', withFile({ url: '//other.example/updates/vrd/channels/stable/linux/x64/a.tar.gz' }), outside],
  ['credentials', withFile({ url: '//me@updates.example/updates/vrd/channels/stable/linux/x64/a.tar.gz' }), outside],
  ['a query', withFile({ url: 'get?a.tar.gz' }), outside],
  ['a fragment', withFile({ url: 'get#a.tar.gz' }), outside],
])('a feed with %s is refused', (_, text, sentence) => {
  // The sentence is compared as well, so a feed refused for the wrong reason fails the test.
  expect(() => read(text)).toThrow(sentence)
})

test("a clock that is a little behind, and the largest installer, are accepted; another channel's folder isn't", () => {
  // Four minutes ahead is within the tolerance of five, and 2 ** 31 bytes is exactly the limit.
  // The `null` shows that an odd entry among the files is passed over.
  const text = aFeedText({ publishedAt: inMs(4 * 60_000), files: [null, aFile({ size: 2 ** 31 })] })
  expect(read(text)).toMatchObject({ version: '2.0.0', size: 2 ** 31, notes: '更快了' })
  // The feed is valid for its reader; only the address it supposedly came from belongs to another
  // channel.
  const elsewhere = buildFeedUrl(aReader({ channel: 'latest' }))
  expect(() => parseReleaseFeed(text, elsewhere, aReader(), Date.now())).toThrow('更新地址不在当前通道内。')
})

// Every feed lists installers for several systems, and the suffix decides. The relative names are
// resolved against the feed's folder, which is `mac` or `win` and not the platform's own name.
test.each([
  ['linux', 'x64', 'latest', 'channels/latest/linux/x64/a.tar.gz'],
  ['darwin', 'arm64', 'stable', 'channels/stable/mac/arm64/a.dmg'],
  ['win32', 'x64', 'internal', 'vltest/channels/internal/win/x64/a.exe'],
] as const)('%s on %s takes its own installer from the channel %s', (platform, arch, channel, path) => {
  const files = ['a.zip', 'a.exe', 'a.dmg', 'a.tar.gz'].map(url => aFile({ url }))
  const target = { platform, arch, channel }
  expect(read(aFeedText({ ...target, files }), target)?.url).toBe(`https://updates.example/updates/vrd/${path}`)
})

test('a system without a channel, and a Windows release that relies on a code signature, are refused', () => {
  // Fails in `buildFeedUrl`, before any parsing, as `linux-arm64` has no entry among the targets.
  expect(() => read(aFeedText(), { arch: 'arm64' })).toThrow('当前系统尚未提供更新通道。')
  const text = aFeedText({ platform: 'win32', windowsTrust: 'code-signature' })
  expect(() => read(text, { platform: 'win32' })).toThrow('更新包的 Windows 分发策略不匹配，请通过官网下载。')
})

// Without switching, only a newer version is taken, and beta.10 is newer than beta.9 because the
// numbers are compared as numbers. Switching to stable allows an older version, down to the
// target's minimum: 0.1.0-beta.30 comes before 0.1.0, and 0.1.0-beta.27 before 0.1.0-beta.27.6.
// `darwin-x64` has no minimum, so there even 2.0.0 is refused.
test.each([
  ['linux-x64', 'stable', false, '1.0.0-beta.9', 'nothing'],
  ['linux-x64', 'stable', false, '0.9.0', 'nothing'],
  ['linux-x64', 'stable', false, '1.0.0-beta.10', 'taken'],
  ['linux-x64', 'latest', true, '0.9.0', 'nothing'],
  ['linux-x64', 'stable', true, '1.0.0-beta.9', 'nothing'],
  ['linux-x64', 'stable', true, '0.1.0', 'taken'],
  ['linux-x64', 'stable', true, '0.1.0-beta.30', 'incompatible'],
  ['win32-x64', 'stable', true, '0.1.0-beta.27', 'taken'],
  ['darwin-arm64', 'stable', true, '0.1.0-beta.27', 'incompatible'],
  ['darwin-x64', 'stable', true, '2.0.0', 'incompatible'],
] as const)('1.0.0-beta.9 on %s, %s, switching %s, is offered %s: %s', (name, channel, switching, version, outcome) => {
  const [platform, arch] = name.split('-')
  // One installer for each system, so that the outcome depends on the version alone.
  const files = ['a.exe', 'a.dmg', 'a.tar.gz'].map(url => aFile({ url }))
  const reader = { platform, arch, channel, switching, runningVersion: '1.0.0-beta.9' }
  // A function, since an incompatible version throws and `toThrow` has to make the call itself.
  const offered = () => read(aFeedText({ platform, arch, channel, version, files }), reader)?.version
  if (outcome === 'incompatible') expect(offered).toThrow('此稳定版不能读取当前本地数据，请等待兼容的稳定版。')
  else expect(offered()).toBe(outcome === 'taken' ? version : undefined)
})
