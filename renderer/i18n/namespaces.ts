import * as english from './en-US/index.ts'
import type { Language } from './language.ts'
import type { MessageTree, PathOf, TextAt, ValuesFor } from './message-types.ts'
import * as chinese from './zh-CN/index.ts'

export const messageNamespaces = [
  'researchBrowser',
  'common',
  'shell',
  'agent',
  'auth',
  'settings',
  'assets',
  'sandbox',
  'literature',
  'fileWorkbench',
  'collaboration',
] as const

export type Namespace = (typeof messageNamespaces)[number]

/**
 * Views read `shell`, `auth`, `collaboration`, the citations of `agent` and two texts of `researchBrowser`. All others
 * carry their texts inline, in Chinese, so that a change of the other tables shows nowhere.
 */
export const messageTables: Record<Language, Record<Namespace, MessageTree>> = { 'zh-CN': chinese, 'en-US': english }

/** The Chinese tables are the source: keys and placeholders are typed from them. */
type Source = typeof chinese

type PrefixedKey = { [Name in Namespace]: `${Name}:${PathOf<Source[Name]>}` }[Namespace]

export type MessageKey<Name extends Namespace> = PathOf<Source[Name]> | PrefixedKey

type TextOf<Name extends Namespace, Key> = Key extends `${infer Other extends Namespace}:${infer Path}`
  ? TextAt<Source[Other], Path>
  : TextAt<Source[Name], Key>

export type Translate<Name extends Namespace> = {
  [Each in Namespace]: <Key extends MessageKey<Each>>(key: Key, ...values: ValuesFor<TextOf<Each, Key>>) => string
}[Name]
