/*
 * Fetches the feed of the reader's channel, bounded in size, and hands its text to the parser
 * along with the folder's address, against which installers are checked.
 */
import { DesktopError } from '../../../common/errors/index.ts'
import { fetchWithoutRedirects } from '../../../lib/fetch-without-redirects.ts'
import { readBounded, TooLargeError } from '../../../lib/files/read-bounded.ts'
import type { Clock } from '../../../lib/pure/clock.ts'
import { buildFeedUrl, factsOf } from './feed-address.ts'
import type { FeedReader, UpdateRelease } from './update-release.ts'

const feedLimitBytes = 262_144

/** `empty`: the channel has no release. Nothing: it has one, which isn't for this version. */
export async function readFeed(
  reader: FeedReader,
  clock: Clock,
  signal: AbortSignal,
): Promise<UpdateRelease | 'empty' | undefined> {
  const feedUrl = buildFeedUrl(reader)
  const headers = { 'cache-control': 'no-cache' }
  const text = await readText(await fetchWithoutRedirects(feedUrl + factsOf(reader).feedFile, { signal, headers }))
  if (text === undefined) return 'empty'
  // Loaded only when there is a feed to parse, so an empty channel doesn't need the parser.
  const { parseReleaseFeed } = await import('./release-feed.ts')
  return parseReleaseFeed(text, feedUrl, reader, clock.now())
}

async function readText({ status, ok, headers, body }: Response): Promise<string | undefined> {
  if (status === 404) return undefined
  if (!ok) throw new DesktopError('UPDATE_HTTP', '更新服务暂不可用，请稍后重试。')
  // Spares the reading when the header already admits too much. A missing header counts as 0 and
  // passes, so `readBounded` still has to enforce the limit.
  if (Number(headers.get('content-length')) > feedLimitBytes) throw tooLarge()
  if (!body) throw new DesktopError('INVALID_FEED', '更新信息为空。')
  try {
    return (await readBounded(body, feedLimitBytes)).toString()
  } catch (error) {
    // Gives both ways of being too large the same error; other failures pass unchanged.
    throw error instanceof TooLargeError ? tooLarge() : error
  }
}

const tooLarge = () => new DesktopError('INVALID_FEED', '更新信息过大。')
