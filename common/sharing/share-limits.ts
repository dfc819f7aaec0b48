/*
 * Holds the numeric limits that both drafting and receiving a share are checked against.
 */
import { GiB, MiB } from '../../lib/pure/sizes.ts'

export interface ShareLimits {
  maxItems: number
  maxRecipients: number
  maxNoteLength: number
}

export const shareLimits: ShareLimits = { maxItems: 100, maxRecipients: 20, maxNoteLength: 1000 }

export const maxShareTitleLength = 240

/**
 * Ten files of the largest size fit the total, at 1000 of 1024 MiB; eleven don't.
 */
export const folderShareLimits = {
  maxEntries: 100,
  maxDepth: 16,
  maxFileBytes: 100 * MiB,
  maxTotalBytes: GiB,
  chunkBytes: 4 * MiB,
}
