import { auth as authEnglish } from './en-US/auth.ts'
import { common as commonEnglish } from './en-US/common.ts'
import { shell as shellEnglish } from './en-US/shell.ts'
import type { Language } from './language.ts'
import type { MessageTree, PathOf, TextAt, ValuesFor } from './message-types.ts'
import { auth } from './zh-CN/auth.ts'
import { common } from './zh-CN/common.ts'
import { shell } from './zh-CN/shell.ts'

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
  researchBrowser: () =>
    both('researchBrowser', import('./zh-CN/research-browser.ts'), import('./en-US/research-browser.ts')),
  agent: () => both('agent', import('./zh-CN/agent.ts'), import('./en-US/agent.ts')),
  settings: () => both('settings', import('./zh-CN/settings.ts'), import('./en-US/settings.ts')),
  assets: () => both('assets', import('./zh-CN/assets.ts'), import('./en-US/assets.ts')),
  sandbox: () => both('sandbox', import('./zh-CN/sandbox.ts'), import('./en-US/sandbox.ts')),
  literature: () => both('literature', import('./zh-CN/literature.ts'), import('./en-US/literature.ts')),
  fileWorkbench: () => both('fileWorkbench', import('./zh-CN/file-workbench.ts'), import('./en-US/file-workbench.ts')),
  collaboration: () => both('collaboration', import('./zh-CN/collaboration.ts'), import('./en-US/collaboration.ts')),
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
