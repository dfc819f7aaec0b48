/*
 * Names what the components need in order to start, and derives from it which system, keys and
 * download origin they go by.
 */
import { type ServiceEnvironment, trustedUpdateKeys, updateHost } from '../../common/build.ts'
import type { AccountClient } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { Trust } from './target.ts'

export interface StartDependencies
  extends Pick<DesktopCore, 'shell' | 'paths' | 'shutdown' | 'runningWork' | 'registerHandler'> {
  account: AccountClient
  service: ServiceEnvironment
}

/**
 * `??` falls back to the service's origin only if the build's host is null or undefined.
 */
export function trustOf({ service }: StartDependencies): Trust {
  const { platform, arch } = process
  return { platform, arch, keys: trustedUpdateKeys, downloadHost: updateHost ?? service.origin }
}
