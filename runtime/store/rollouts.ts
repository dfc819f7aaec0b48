import { appendFileSync, mkdirSync, readFileSync, rmSync, statSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ItemEntry, RuntimeTurn } from '../../common/runtime/index.ts'
import type { Database } from './database.ts'

export type RolloutRecord = { type: 'turn'; payload: RuntimeTurn } | { type: 'item'; payload: ItemEntry }

/**
 * Each thread's folder and its rollout file: a transcript, one line for each change of a turn and each finished item.
 * The database says how much of the file counts, so a line that a crash left behind is cut off by the next one.
 */
export class Rollouts {
  constructor(
    private readonly database: Database,
    private readonly home: string,
  ) {}

  pathOf(threadId: string): string {
    return join(this.folderOf(threadId), 'rollout.jsonl')
  }

  picturesFolderOf(threadId: string): string {
    return join(this.folderOf(threadId), 'pictures')
  }

  /** The client takes a thread without this first line for unusable, so it is on the disk before the thread exists. */
  create(threadId: string, toolNames: string[]): void {
    const payload = { id: threadId, dynamic_tools: toolNames.map(name => ({ name })) }
    mkdirSync(this.folderOf(threadId), { recursive: true, mode: 0o700 })
    writeFileSync(this.pathOf(threadId), lineOf({ type: 'session_meta', payload }), { mode: 0o600, flush: true })
  }

  append(threadId: string, records: RolloutRecord[]): void {
    this.database.transaction(() => {
      const path = this.pathOf(threadId)
      const sizeBytes = statSync(path, { throwIfNoEntry: false })?.size
      // The databases hold everything, so a transcript that somebody removed must not stop the work.
      if (sizeBytes === undefined) return
      const next = this.database.get<{ offset: number; ordinal: number }>(
        `SELECT next_rollout_byte_offset AS offset, next_rollout_ordinal AS ordinal
         FROM thread_history_projection_state WHERE thread_id = :threadId`,
        { threadId },
      ) ?? { offset: readFileSync(path).indexOf('\n') + 1, ordinal: 0 }
      if (sizeBytes > next.offset) truncateSync(path, next.offset)
      const text = records.map((record, index) => lineOf({ ordinal: next.ordinal + index, ...record })).join('')
      appendFileSync(path, text)
      this.database.run('REPLACE INTO thread_history_projection_state VALUES (:threadId, :offset, :ordinal)', {
        threadId,
        offset: Math.min(sizeBytes, next.offset) + Buffer.byteLength(text),
        ordinal: next.ordinal + records.length,
      })
    })
  }

  remove(threadId: string): void {
    rmSync(this.folderOf(threadId), { recursive: true, force: true })
  }

  private folderOf(threadId: string): string {
    return join(this.home, 'threads', threadId)
  }
}

const lineOf = (record: object) => `${JSON.stringify(record)}\n`
