import type {
  DisplayItem,
  RootTurnSummary,
  SubAgentSummarySnapshot,
  SummarySource,
  TurnFileRecord,
  TurnGroup,
} from '../../../common/conversation/index.ts'

/** A change of files. Those that come from the summary of the sub-agents' work say more about themselves. */
export interface PatchItem extends DisplayItem {
  summarySource?: SummarySource
  summaryOriginalPath?: string
  summaryNeedsReview?: boolean
  /** The file to open; null when it can't be. */
  summaryTarget?: string | null
}

export interface TurnWithChanges extends TurnGroup {
  /** The turn may have changed more than its patches tell. */
  patchesPartial: boolean
}

const longestDiff = 200_000

export function summaryOfTurn(
  summary: SubAgentSummarySnapshot | undefined,
  turnId: string,
): RootTurnSummary | undefined {
  const turn = summary?.turns.find(({ rootTurnId }) => rootTurnId === turnId)
  // Each step of a running turn has the summary read anew, and until then no turn of it counts as complete.
  return turn && summary?.syncing ? { ...turn, complete: turn.issues.length === 0 } : turn
}

/** Where sub-agents worked, the summary's operations replace the turn's own, which it holds too. */
export function mergeSubAgentFileChanges(turns: TurnGroup[], summary?: SubAgentSummarySnapshot): TurnWithChanges[] {
  return turns.map(turn => {
    const worked = summaryOfTurn(summary, turn.id)
    if (!worked?.children.length) return { ...turn, patchesPartial: turn.partial }
    return { ...turn, patches: worked.files.flatMap(patchesOf), patchesPartial: turn.partial || !worked.complete }
  })
}

function patchesOf({ path, target, needsReview, operations }: TurnFileRecord): PatchItem[] {
  return operations.map(({ source, change, status }, position) => ({
    id: JSON.stringify([source.threadId, source.turnId, source.itemId, position, path]),
    type: 'fileChange',
    text: '',
    status,
    fileChange: {
      changes: [{ ...change, path, diff: change.diff.slice(0, longestDiff) }],
      truncated: change.diff.length > longestDiff,
    },
    summarySource: source,
    summaryOriginalPath: change.path,
    summaryNeedsReview: needsReview,
    summaryTarget: target,
  }))
}
