import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256Hex } from '../../../lib/sha256.ts'
import { unlessMissing } from '../../../lib/system-error.ts'
import { legacyOrigin } from '../http/service-origin.ts'

/** Every key under which some version of the application may have kept this account's folders. */
export interface LocalAccountIdentity {
  canonical: string
  legacyCandidates: string[]
  httpsCandidates: string[]
  /** The key of an account that has no folders yet. */
  legacy: string
}

export function normalizeAccountPhone(phone: string): string {
  const compact = phone.replace(/[\s()-]/g, '')
  const mainland = /^(?:(?:\+|00)?86)?(1[3-9]\d{9})$/.exec(compact)
  if (mainland) return `cn:${mainland[1]}`
  const international = /^\+?(\d{7,16})$/.exec(compact.replace(/^00/, '+'))
  if (!international) throw new Error('Invalid account phone')
  return `global:${international[1]}`
}

export function deriveAccountIdentity(phone: string, origin: string): LocalAccountIdentity {
  const phoneKey = normalizeAccountPhone(phone)
  const variants = phoneVariants(phone, phoneKey)
  const keyOf = (from: string, variant: string) => sha256Hex(`${from}\n${variant}`)
  return {
    canonical: sha256Hex(`vrd-account-phone-v1\n${phoneKey}`),
    legacyCandidates: variants.map(variant => keyOf(legacyOrigin(origin), variant)),
    httpsCandidates: variants.map(variant => keyOf(origin, variant)),
    legacy: keyOf(legacyOrigin(origin), variants[0] ?? phone),
  }
}

export function isKnownAccountIdentity(identity: LocalAccountIdentity, key: string): boolean {
  return candidatesOf(identity).includes(key)
}

/** An account keeps the folders of whichever form of key it already has. */
export async function findAccountDirectory(
  accountsFolder: string,
  identity: LocalAccountIdentity,
  settingsFolder?: string,
): Promise<string> {
  for (const key of candidatesOf(identity)) {
    if (!/^[a-f0-9]{64}$/.test(key)) throw new Error('Invalid local account identity')
    const home = await unlessMissing(stat(join(accountsFolder, key)))
    if (home?.isDirectory()) return key
    if (settingsFolder && (await hasSettings(settingsFolder, key))) return key
  }
  return identity.legacy
}

function phoneVariants(phone: string, phoneKey: string): string[] {
  if (!phoneKey.startsWith('cn:')) return [phone]
  const digits = phoneKey.slice('cn:'.length)
  return [...new Set([digits, `+86${digits}`, `0086${digits}`, `86${digits}`, phone])]
}

function candidatesOf({ legacyCandidates, httpsCandidates, canonical }: LocalAccountIdentity): string[] {
  return [...legacyCandidates, ...httpsCandidates, canonical]
}

async function hasSettings(settingsFolder: string, key: string): Promise<boolean> {
  const settings = await unlessMissing(stat(join(settingsFolder, sha256Hex(key), 'settings.encrypted')))
  return settings?.isFile() ?? false
}
