import eq from 'semver/functions/eq.js'
import gt from 'semver/functions/gt.js'
import gte from 'semver/functions/gte.js'
import { parse } from 'yaml'
import { DesktopError } from '../../../common/errors/index.ts'
import { fieldsOf, isIntegerBetween, matches } from '../../../lib/pure/records.ts'
import { buildFeedUrl, factsOf } from './feed-address.ts'
import { isVersion, type ReleasePayload, verifyReleaseEnvelope } from './release-envelope.ts'
import type { FeedReader, UpdateRelease } from './update-release.ts'

/** Installers carry no Windows code signature, so a release that relies on one can't be checked here. */
const windowsManifestPolicy = { schema: 1, mode: 'ed25519-only' }

const largestInstallerBytes = 2 ** 31

/** Returns the release to take, if there is one. The first check that fails decides the error. */
export function parseReleaseFeed(
  text: string,
  feedUrl: string,
  reader: FeedReader,
  now: number,
): UpdateRelease | undefined {
  const { version, files, signed } = fieldsOf(parseYaml(text))
  if (!isVersion(version) || !isVersion(reader.runningVersion)) {
    throw new DesktopError('INVALID_FEED', '更新版本信息无效。')
  }
  if (buildFeedUrl(reader) !== feedUrl) throw new DesktopError('UNTRUSTED_UPDATE', '更新地址不在当前通道内。')

  const payload = verifyReleaseEnvelope(signed, reader, now)
  if (reader.platform === 'win32') assertWindowsManifestPolicy(payload)
  if (payload.version !== version || JSON.stringify(payload.files) !== JSON.stringify(files)) {
    throw new DesktopError('RELEASE_SIGNATURE', '更新清单与发布签名不一致。')
  }
  if (!isToBeTaken(version, reader)) return undefined

  const { url, sha512, size } = findInstaller(payload.files, factsOf(reader).installerSuffix)
  const { channel } = reader
  return { channel, version, url: resolveInside(feedUrl, url), sha512, size, notes: payload.notes, envelope: signed }
}

function parseYaml(text: string): unknown {
  try {
    return parse(text, { maxAliasCount: 0, logLevel: 'error' })
  } catch {
    // The caller refuses it like any other document without a version.
    return undefined
  }
}

function assertWindowsManifestPolicy({ windowsTrust = windowsManifestPolicy.mode }: ReleasePayload): void {
  if (windowsTrust === windowsManifestPolicy.mode) return
  throw new DesktopError('RELEASE_SIGNATURE', '更新包的 Windows 分发策略不匹配，请通过官网下载。')
}

/** Only the way back to the stable channel may lead to an older version. */
function isToBeTaken(version: string, reader: FeedReader): boolean {
  const { switching, channel, runningVersion } = reader
  if (!switching || channel !== 'stable') return gt(version, runningVersion)
  if (eq(version, runningVersion)) return false
  const { minimumStableVersion } = factsOf(reader)
  if (minimumStableVersion && gte(version, minimumStableVersion)) return true
  throw new DesktopError('ROLLBACK_INCOMPATIBLE', '此稳定版不能读取当前本地数据，请等待兼容的稳定版。')
}

function findInstaller(files: unknown[], suffix: string) {
  const { url, sha512, size } =
    files.map(fieldsOf).find(({ url }) => typeof url === 'string' && url.endsWith(suffix)) ?? {}
  if (!matches(sha512, /^[A-Za-z0-9+/]{86}==$/) || !isIntegerBetween(size, 1, largestInstallerBytes)) {
    throw new DesktopError('INVALID_FEED', '安装文件的大小或校验信息无效。')
  }
  return { url: String(url), sha512, size }
}

function resolveInside(feedUrl: string, address: string): string {
  const url = URL.canParse(address, feedUrl) ? new URL(address, feedUrl) : undefined
  // An address with credentials, a query or a fragment is more than its origin and path.
  if (url?.href.startsWith(feedUrl) && url.href === url.origin + url.pathname) return url.href
  throw new DesktopError('UNTRUSTED_UPDATE', '更新文件地址不在受信通道内。')
}
