import { DesktopError } from '../../../common/errors/index.ts'
import type { UpdateChannel } from '../../../common/updates/index.ts'

export interface UpdateTarget {
  platform: string
  arch: string
}

export interface FeedAddress extends UpdateTarget {
  /** An origin. */
  updateHost: string
  channel: UpdateChannel
}

interface TargetFacts {
  folder: string
  /** The same in every channel. */
  feedFile: string
  installerSuffix: string
  /** The oldest stable version that can read today's local data. Without one there is no way back to stable. */
  minimumStableVersion?: string
}

const mac = { folder: 'mac', feedFile: 'beta-mac.yml', installerSuffix: '.dmg' }

const targets: Record<string, TargetFacts> = {
  'darwin-arm64': { ...mac, minimumStableVersion: '0.1.0-beta.27.6' },
  'darwin-x64': mac,
  'win32-x64': { folder: 'win', feedFile: 'beta.yml', installerSuffix: '.exe', minimumStableVersion: '0.1.0-beta.27' },
  'linux-x64': {
    folder: 'linux',
    feedFile: 'beta-linux.yml',
    installerSuffix: '.tar.gz',
    minimumStableVersion: '0.1.0',
  },
}

export function factsOf({ platform, arch }: UpdateTarget): TargetFacts {
  const facts = targets[`${platform}-${arch}`]
  if (!facts) throw new DesktopError('PLATFORM_UNSUPPORTED', '当前系统尚未提供更新通道。')
  return facts
}

/** The folder that holds the feed, and outside of which no installer may lie. */
export function buildFeedUrl(address: FeedAddress): string {
  const { updateHost, channel, arch } = address
  const channelPart = channel === 'internal' ? 'vltest/channels/internal' : `channels/${channel}`
  return new URL(`/updates/vrd/${channelPart}/${factsOf(address).folder}/${arch}/`, updateHost).href
}
