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
import { builtInTables, laterTables, type Namespace, type Tables, type Translate } from './namespaces.ts'

const loaders: Partial<Record<Namespace, () => Promise<Tables>>> = laterTables

/** The texts of both languages, and which language is shown. */
export class MessageCatalogue {
  private readonly events = new Emitter<{ language: [] }>()
  private readonly tables = new Map<string, Tables>(Object.entries(builtInTables))
  private readonly loads = new Map<Namespace, Promise<void>>()
  private current: Language

  constructor(private readonly storage: LanguageStorage | undefined) {
    this.current = readStoredLanguage(storage)
  }

  readonly language = (): Language => this.current

  readonly subscribe = (listener: () => void): Unsubscribe => this.events.on('language', listener)

  setLanguage(code: string): void {
    this.current = languageOf(code)
    storeLanguage(this.storage, this.current)
    this.events.emit('language')
  }

  has(namespace: Namespace): boolean {
    return this.tables.has(namespace)
  }

  /** Answers with the same promise every time, which a suspended view depends on. */
  load(namespace: Namespace): Promise<void> {
    const load = this.loads.get(namespace) ?? this.fetchTables(namespace)
    this.loads.set(namespace, load)
    return load
  }

  translator<Name extends Namespace>(namespace: Name, language: Language): Translate<Name> {
    return (key: string, ...[values]: MessageValues[]) => {
      const colon = key.indexOf(':')
      const tables = this.tables.get(colon < 0 ? namespace : key.slice(0, colon))
      const path = key.slice(colon + 1)
      const text = findText(tables?.[language], path) ?? findText(tables?.[defaultLanguage], path)
      return text === undefined ? path : fillIn(text, values ?? {})
    }
  }

  private async fetchTables(namespace: Namespace): Promise<void> {
    const tables = await loaders[namespace]?.()
    if (tables) this.tables.set(namespace, tables)
  }
}

function findText(table: MessageTree | undefined, path: string): string | undefined {
  let node: unknown = table
  for (const segment of path.split('.')) {
    if (typeof node !== 'object' || node === null) return undefined
    node = Reflect.get(node, segment)
  }
  return typeof node === 'string' ? node : undefined
}

/** One pass, so that a value which looks like a placeholder stays as the user wrote it. */
function fillIn(text: string, values: MessageValues): string {
  return text.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) => String(values[name] ?? placeholder))
}
