/*
 * Renders one file of a turn's changes: a button that opens it, its outcome, its line counts and,
 * on demand, the operations that touched it with their sources and diffs. The last operation
 * speaks for the file's status, target and destination, while the kind of change is summed up over
 * the whole group. Items taken from the sub-agents' summary bring their own target and source; for
 * others the target is derived from the change.
 */
import { useState } from 'react'
import {
  type FileChangeGroup,
  fileChangeLabel,
  fileChangePath,
  fileChangeStatusLabel,
  moveTargetOf,
  summarizeFileChange,
} from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import { Button, Icon, type OpenFile } from '../../ui/index.ts'
import { SubAgentSourceName } from '../sub-agents/agent-names.tsx'
import { ChangedPath } from './changed-path.tsx'
import { LineCountBadge } from './line-count-badge.tsx'
import { PatchDiff } from './patch-diff.tsx'
import type { PatchItem } from './sub-agent-changes.ts'
import type { FileTotals } from './turn-patches.ts'

interface ChangedFileRowProps {
  group: FileChangeGroup
  totals?: FileTotals
  /**
   * Marks the file's counts as partial even where its own totals are complete.
   */
  turnIsPartial: boolean
  offersOperations: boolean
  projectRoot?: string
  onFile: OpenFile
}

interface Operation {
  item: PatchItem
  change: FileChange
}

export function ChangedFileRow({ group, totals, projectRoot, onFile, ...props }: ChangedFileRowProps) {
  // While true, the row also carries `data-keeps-turn`; when false, the attribute is left out
  // rather than written as "false".
  const [showsOperations, setShowsOperations] = useState(false)
  const operations: Operation[] = group.operations
  // `at(-1)` is typed as possibly undefined. The fallback only settles the type, since a list with
  // a first entry has a last one too.
  const last = operations.at(-1) ?? group.operations[0]
  const { status, summaryOriginalPath }: PatchItem = last.item
  const target = targetOf(last)
  const kind = summarizeFileChange(group)
  // A moved file is shown from its original path where the summary gives one: with the original
  // a.ts and the destination b.ts the row reads "a.ts → b.ts", whatever path the group goes by.
  const movedTo = moveTargetOf(last.change)

  return (
    <li data-keeps-turn={showsOperations || undefined}>
      <div className="vrd-turn-file">
        <button
          type="button"
          aria-label={target ? `打开文件：${target}` : undefined}
          disabled={!target}
          onClick={() => target && onFile(target)}
        >
          <span className={`vrd-patch-kind vrd-patch-kind-${kind.type}`}>{fileChangeLabel({ kind })}</span>
          <ChangedPath
            path={(movedTo && summaryOriginalPath) || group.path}
            movedTo={movedTo}
            projectRoot={projectRoot}
          />
          {target && <Icon name="ArrowUpRight" size={14} tone="muted" />}
        </button>
        {status !== 'completed' && (
          <small className="vrd-turn-file-result" data-status={status}>
            {fileChangeStatusLabel(status)}
          </small>
        )}
        {totals?.known ? (
          <LineCountBadge value={{ ...totals, partial: totals.partial || props.turnIsPartial }} />
        ) : (
          <span role="img" aria-label="行数未知，未返回可靠的成功差异">
            —
          </span>
        )}
        {props.offersOperations && operations.some(({ item }) => item.summarySource) && (
          <Button
            variant="ghost"
            size="sm"
            aria-expanded={showsOperations}
            onClick={() => setShowsOperations(!showsOperations)}
          >
            来源与操作 · {operations.length}
          </Button>
        )}
      </div>
      {showsOperations &&
        operations.map(operation => <OperationView key={operation.item.id} {...operation} projectRoot={projectRoot} />)}
    </li>
  )
}

/**
 * Null is the summary's word that the file can't be opened, so it must not fall through to the
 * path of the change; only undefined does. That path is then offered only if the operation
 * completed.
 */
function targetOf({ item, change }: Operation): string | null | undefined {
  if (item.summaryTarget !== undefined) return item.summaryTarget
  return item.status === 'completed' ? fileChangePath(change) : undefined
}

/**
 * An operation without a source is credited to the main agent, with an empty thread id.
 */
function OperationView({ item, change, projectRoot }: Operation & { projectRoot?: string }) {
  const { summarySource: source, summaryOriginalPath: path } = item
  return (
    <div className="vrd-turn-file-operation">
      <p>
        <SubAgentSourceName threadId={source?.threadId ?? ''} name={source?.name ?? '主智能体'} />
        {` · ${fileChangeLabel(change)} · ${fileChangeStatusLabel(item.status)}`}
        {path && <ChangedPath path={path} movedTo={moveTargetOf(change)} projectRoot={projectRoot} />}
      </p>
      <PatchDiff change={change} />
      {item.fileChange?.truncated && <p>差异预览不完整，请打开对应子任务查看。</p>}
    </div>
  )
}
