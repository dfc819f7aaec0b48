import { auth as authEnglish } from './en-US/auth.ts'
import { common as commonEnglish } from './en-US/common.ts'
import { shell as shellEnglish } from './en-US/shell.ts'
import type { Language } from './language.ts'
import type { MessageTree, PathOf, TextAt, ValuesFor } from './message-types.ts'
import { auth } from './zh-CN/auth.ts'
import { common } from './zh-CN/common.ts'
import { shell } from './zh-CN/shell.ts'

export const messageNamespaces = ['common', 'shell', 'auth', 'settings'] as const

export type Namespace = (typeof messageNamespaces)[number]
export type Tables = Record<Language, MessageTree>

/** What the first page reads. These are part of its script, so any view may reach them with a prefix. */
export const builtInTables = {
  common: { 'zh-CN': common, 'en-US': commonEnglish },
  shell: { 'zh-CN': shell, 'en-US': shellEnglish },
  auth: { 'zh-CN': auth, 'en-US': authEnglish },
}

async function both<Name extends string, Tree extends MessageTree>(
  name: Name,
  chinese: Promise<Record<Name, Tree>>,
  english: Promise<Record<Name, MessageTree>>,
) {
  const [source, translation] = await Promise.all([chinese, english])
  return { 'zh-CN': source[name], 'en-US': translation[name] }
}

/** The rest arrives when a view first asks, both languages at once, so that a switch never waits. */
export const laterTables = {
  settings: () => both('settings', import('./zh-CN/settings.ts'), import('./en-US/settings.ts')),
}

type BuiltIn = keyof typeof builtInTables
type Later = keyof typeof laterTables

/** The Chinese tables are the source: keys and placeholders are typed from them. */
type Source = { [Name in BuiltIn]: (typeof builtInTables)[Name]['zh-CN'] } & {
  [Name in Later]: Awaited<ReturnType<(typeof laterTables)[Name]>>['zh-CN']
}

type PrefixedKey<Name extends Namespace> = { [Each in Name]: `${Each}:${PathOf<Source[Each]>}` }[Name]

export type MessageKey<Name extends Namespace> = PathOf<Source[Name]> | PrefixedKey<BuiltIn>

type TextOf<Name extends Namespace, Key> = Key extends `${infer Other extends BuiltIn}:${infer Path}`
  ? TextAt<Source[Other], Path>
  : TextAt<Source[Name], Key>

export type Translate<Name extends Namespace> = {
  [Each in Namespace]: <Key extends MessageKey<Each>>(key: Key, ...values: ValuesFor<TextOf<Each, Key>>) => string
}[Name]
