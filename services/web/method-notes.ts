import type { RecordDependencies } from '../store/record-dependencies.ts'

export interface MethodNote {
  url: string
  title: string
  summary: string
  /** Markdown. */
  content: string
}

export const methodNoteTables = `
  CREATE TABLE method_notes (url TEXT PRIMARY KEY, title TEXT NOT NULL, summary TEXT NOT NULL, content TEXT NOT NULL)`

const words = new Intl.Segmenter('zh', { granularity: 'word' })

/** The shelf that stands in for the web. */
export class MethodNotes {
  constructor(private readonly dependencies: RecordDependencies) {}

  add({ url, title, summary, content }: MethodNote): void {
    this.dependencies.database.run('INSERT INTO method_notes VALUES (?, ?, ?, ?)', url, title, summary, content)
  }

  find(url: string): MethodNote | undefined {
    return this.dependencies.database.find('SELECT * FROM method_notes WHERE url = ?', url)
  }

  /** The notes that hold most of the query's words come first. */
  search(query: string, count: number): MethodNote[] {
    const terms = termsOf(query)
    return this.dependencies.database
      .all<MethodNote>('SELECT * FROM method_notes ORDER BY rowid')
      .map(note => ({ note, score: scoreOf(note, terms) }))
      .filter(({ score }) => score > 0)
      .sort((one, other) => other.score - one.score)
      .slice(0, count)
      .map(({ note }) => note)
  }
}

/** The shelf has one site, one language and no dates, so the operators that narrow by them are dropped. */
function termsOf(query: string): string[] {
  const text = query.toLowerCase().replaceAll(/\b(site|lang|after|before):\S*/g, ' ')
  return [...words.segment(text)]
    .filter(({ isWordLike, segment }) => isWordLike && segment.length > 1)
    .map(({ segment }) => segment)
}

function scoreOf({ title, summary, content }: MethodNote, terms: string[]): number {
  const hitsIn = (text: string) => terms.filter(term => text.toLowerCase().includes(term)).length
  return 2 * hitsIn(title) + hitsIn(`${summary}\n${content}`)
}
