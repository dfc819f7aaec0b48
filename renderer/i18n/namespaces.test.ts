import { describe, expect, test } from 'vitest'
import type { Language } from './language.ts'
import type { MessageTree } from './message-types.ts'
import { messageNamespaces, messageTables, type Namespace } from './namespaces.ts'

function flatten(tree: MessageTree, path: string[] = []): [path: string, text: string][] {
  if (typeof tree === 'string') return [[path.join('.'), tree]]
  return Object.entries(tree).flatMap(([segment, branch]) => flatten(branch, [...path, segment]))
}

const textsOf = (namespace: Namespace, language: Language) => flatten(messageTables[language][namespace])
const placeholdersOf = (text: string) => (text.match(/\{\{\w+\}\}/g) ?? []).sort()

const textCounts: Record<Namespace, number> = {
  researchBrowser: 23,
  common: 20,
  shell: 63,
  agent: 426,
  auth: 64,
  settings: 126,
  assets: 69,
  sandbox: 318,
  literature: 537,
  fileWorkbench: 220,
  collaboration: 252,
}

describe.each(messageNamespaces)('%s', namespace => {
  const chinese = textsOf(namespace, 'zh-CN')
  const english = textsOf(namespace, 'en-US')

  test('has all its texts in both languages, with the same placeholders', () => {
    const outline = (texts: typeof chinese) =>
      Object.fromEntries(texts.map(([path, text]) => [path, placeholdersOf(text)]))
    expect(chinese).toHaveLength(textCounts[namespace])
    expect(outline(english)).toEqual(outline(chinese))
  })

  test('has no empty text, no broken placeholder and none twice', () => {
    const broken = [...chinese, ...english].filter(([, text]) => {
      const placeholders = placeholdersOf(text)
      const hasStrayBrace = /[{}]/.test(text.replace(/\{\{\w+\}\}/g, ''))
      return text.trim() === '' || hasStrayBrace || new Set(placeholders).size < placeholders.length
    })
    expect(broken).toEqual([])
  })

  test('leaves no Chinese in English, except to name that language', () => {
    const untranslated = english.filter(([path, text]) => /\p{Script=Han}/u.test(text) && !path.startsWith('language.'))
    expect(untranslated).toEqual([])
  })
})

test('the catalogue as a whole has the agreed shape', () => {
  const all = (language: Language) => messageNamespaces.flatMap(namespace => textsOf(namespace, language))
  const [chinese, english] = [all('zh-CN'), all('en-US')]
  // The one list counts as one key.
  const keys = chinese.map(([path]) => path.replace(/\.0$/, '')).filter(path => !/\.\d$/.test(path))
  const keysOfDepth = (depth: number) => keys.filter(path => path.split('.').length === depth).length
  const placeholders = chinese.map(([, text]) => placeholdersOf(text))

  expect([1, 2, 3, 4].map(keysOfDepth)).toEqual([111, 1357, 596, 48])
  expect(placeholders.filter(names => names.length > 0)).toHaveLength(182)
  expect(new Set(placeholders.flat()).size).toBe(61)
  expect(chinese.filter(([, text], index) => text === english[index]?.[1])).toHaveLength(32)
})
