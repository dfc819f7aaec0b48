import type { TrustedKeys } from '../../common/build.ts'

/** The system that components are installed for. */
export interface Target {
  platform: string
  arch: string
}

/** What decides whether a published component is taken. */
export interface Trust extends Target {
  keys: TrustedKeys
  /** The origin of the download service. */
  downloadHost: string
}

export const targetName = ({ platform, arch }: Target): string => `${platform}-${arch}`

export function isSupported(target: Target): boolean {
  return ['darwin-arm64', 'win32-x64', 'linux-x64'].includes(targetName(target))
}

export const sha256Pattern = /^[0-9a-f]{64}$/
