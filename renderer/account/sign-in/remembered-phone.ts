const enabledKey = 'vir_remember_phone_enabled'
const phoneKey = 'vir_remember_phone'

export function remembersPhone(): boolean {
  return localStorage.getItem(enabledKey) !== '0'
}

export function rememberedPhone(): string {
  return localStorage.getItem(phoneKey) ?? ''
}

export function storePhoneChoice(remember: boolean, phone: string): void {
  try {
    localStorage.removeItem(phoneKey)
    localStorage.setItem(enabledKey, remember ? '1' : '0')
    if (remember) localStorage.setItem(phoneKey, phone)
  } catch {
    // The sign-in has succeeded; a full storage only means typing the number again next time.
  }
}
