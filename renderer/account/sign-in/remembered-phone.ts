/*
 * Remembers in the local storage whether to keep the phone number, and the number itself.
 */
import { storeLocally } from '../../base/index.ts'

const enabledKey = 'vir_remember_phone_enabled'
const phoneKey = 'vir_remember_phone'

export function remembersPhone(): boolean {
  // Anything but `0` means yes, including no choice made yet.
  return localStorage.getItem(enabledKey) !== '0'
}

export function rememberedPhone(): string {
  return localStorage.getItem(phoneKey) ?? ''
}

export function storePhoneChoice(remember: boolean, phone: string): void {
  storeLocally(enabledKey, remember ? '1' : '0')
  storeLocally(phoneKey, remember ? phone : undefined)
}
