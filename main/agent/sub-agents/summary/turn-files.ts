/*
 * Merges the file changes that agents report into one record per final path. `collect` drops
 * malformed entries and hands the others to `add` one at a time, because a later change builds on
 * the record that an earlier one left. `finish` reads the merged records, so it belongs after the
 * last `collect`, and it looks again at files that may still exist. Both reach the disk view
 * through `resolve`, which remembers its first answer for a path.
 */
import type { FileOperationRecord, SummarySource, TurnFileRecord } from '../../../../common/conversation/index.ts'
import type { FileChange, RuntimeItem } from '../../../../common/runtime/index.ts'
import { type ResolvedPath, resolvePath } from './resolve-path.ts'

export type AgentTurn = Omit<SummarySource, 'itemId'>

export const sourceOf = ({ threadId, turnId, name }: AgentTurn, itemId: string): SummarySource => ({
  threadId,
  turnId,
  itemId,
  name,
})

/**
 * The list comes from the runtime, so its shape is tested here. A null change fails the first
 * test, and a change without a kind gives `undefined`, which is not in the list.
 */
const isValidChange = (change: FileChange) =>
  typeof change?.path === 'string' &&
  typeof change.diff === 'string' &&
  ['add', 'update', 'delete'].includes(change.kind?.type)

function fileRecord({ path, availability }: ResolvedPath, operations: FileOperationRecord[]): TurnFileRecord {
  const isReadable = availability === 'readable'
  // A single change to a readable file needs no review. Two changes to one file do, even if both
  // succeeded.
  const needsReview = operations.length > 1 || !isReadable
  return { path, target: isReadable ? path : null, availability, operations, needsReview }
}

/** Every file that an agent touched in one root turn, under its path after all moves. */
export class TurnFiles {
  private readonly records = new Map<string, TurnFileRecord>()
  private readonly resolved = new Map<string, ResolvedPath>()

  constructor(
    private readonly directory: string,
    private readonly check: () => Promise<void>,
  ) {}

  async resolve(path: string): Promise<ResolvedPath> {
    const known = this.resolved.get(path)
    if (known) return known
    const resolution = await resolvePath(path, this.directory, this.check)
    // Comes before the caching, so a failed check leaves no entry behind.
    await this.check()
    this.resolved.set(path, resolution)
    return resolution
  }

  /** Returns the issues that it met. */
  async collect(agent: AgentTurn, items: RuntimeItem[]): Promise<string[]> {
    const issues: string[] = []
    for (const item of items.filter(item => item.type === 'fileChange')) {
      if (!Array.isArray(item.changes)) {
        issues.push(`${agent.name}：文件记录不完整`)
        continue
      }
      for (const change of item.changes) {
        if (isValidChange(change)) await this.add(change, sourceOf(agent, item.id), item.status ?? 'unknown')
        else issues.push(`${agent.name}：文件记录无效`)
      }
    }
    return issues
  }

  /** A change that failed doesn't take away the file that an earlier one made. */
  async finish(): Promise<TurnFileRecord[]> {
    const records: TurnFileRecord[] = []
    for (const record of this.records.values()) {
      const { path, operations } = record
      const done = operations.filter(({ status }) => status === 'completed')
      // With a completed `add` and then a failed `update`, the record says `failed` although the
      // file can be there. With a completed `delete` among them, the record stays as it is.
      const mayExist =
        operations.length > 1 && done.length > 0 && done.every(({ change }) => change.kind.type !== 'delete')
      records.push(mayExist ? fileRecord({ ...(await this.resolve(path)), path }, operations) : record)
    }
    return records
  }

  private async add(reported: FileChange, source: SummarySource, status: string): Promise<void> {
    const { type, move_path: movedTo } = reported.kind
    const origin = await this.resolve(reported.path)
    const final = movedTo ? await this.resolve(movedTo) : origin
    const kind = movedTo ? { type: 'update' as const, move_path: final.path } : reported.kind
    const operation = { source, originalPath: reported.path, change: { ...reported, path: origin.path, kind }, status }
    const present = type === 'delete' ? 'deleted' : final.availability
    const availability = status === 'completed' ? present : 'failed'

    // After a completed move from a.ts to b.ts, the record under a.ts is found by its origin,
    // removed, and stored under b.ts with both operations.
    const earlier = this.records.get(final.path) ?? this.records.get(origin.path)
    if (earlier && earlier.path !== final.path) this.records.delete(earlier.path)
    const operations = [...(earlier?.operations ?? []), operation]
    this.records.set(final.path, fileRecord({ path: final.path, availability }, operations))
  }
}
