import type { NoteEffect } from '../effects.ts'
import type { Database } from './database.ts'
import type { Wakeups } from './wakeups.ts'

/** What every class that keeps records is given. */
export interface RecordDependencies {
  database: Database
  wakeups: Wakeups
  now(): number
  noteEffect: NoteEffect
}
