/*
 * Links papers to files of the drive and keeps the annotations made on them. A link row holds the
 * drive node's id and a copy of its name; unlinking only clears `is_linked`, so the row and its id
 * survive. Reading goes from the link to the node, through the drive's access check to a version,
 * and by that version's id to the bytes in the object store.
 */
import type { Drive } from '../drive/drive.ts'
import type { Version } from '../drive/uploads/versions.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { ObjectStore } from '../objects/object-store.ts'
import type { RecordDependencies } from '../store/record-dependencies.ts'
import { newHexId } from '../store/tokens.ts'

interface Annotation {
  file_id: string
  page_idx: number
  quote_text: string
  comment_text: string
}

export interface PaperFilesDependencies extends RecordDependencies {
  drive: Drive
  objects: ObjectStore
}

/** A paper's links to files of the drive, with their annotations. Callers have checked whose paper it is. */
export class PaperFiles {
  constructor(private readonly dependencies: PaperFilesDependencies) {}

  list(paperId: string) {
    // Files stay in the order in which they were first linked, since linking again updates the old
    // row in place.
    const sql = 'SELECT id, name FROM paper_files WHERE paper_id = ? AND is_linked ORDER BY rowid'
    const files = this.dependencies.database.all<{ id: string; name: string }>(sql, paperId)
    // Only the name decides: 'A.PDF' counts as a PDF, 'A.pdf.txt' does not.
    return files.map(file => ({ ...file, pdf: /\.pdf$/i.test(file.name) }))
  }

  link(accountId: number, paperId: string, nodeId: string): void {
    const { database, drive } = this.dependencies
    // Comes before the insert, so a node that the drive refuses is not linked.
    const { name } = drive.access.require(accountId, nodeId, 'read', 'file')
    // On a conflict the existing row keeps its id and the new one is dropped, so annotations that
    // refer to the file still fit. Only the flag and the name change.
    database.run(
      'INSERT INTO paper_files VALUES (?, ?, ?, ?, 1) ON CONFLICT DO UPDATE SET is_linked = 1, name = excluded.name',
      ...[newHexId(), paperId, nodeId, name],
    )
  }

  /** Its annotations stay, and are there again when the file is linked again. */
  unlink(paperId: string, fileId: string): void {
    // Called for its check alone. The update filters by file id only, so this ties the file to the
    // paper; a file already unlinked gives a 404.
    this.readNodeId(paperId, fileId)
    this.dependencies.database.run('UPDATE paper_files SET is_linked = 0 WHERE id = ?', fileId)
  }

  /** The drive decides each time whether the file can still be read. */
  version(accountId: number, paperId: string, fileId: string): Version {
    const { drive } = this.dependencies
    return drive.versions.read(drive.access.require(accountId, this.readNodeId(paperId, fileId), 'read'))
  }

  content(accountId: number, paperId: string, fileId: string): { sizeBytes: number; chunks: AsyncIterable<Buffer> } {
    const { id, sizeBytes } = this.version(accountId, paperId, fileId)
    return { sizeBytes, chunks: this.dependencies.objects.read(id) }
  }

  annotations(paperId: string): (Annotation & { id: string })[] {
    // Selected by paper without regard to `is_linked`, so annotations on unlinked files are listed
    // too.
    const sql =
      'SELECT id, file_id, page_idx, quote_text, comment_text FROM annotations WHERE paper_id = ? ORDER BY rowid'
    return this.dependencies.database.all(sql, paperId)
  }

  annotate(paperId: string, annotation: Annotation): Annotation & { id: string } {
    const { file_id, page_idx, quote_text, comment_text } = annotation
    // Refuses an annotation on a file that is unlinked or belongs to another paper.
    this.readNodeId(paperId, file_id)
    const id = newHexId()
    const row = [id, paperId, file_id, page_idx, quote_text, comment_text]
    this.dependencies.database.run('INSERT INTO annotations VALUES (?, ?, ?, ?, ?, ?)', ...row)
    return { id, ...annotation }
  }

  deleteAnnotation(paperId: string, id: string): void {
    // Both ids are in the condition, so an annotation of another paper stays and the call ends in
    // the 404.
    if (this.dependencies.database.run('DELETE FROM annotations WHERE paper_id = ? AND id = ?', paperId, id)) return
    throw new HttpRefusal(404, 'LITERATURE_ANNOTATION_NOT_FOUND', '此批注不存在。')
  }

  private readNodeId(paperId: string, fileId: string): string {
    const sql = 'SELECT node_id FROM paper_files WHERE paper_id = ? AND id = ? AND is_linked'
    const file = this.dependencies.database.find<{ node_id: string }>(sql, paperId, fileId)
    if (!file) throw new HttpRefusal(404, 'LITERATURE_FILE_NOT_FOUND', '此原件不存在或已取消关联。')
    return file.node_id
  }
}
