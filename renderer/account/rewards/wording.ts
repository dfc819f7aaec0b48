import { type Language, useMessages } from '../../i18n/index.ts'

/** Stores keep both languages, and the view chooses. */
export type Bilingual = readonly [chinese: string, english: string]

export interface Wording {
  language: Language
  say(...text: Bilingual): string
  time(isoTime: string): string
}

export function useWording(): Wording {
  const { language } = useMessages('shell')
  return {
    language,
    say: (chinese, english) => (language.startsWith('zh') ? chinese : english),
    time: isoTime => localTime(isoTime, language),
  }
}

/** Without a language, in the system's own form. */
export function localTime(isoTime: string, language?: Language): string {
  const ms = Date.parse(isoTime)
  return Number.isNaN(ms) ? '—' : new Date(ms).toLocaleString(language)
}
