/*
 * Holds the Chinese and the English table of each namespace against each other. Both trees are
 * flattened to pairs of dot path and text, and the checks then compare paths and placeholders and
 * look for texts that are empty, malformed or left in Chinese.
 */
import { describe, expect, test } from 'vitest'
import type { Language } from './language.ts'
import type { MessageTree } from './message-types.ts'
import { messageNamespaces, messageTables, type Namespace } from './namespaces.ts'

/**
 * Arrays are walked like objects, with their indexes as segments: `{ a: ['x', 'y'] }` gives `a.0`
 * and `a.1`.
 */
function flatten(tree: MessageTree, path: string[] = []): [path: string, text: string][] {
  if (typeof tree === 'string') return [[path.join('.'), tree]]
  return Object.entries(tree).flatMap(([segment, branch]) => flatten(branch, [...path, segment]))
}

const textsOf = (namespace: Namespace, language: Language) => flatten(messageTables[language][namespace])
/**
 * Sorted, since the two languages may need the same placeholders in a different order.
 */
const placeholdersOf = (text: string) => (text.match(/\{\{\w+\}\}/g) ?? []).sort()

describe.each(messageNamespaces)('%s', namespace => {
  const chinese = textsOf(namespace, 'zh-CN')
  const english = textsOf(namespace, 'en-US')

  test('has all its texts in both languages, with the same placeholders', () => {
    const outline = (texts: typeof chinese) =>
      Object.fromEntries(texts.map(([path, text]) => [path, placeholdersOf(text)]))
    // Two empty tables would pass the comparison below.
    expect(chinese).not.toEqual([])
    expect(outline(english)).toEqual(outline(chinese))
  })

  test('has no empty text, no broken placeholder and none twice', () => {
    const broken = [...chinese, ...english].filter(([, text]) => {
      const placeholders = placeholdersOf(text)
      // Well-formed placeholders are cut out first, so that a brace left over, as in `{{count}`,
      // belongs to a broken one.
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
