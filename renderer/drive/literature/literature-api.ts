/*
 * Turns calls into requests to the literature service and its answers into typed values. Reads go
 * through `get`, which takes an abort signal and checks the answer against a schema; writes go
 * through `send` or `delete`, and those whose answer is used check it themselves. File contents
 * take their own way, being binary. Each request carries the account revision that `pinned`
 * remembers, so one instance serves one sign-in and a new account needs a new instance.
 */
import * as v from 'valibot'
import { dropMisfits } from '../../../lib/pure/drop-misfits.ts'
import { DesktopRequestClient, signedInRevision } from '../../base/index.ts'
import {
  annotationSchema,
  type Bibliography,
  type LabelKind,
  type LiteratureAnnotation,
  type LiteratureLabel,
  type LiteratureNote,
  type LiteratureRecord,
  labelSchema,
  noteSchema,
  recordSchema,
} from './records.ts'

export type RecordQuery = {
  keyword?: string
  collection_id?: string
  tag_id?: string
  favorite_only: boolean
  page: number
}

type Params = Record<string, string | number | boolean | undefined>

const itemsOf = <Item extends v.GenericSchema>(item: Item) => v.object({ items: v.array(item) })
/**
 * `total` counts the matches on every page, not the items of this one; the store derives from it
 * whether a next page exists.
 */
const recordPageSchema = v.object({ items: v.array(recordSchema), total: v.number() })
/**
 * The cursor may be null or left out. It is what a caller passes as `before` to get the following
 * page.
 */
const driveFilesSchema = v.object({
  items: v.array(v.object({ id: v.string(), name: v.string() })),
  next_cursor: v.nullish(v.string()),
})

export type DriveFiles = v.InferOutput<typeof driveFilesSchema>

/** The longest that the main process grants a read. It refuses a request that asks for more. */
const fileTimeoutMs = 60_000

/**
 * Segments are encoded one by one, so an id can't add a path level: pathOf('a/b', 'note') gives
 * /v1/literature/a%2Fb/note. Without segments it is the list's own route.
 */
const pathOf = (...segments: string[]) => ['/v1/literature', ...segments.map(encodeURIComponent)].join('/')

/** The literature service's routes. All requests belong to the account that was signed in at the first. */
export class LiteratureApi {
  private revision?: number

  async records(query: RecordQuery, signal: AbortSignal): Promise<{ items: LiteratureRecord[]; total: number }> {
    return this.get(recordPageSchema, pathOf(), signal, query)
  }

  async labels(kind: LabelKind, signal: AbortSignal): Promise<LiteratureLabel[]> {
    return (await this.get(itemsOf(labelSchema), pathOf(kind), signal)).items
  }

  async createLabel(kind: LabelKind, name: string): Promise<void> {
    await this.send('post', pathOf(kind), { name })
  }

  deleteLabel(kind: LabelKind, labelId: string): Promise<void> {
    return this.delete(pathOf(kind, labelId))
  }

  /** Without an id it makes a new record. */
  async saveRecord(recordId: string | undefined, fields: Bibliography): Promise<LiteratureRecord> {
    // Creation posts to `records`, while a change addresses the id directly under the root. Both
    // answer with the record, from which the caller learns a new one's id.
    const saving = recordId
      ? this.send('patch', pathOf(recordId), fields)
      : this.send('post', pathOf('records'), fields)
    return checked(recordSchema, await saving)
  }

  deleteRecord(recordId: string): Promise<void> {
    return this.delete(pathOf(recordId))
  }

  async setFavorite(recordId: string, isFavorite: boolean): Promise<void> {
    // PUT sets the mark and DELETE clears it, so the request states the wanted result and
    // repeating it does no harm.
    const path = pathOf(recordId, 'favorite')
    await (isFavorite ? this.send('put', path) : this.delete(path))
  }

  /** Replaces all collections and tags of the record. */
  async organize({ id, collections, tags }: LiteratureRecord): Promise<void> {
    // A label that is missing from the record is taken off, so the caller has to pass the record
    // as it now stands. Tag t1 and no collections send collection_ids [] and tag_ids ['t1'].
    const idsOf = (labels: LiteratureLabel[]) => labels.map(label => label.id)
    await this.send('put', pathOf(id, 'organization'), { collection_ids: idsOf(collections), tag_ids: idsOf(tags) })
  }

  async driveFiles(text: string, before: string | undefined, signal: AbortSignal): Promise<DriveFiles> {
    // An empty text becomes undefined, which leaves `q` out of the address instead of sending it
    // empty. The same holds for `before` on the first page.
    const query = { recursive: true, kind: 'file', q: text || undefined, limit: 100, before }
    return this.get(driveFilesSchema, '/v1/drive/nodes', signal, query)
  }

  async linkFile(recordId: string, nodeId: string): Promise<LiteratureRecord> {
    return checked(recordSchema, await this.send('post', pathOf(recordId, 'cloud-files'), { node_id: nodeId }))
  }

  unlinkFile(recordId: string, fileId: string): Promise<void> {
    return this.delete(pathOf(recordId, 'cloud-files', fileId))
  }

  async fileContent(recordId: string, fileId: string, signal: AbortSignal): Promise<Blob> {
    // Goes past `get`, since a Blob has no schema to be checked against. `as const` keeps 'blob' a
    // literal type instead of a plain string.
    const options = { ...(await this.pinned()), signal, timeout: fileTimeoutMs, responseType: 'blob' } as const
    return DesktopRequestClient.get(pathOf(recordId, 'files', fileId, 'content'), options)
  }

  async annotations(recordId: string, signal: AbortSignal): Promise<LiteratureAnnotation[]> {
    return (await this.get(itemsOf(annotationSchema), pathOf(recordId, 'annotations'), signal)).items
  }

  async annotate(recordId: string, annotation: Omit<LiteratureAnnotation, 'id'>): Promise<LiteratureAnnotation> {
    return checked(annotationSchema, await this.send('post', pathOf(recordId, 'annotations'), annotation))
  }

  deleteAnnotation(recordId: string, annotationId: string): Promise<void> {
    return this.delete(pathOf(recordId, 'annotations', annotationId))
  }

  async note(recordId: string, signal: AbortSignal): Promise<LiteratureNote> {
    return this.get(noteSchema, pathOf(recordId, 'note'), signal)
  }

  /** `version` is that of the note which this one replaces. */
  async saveNote(recordId: string, note: LiteratureNote): Promise<LiteratureNote> {
    return checked(noteSchema, await this.send('put', pathOf(recordId, 'note'), note))
  }

  /**
   * The page is counted from 0 here, unlike the list's pages, which start at 1.
   */
  async saveReadingState(recordId: string, pageIndex: number, zoom: number): Promise<void> {
    await this.send('put', pathOf(recordId, 'reading-state'), { reading_status: 'reading', page_idx: pageIndex, zoom })
  }

  private async get<Schema extends v.GenericSchema>(
    schema: Schema,
    path: string,
    signal: AbortSignal,
    params?: Params,
  ): Promise<v.InferOutput<Schema>> {
    const answer = await DesktopRequestClient.get(path, { ...(await this.pinned()), signal, params })
    // Works on the answer itself, as its result isn't used, and so has to come before the check.
    // An array schema fails as a whole when one item doesn't fit, and a single odd record would
    // otherwise cost the user the entire list.
    dropMisfits(schema, answer)
    return checked(schema, answer)
  }

  private async send(method: 'post' | 'put' | 'patch', path: string, body?: object): Promise<unknown> {
    return DesktopRequestClient[method](path, body, await this.pinned())
  }

  private async delete(path: string): Promise<void> {
    await DesktopRequestClient.delete(path, await this.pinned())
  }

  private async pinned(): Promise<{ revision: number }> {
    // Kept once known and not renewed, even when the account changes. A later request then still
    // names the old revision and fails, instead of writing into the next account's library.
    this.revision ??= await signedInRevision()
    return { revision: this.revision }
  }
}

/**
 * Returns the parsed output, not the answer, so fields that the schema doesn't name are gone. A
 * mismatch becomes an ordinary error, whose message the store shows like that of a failed request.
 */
function checked<Schema extends v.GenericSchema>(schema: Schema, answer: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, answer)
  if (!result.success) throw new Error('文献服务返回了无法识别的响应。')
  return result.output
}
