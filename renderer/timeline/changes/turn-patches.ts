/*
 * Turns the patches of a turn into line totals for each file and for the turn. Operations are
 * grouped by file, each group is reduced to its completed changes, and the files are then added
 * up. Doubt travels upwards: one partial diff makes its file partial, and one partial file makes
 * the turn partial.
 */
import { collectFileChanges, type FileChangeGroup, moveTargetOf } from '../../../common/conversation/index.ts'
import { diffLineCounts, type LineCounts } from './line-counts.ts'
import type { PatchItem } from './sub-agent-changes.ts'

export interface FileTotals extends LineCounts {
  path: string
  /** Where its last change moved it. */
  destination?: string
  /** Several agents changed it, or it can't be read: the diffs don't add up to anything. */
  needsReview: boolean
  /** The counts are worth showing. Zeros from broken diffs aren't. */
  known: boolean
}

export interface TurnPatchSummary extends LineCounts {
  /** Those with at least one completed change. */
  files: FileTotals[]
}

export function summarizeTurnPatches(patches: readonly PatchItem[]): TurnPatchSummary {
  const files = collectFileChanges(patches).flatMap(group => totalsOf(group) ?? [])
  // Such an item may leave no operation behind to carry the doubt, so the patches themselves are
  // asked too.
  const isCut = ({ status, fileChange }: PatchItem) => status === 'completed' && (!fileChange || fileChange.truncated)
  const total = sum(files)
  const partial = total.partial || patches.some(item => isCut(item) || item.summaryNeedsReview)
  return { ...total, partial, files }
}

function totalsOf({ path, operations }: FileChangeGroup): FileTotals | undefined {
  const completed = operations.filter(({ item }) => item.status === 'completed')
  const last = completed.at(-1)
  if (!last) return undefined
  const destination = moveTargetOf(last.change)
  // Operations that haven't completed count here as well.
  const needsReview = operations.some(({ item }: { item: PatchItem }) => item.summaryNeedsReview)
  if (needsReview) return { path, destination, needsReview, added: 0, deleted: 0, partial: true, known: false }

  const counts = completed.map(({ item, change }) => {
    const lines = diffLineCounts(change)
    return { ...lines, partial: lines.partial || Boolean(item.fileChange?.truncated) }
  })
  const { added, deleted, partial } = sum(counts)
  // A pure move gives 0 and 0 without being partial, so its zeros are known. A lone broken diff
  // gives the same zeros, but partial, and they stay unknown.
  const known = added + deleted > 0 || counts.some(lines => !lines.partial)
  return {
    path,
    destination,
    needsReview,
    added,
    deleted,
    known,
    partial: partial || completed.length < operations.length,
  }
}

function sum(counts: readonly LineCounts[]): LineCounts {
  return {
    added: counts.reduce((total, { added }) => total + added, 0),
    deleted: counts.reduce((total, { deleted }) => total + deleted, 0),
    partial: counts.some(({ partial }) => partial),
  }
}
