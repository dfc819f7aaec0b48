import { hostname } from 'node:os'
import { join } from 'node:path'
import type { DesktopCore } from '../core/index.ts'
import { DeviceIdentity } from './device/device-identity.ts'

export function startDevice({ paths }: Pick<DesktopCore, 'paths'>) {
  return { deviceIdentity: new DeviceIdentity(join(paths.userData, 'device-identity.json'), hostname()) }
}
