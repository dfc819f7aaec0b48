import { HttpRefusal } from '../http/http-refusal.ts'
import { newHexId } from '../store/tokens.ts'
import { Labels } from './labels.ts'
import { PaperFiles, type PaperFilesDependencies } from './paper-files.ts'

export interface PaperFields {
  title: string
  authors: string[]
  year: number | null
  journal: string
  abstract: string
  doi: string
  pmid: string
  pmcid: string
  arxiv_id: string
}

interface PaperQuery {
  keyword?: string
  collection_id?: string
  tag_id?: string
  favorite_only: boolean
  page: number
}

interface Row {
  id: string
  fields: string
  is_favorite: number
  reading_state: string | null
}

interface Note {
  content_text: string
  version: number
}

const pageSize = 50

const hasLabel = (value: string) =>
  `(${value} IS NULL OR id IN (SELECT paper_id FROM paper_labels WHERE label_id = ${value}))`
const matchingPapers = `
  FROM papers WHERE account_id = ?1 AND is_favorite >= ?2 AND ${hasLabel('?3')} AND ${hasLabel('?4')}
    AND instr(lower(concat_ws(char(10), fields ->> 'title', fields ->> 'journal', fields ->> 'doi')), lower(?5))`

/** An account's bibliography. Methods that take only a paper's id trust that `requireOwn` has passed. */
export class Papers {
  readonly labels: Labels
  readonly files: PaperFiles

  constructor(private readonly dependencies: PaperFilesDependencies) {
    this.labels = new Labels(dependencies)
    this.files = new PaperFiles(dependencies)
  }

  /** The newest first. */
  page(accountId: number, { keyword = '', collection_id, tag_id, favorite_only, page }: PaperQuery) {
    const { database } = this.dependencies
    const values = [accountId, Number(favorite_only), collection_id ?? null, tag_id ?? null, keyword]
    const sql = `SELECT id ${matchingPapers} ORDER BY rowid DESC LIMIT ${pageSize} OFFSET ?6`
    const items = database.all<{ id: string }>(sql, ...values, (page - 1) * pageSize).map(({ id }) => this.read(id))
    return { items, total: database.figure(`SELECT count(*) ${matchingPapers}`, ...values) }
  }

  create(accountId: number, fields: PaperFields): string {
    const id = newHexId()
    const sql = 'INSERT INTO papers (id, account_id, fields) VALUES (?, ?, ?)'
    this.dependencies.database.run(sql, id, accountId, JSON.stringify(fields))
    return id
  }

  requireOwn(accountId: number, id: string): string {
    if (this.dependencies.database.find('SELECT 1 FROM papers WHERE account_id = ? AND id = ?', accountId, id))
      return id
    throw notFound()
  }

  read(id: string) {
    const row = this.dependencies.database.find<Row>('SELECT * FROM papers WHERE id = ?', id)
    if (!row) throw notFound()
    return {
      id,
      ...(JSON.parse(row.fields) as PaperFields),
      is_favorite: row.is_favorite === 1,
      reading_state: row.reading_state ? JSON.parse(row.reading_state) : { reading_status: 'unread', page_idx: 0 },
      collections: this.labels.ofPaper(id, 'collections'),
      tags: this.labels.ofPaper(id, 'tags'),
      files: this.files.list(id),
    }
  }

  edit(id: string, fields: PaperFields): void {
    this.dependencies.database.run('UPDATE papers SET fields = ? WHERE id = ?', JSON.stringify(fields), id)
  }

  delete(id: string): void {
    this.dependencies.database.run('DELETE FROM papers WHERE id = ?', id)
  }

  setFavorite(id: string, isFavorite: boolean): void {
    this.dependencies.database.run('UPDATE papers SET is_favorite = ? WHERE id = ?', Number(isFavorite), id)
  }

  setReadingState(id: string, state: { reading_status: string; page_idx: number; zoom: number }): void {
    this.dependencies.database.run('UPDATE papers SET reading_state = ? WHERE id = ?', JSON.stringify(state), id)
  }

  note(id: string): Note | undefined {
    return this.dependencies.database.find(
      'SELECT note AS content_text, note_version AS version FROM papers WHERE id = ?',
      id,
    )
  }

  saveNote(id: string, { content_text, version }: Note): Note {
    const sql = 'UPDATE papers SET note = ?, note_version = note_version + 1 WHERE id = ? AND note_version = ?'
    if (this.dependencies.database.run(sql, content_text, id, version)) return { content_text, version: version + 1 }
    throw new HttpRefusal(409, 'LITERATURE_NOTE_CONFLICT', '笔记已在别处更新。')
  }
}

function notFound(): HttpRefusal {
  return new HttpRefusal(404, 'LITERATURE_NOT_FOUND', '此文献不存在。')
}
