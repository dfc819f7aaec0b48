export type Language = 'zh-CN' | 'en-US'

/** The language of a first start, and the one that fills gaps in the other. */
export const defaultLanguage: Language = 'zh-CN'

export type LanguageStorage = Pick<Storage, 'getItem' | 'setItem'>

const storageKey = 'vrd.interfaceLanguage'

export function languageOf(code: string): Language {
  return code.startsWith('en') ? 'en-US' : 'zh-CN'
}

export function readStoredLanguage(storage: LanguageStorage | undefined): Language {
  return languageOf(storage?.getItem(storageKey) ?? defaultLanguage)
}

export function storeLanguage(storage: LanguageStorage | undefined, language: Language): void {
  try {
    storage?.setItem(storageKey, language)
  } catch {
    // A full storage costs only the memory of the choice; the switch itself should still happen.
  }
}
