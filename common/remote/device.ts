import { invalidInput } from '../errors/index.ts'
import type { GrantScope } from './scope.ts'

export const maxDeviceNameLength = 40

export interface DeviceIdentityRecord {
  /** Of this installation, whoever is signed in. */
  id: string
  name: string
  /** A rename names the one that it saw. */
  revision: number
}

export type DeviceStatus = 'sign-in-required' | 'disabled' | 'connecting' | 'online' | 'offline'

export interface DeviceState {
  identity: DeviceIdentityRecord
  /** Whether the account's phone may use this computer. */
  enabled: boolean
  /** The folder of a grant that was made for one. */
  workspace?: string
  scope: GrantScope
  status: DeviceStatus
  message?: string
}

export type DeviceRequest =
  | { kind: 'rename'; name: string; revision: number }
  | { kind: 'disable' | 'authorize-projects' | 'authorize-workspace' }

/** How the cloud plans service knows this computer. */
export interface PlanIdentity {
  node_id: string
  host_token: string
  installation_id: string
}

/** Returns the name as it is stored. */
export function validateDeviceName(value: unknown): string {
  if (typeof value !== 'string') throw invalidInput('请填写本机标识。')
  const name = value.trim().normalize('NFC')
  if (!name || [...name].length > maxDeviceNameLength || /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/u.test(name)) {
    throw invalidInput('本机标识须为 1–40 个字符，不能包含换行或隐藏控制字符。')
  }
  return name
}
