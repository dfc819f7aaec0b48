/*
 * Keeps each channel's current release as a folder with one archive and a signed feed that
 * describes it. Publishing copies the archive in, then replaces the feed, then clears away what
 * the feed no longer names. Looking a release up parses that feed from disk again, so nothing is
 * cached and a change by another process is seen. The feed is thus the sole record of what is
 * published.
 */
import { createHash } from 'node:crypto'
import { createReadStream, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { copyFile, mkdir, rename, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { parse, stringify } from 'yaml'
import type { ReleaseKey } from '../downloads/release-key.ts'
import { dayMs, isoTime } from '../store/durations.ts'

export const channels = ['stable', 'latest', 'beta', 'internal'] as const
export type Channel = (typeof channels)[number]

/**
 * The same name in every channel, since the folder tells the channels apart.
 */
export const feedFile = 'beta-linux.yml'

interface NewRelease {
  version: string
  channel: Channel
  /** The path of the archive, which is copied. */
  archive: string
  notes?: string
}

export interface Release {
  version: string
  /** The archive's name, beside the feed. */
  file: string
  size: number
  sha512: string
}

interface ReleaseDependencies {
  dataFolder: string
  releaseKey: ReleaseKey
  now(): number
}

/**
 * How long a signed feed is valid, counted from its publication.
 */
const lifetimeMs = 90 * dayMs

/** One release for each channel. They are plain files, so `npm run release` works whether or not the services run. */
export class Releases {
  constructor(private readonly dependencies: ReleaseDependencies) {}

  async publish({ version, channel, archive, notes = `Virelo Desktop ${version}` }: NewRelease): Promise<void> {
    const folder = this.folderOf(channel)
    const file = `virelo-desktop-${version}-linux-x64.tar.gz`
    // The draft lies in the channel's own folder, so each rename stays within one file system and
    // replaces its target in one step.
    const draft = join(folder, '.draft')
    await mkdir(folder, { recursive: true, mode: 0o700 })
    await copyFile(archive, draft)
    // Digest and size are taken from the copy and not from the source, so they describe the bytes
    // that will be served even if the source changes meanwhile.
    const files = [{ url: file, sha512: await digestOf(draft), size: (await stat(draft)).size }]
    await rename(draft, join(folder, file))

    // The feed comes last and whole, so that it never names an archive that isn't there.
    await writeFile(draft, stringify({ version, files, signed: this.sign({ channel, version, notes, files }) }))
    await rename(draft, join(folder, feedFile))
    // Only now does the feed name the new archive, so the earlier one can go. This also removes a
    // draft left by an interrupted run.
    for (const name of readdirSync(folder)) {
      if (name !== file && name !== feedFile) rmSync(join(folder, name))
    }
  }

  withdraw(channel: Channel): void {
    // `force` makes withdrawing a channel without a release do nothing instead of throwing.
    rmSync(this.folderOf(channel), { recursive: true, force: true })
  }

  findFeed(channel: Channel): string | undefined {
    const path = join(this.folderOf(channel), feedFile)
    return existsSync(path) ? readFileSync(path, 'utf8') : undefined
  }

  find(channel: Channel): Release | undefined {
    const feed = this.findFeed(channel)
    if (!feed) return undefined
    const { version, files } = parse(feed)
    // `publish` writes exactly one file into the list, so the first entry is the release.
    const [{ url, size, sha512 }] = files
    return { version, file: url, size, sha512 }
  }

  folderOf(channel: Channel): string {
    return join(this.dependencies.dataFolder, 'releases', channel)
  }

  /**
   * The order of the spread matters: a release could override `minimumVersion` and the other
   * values above it, but not the two times below it.
   */
  private sign(release: object) {
    const now = this.dependencies.now()
    return this.dependencies.releaseKey.sign({
      schema: 1,
      appId: 'bio.morvane.virelo.desktop',
      platform: 'linux',
      arch: 'x64',
      minimumVersion: '0.0.0',
      ...release,
      publishedAt: isoTime(now),
      expiresAt: isoTime(now + lifetimeMs),
    })
  }
}

/**
 * Gives `/updates/vrd/channels/stable/linux/x64` for `stable` and
 * `/updates/vrd/vltest/channels/internal/linux/x64` for `internal`. Both the routes and the page's
 * link use it, so they can't drift apart.
 */
export function feedFolderPath(channel: Channel): `/${string}` {
  return `/updates/vrd/${channel === 'internal' ? 'vltest/' : ''}channels/${channel}/linux/x64`
}

/**
 * Streams the file, so a large archive needn't fit in memory.
 */
async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha512')
  await pipeline(createReadStream(path), hash)
  return hash.digest('base64')
}
