/*
 * Lists the files that a turn has changed, with the number of operations and notes on missing
 * outcomes or diffs. The patches are read in two ways: `collectFileChanges` groups them into rows,
 * and `summarizeTurnPatches` gives the line totals, which are joined to the rows by path. Whether
 * a list that folds is open is kept by the parent, under a key made from the turn's id.
 */
import { useMemo } from 'react'
import { collectFileChanges, hasFileChangeOutcome, truncatedChangesText } from '../../../common/conversation/index.ts'
import { Icon, type OpenFile } from '../../ui/index.ts'
import type { Folding } from '../turns/folding.tsx'
import { ChangedFileRow } from './changed-file-row.tsx'
import type { TurnWithChanges } from './sub-agent-changes.ts'
import { summarizeTurnPatches } from './turn-patches.ts'
import './patch.css'
import './changes.css'

interface TurnChangeSummaryProps extends Folding {
  turn: TurnWithChanges
  projectRoot?: string
  /**
   * Makes even a short list fold, so that it starts closed.
   */
  defaultCollapsed?: boolean
  onFile: OpenFile
}

/**
 * A fourth file makes the list fold.
 */
const alwaysShownFiles = 3

export function TurnChangeSummary({ turn, expanded, onExpanded, defaultCollapsed, ...rest }: TurnChangeSummaryProps) {
  const { id, patches } = turn
  const groups = useMemo(() => collectFileChanges(patches), [patches])
  // A group whose path has no entry here gets undefined totals, which its row shows as an unknown
  // count.
  const totals = useMemo(() => new Map(summarizeTurnPatches(patches).files.map(file => [file.path, file])), [patches])
  const listKey = `file-changes:${id}:list`
  const collapsible = defaultCollapsed || groups.length > alwaysShownFiles
  // A key not yet in `expanded` counts as closed. The rows are rendered even then, but without
  // their button for operations, and the list itself can take the keyboard focus.
  const open = !collapsible || (expanded[listKey] ?? false)
  const unconfirmed = patches.filter(({ status }) => !hasFileChangeOutcome(status)).length
  // Counts patches without a `fileChange` as well as those whose list of changes is empty.
  const withoutDiff = patches.filter(({ fileChange }) => !fileChange?.changes.length).length
  const truncated = patches.some(({ fileChange }) => fileChange?.truncated)
  // Each of these may hide further files, so the heading adds a plus: two groups read "2+ 个文件".
  // Unconfirmed operations alone don't add it.
  const mayBeMore = truncated || turn.patchesPartial || withoutDiff > 0

  const heading = (
    <>
      <b>本轮文件修改</b>
      <small>{`${groups.length}${mayBeMore ? '+' : ''} 个文件 · ${patches.length} 次修改操作`}</small>
    </>
  )
  return (
    <section
      className="vrd-native-changes vrd-turn-file-summary"
      aria-label="本轮文件修改"
      data-turn-id={id}
      data-status={turn.status}
    >
      <header className="vrd-box-head">
        {collapsible ? (
          <button
            type="button"
            className="vrd-patch-toggle"
            title={open ? '收起文件列表' : '展开全部文件'}
            aria-expanded={open}
            onClick={() => onExpanded(listKey, !open)}
          >
            <Icon name={open ? 'ChevronDown' : 'ChevronRight'} size={14} />
            {heading}
          </button>
        ) : (
          heading
        )}
      </header>
      {unconfirmed > 0 && <p role="status">{unconfirmed} 次操作结果未确认，请核对文件当前内容。</p>}
      <ul
        // Made anew, it is at its top again and its files' operations are closed.
        key={String(open)}
        className="vrd-patch-files vrd-turn-file-list"
        aria-label="本轮修改文件列表"
        data-collapsed={!open}
        tabIndex={open ? undefined : 0}
      >
        {groups.map(group => (
          <ChangedFileRow
            key={group.path}
            group={group}
            totals={totals.get(group.path)}
            turnIsPartial={turn.patchesPartial}
            offersOperations={open}
            {...rest}
          />
        ))}
      </ul>
      {withoutDiff > 0 && <p>{withoutDiff} 次操作未返回文件差异。</p>}
      {truncated && <p role="status">{truncatedChangesText}</p>}
    </section>
  )
}
