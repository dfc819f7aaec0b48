import type { UpdateChannel } from './updates/update-state.ts'

export type Edition = 'standard' | 'enterprise'

export interface ServiceEnvironment {
  readonly environment: string
  /** Scheme and host of the maker's services. It is hashed into account keys, so it must not change between runs. */
  readonly origin: string
}

/** Public keys in PEM form, by their ids. */
export type TrustedKeys = Readonly<Record<string, string>>

export interface DevelopmentProfile {
  /** Shown in the window's title. */
  readonly profile: string
  /** The folder of the development storage key. */
  readonly data: string
  /** Whether model traffic goes through the account's gateway. */
  readonly accountModel: boolean
}

/** What a build may set; what it leaves out is as in the shipped application. */
interface BuildVariant {
  edition?: Edition
  packaged?: boolean
  serviceEnvironment?: ServiceEnvironment
  /** The origin of the update feed and the download page, where it isn't that of the services. */
  updateHost?: string
  /** Where updates come from until the user chooses. An internal build never leaves its channel. */
  channel?: UpdateChannel | 'beta'
  /** The keys whose signature makes an update or a component trusted. */
  trustedUpdateKeys?: TrustedKeys
  /** Where R looks for packages, in place of the address that the science environment was packed with. */
  cranMirror?: string
  /** The web search engine of the browser's address bar. */
  searchHost?: string
  /** Under which the object storage has its buckets. */
  storageDomain?: string
  /** The web hosts to which an announcement's button may lead. */
  announcementLinkHosts?: readonly string[]
  qa?: ServiceEnvironment
  test?: { readonly name: string }
  development?: DevelopmentProfile
}

// The build replaces this name by a literal.
declare const BUILD_VARIANT: BuildVariant
const variant = BUILD_VARIANT

export const buildEdition: Edition = variant.edition ?? 'standard'
export const isEnterpriseEdition = buildEdition === 'enterprise'
export const isPackaged = variant.packaged ?? false
export const updateHost = variant.updateHost ?? null
export const packagedChannel = variant.channel ?? 'stable'
export const trustedUpdateKeys = variant.trustedUpdateKeys ?? {}
export const cranMirror = variant.cranMirror ?? null
export const searchHost = variant.searchHost ?? 'www.bing.com'
export const storageDomain = variant.storageDomain ?? 'storage.localhost'
export const qaBuildConfig = variant.qa ?? null
export const testBuildConfig = variant.test ?? null
export const developmentProfile = variant.development ?? null
/** Whether this instance reads the maker's notices and sends diagnostics. */
export const sendsReports = !isEnterpriseEdition && developmentProfile?.accountModel !== false
export const announcementLinkHosts = variant.announcementLinkHosts ?? []

export const serviceEnvironment: ServiceEnvironment = Object.freeze(
  variant.serviceEnvironment ?? { environment: 'develop', origin: 'http://127.0.0.1:47820' },
)
