/*
 * Looks up interface texts by key and keeps the current language. `setLanguage` changes the
 * language, stores it and then tells the subscribers, while translators are bound to the language
 * they were made for and do not follow a switch.
 */
import { Emitter, type Unsubscribe } from '../../lib/pure/emitter.ts'
import {
  defaultLanguage,
  type Language,
  type LanguageStorage,
  languageOf,
  readStoredLanguage,
  storeLanguage,
} from './language.ts'
import type { MessageTree, MessageValues } from './message-types.ts'
import { messageTables, type Namespace, type Translate } from './namespaces.ts'

/** The texts of both languages, and which language is shown. */
export class MessageCatalogue {
  private readonly events = new Emitter<{ language: [] }>()
  private current: Language

  constructor(private readonly storage: LanguageStorage | undefined) {
    this.current = readStoredLanguage(storage)
  }

  /**
   * An arrow function, like `subscribe`, so both can be passed on without their object.
   */
  readonly language = (): Language => this.current

  readonly subscribe = (listener: () => void): Unsubscribe => this.events.on('language', listener)

  setLanguage(code: string): void {
    this.current = languageOf(code)
    storeLanguage(this.storage, this.current)
    this.events.emit('language')
  }

  translator<Name extends Namespace>(namespace: Name, language: Language): Translate<Name> {
    return (key: string, ...[values]: MessageValues[]) => {
      const colon = key.indexOf(':')
      // Without a colon the index is -1, so the slice keeps the whole key.
      const path = key.slice(colon + 1)
      const segments = [colon < 0 ? namespace : key.slice(0, colon), ...path.split('.')]
      // A text missing in this language is taken from the default one, and failing that the path
      // itself is shown.
      const text = findText(messageTables[language], segments) ?? findText(messageTables[defaultLanguage], segments)
      return text === undefined ? path : fillIn(text, values ?? {})
    }
  }
}

function findText(tables: MessageTree, segments: string[]): string | undefined {
  let node: unknown = tables
  for (const segment of segments) {
    if (typeof node !== 'object' || node === null) return undefined
    // Works on lists too, where the segment `6` is an index.
    node = Reflect.get(node, segment)
  }
  return typeof node === 'string' ? node : undefined
}

/** One pass, so that a value which looks like a placeholder stays as the user wrote it. */
function fillIn(text: string, values: MessageValues): string {
  // A function as replacement keeps `$&` in a value literal. A missing value leaves its
  // placeholder, while 0 is inserted.
  return text.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) => String(values[name] ?? placeholder))
}
