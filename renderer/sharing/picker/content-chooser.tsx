/*
 * Lets the user choose what to share and look at the choice before sending. ContentChooser
 * switches between Choices and Preview and draws the notices above them, while the counts and
 * lists come ready from the review. Candidates with a relative path go into the file tree and the
 * others into message rows, in both views. Ticks are passed to the picker store, whose new state
 * comes back through the props.
 */
import { memo, useDeferredValue, useState } from 'react'
import { holdsFiles, type SelectionEntry, type ShareCandidate } from '../../../common/sharing/index.ts'
import { formatExactCollaborationTime } from '../../collaboration/index.ts'
import { Button, Checkbox, IconButton, Label, Notice } from '../../ui/index.ts'
import type { TreeItem } from '../parts/file-tree.ts'
import { ShareFileTree } from '../parts/share-file-tree.tsx'
import { ShareTimeline } from '../parts/share-timeline.tsx'
import { CandidateRow } from './candidate-row.tsx'
import type { PickerState } from './picker-state.ts'
import type { PickerStore } from './picker-store.ts'
import { findEntry, type Review } from './review-choices.ts'

export interface PickerPartProps {
  picker: PickerStore
  state: PickerState
  review: Review
  locked: boolean
}

/** What is to be sent: chosen in one step, and seen as it will arrive in the other. */
export function ContentChooser(props: PickerPartProps) {
  const { picker, state, review, locked } = props
  const { source } = state.inputs
  // Kept here and not in the picker state, so switching the view leaves the choices alone.
  const [isPreview, setPreview] = useState(false)
  return (
    <>
      <div className="vrd-tools">
        {isPreview ? <b className="vrd-spacer">内容预览</b> : <SelectionCount {...props} />}
        <IconButton
          icon={isPreview ? 'ListChecks' : 'Eye'}
          label={isPreview ? '返回内容选择' : '预览所选内容'}
          disabled={locked || !review.canPreview}
          onClick={() => setPreview(!isPreview)}
        />
      </div>
      {source.kind === 'agent_transcript' && <small>{`当前已加载 · ${review.selectable.length} 段可选`}</small>}
      {holdsFiles(source) && <small>{`${source.scopeNotice ?? ''} · 单文件 100 MiB · 合计 1 GiB`}</small>}
      {review.unavailableCount > 0 && (
        <Notice tone="warning" icon="CircleAlert" className="vrd-retry-notice">
          <span>{`${review.unavailableCount} 项不可分享 `}</span>
          <Button size="sm" disabled={locked} onClick={() => picker.removeUnavailable()}>
            移除不可分享项后继续
          </Button>
        </Notice>
      )}
      <div className="vrd-share-content" tabIndex={isPreview ? 0 : undefined}>
        {isPreview ? (
          <Preview chosen={review.chosen} />
        ) : (
          <Choices picker={picker} listed={review.listed} selection={state.selection} locked={locked} />
        )}
      </div>
    </>
  )
}

function SelectionCount({ picker, state: { selection, inputs }, review, locked }: PickerPartProps) {
  // With 3 entries chosen but not everything, the box is 'mixed'; with none it is unticked. The
  // count is of entries, so a message with one ticked part out of three still counts as one.
  const { listed, selectable, allChosen } = review
  const unit = inputs.source.kind === 'agent_transcript' ? '段对话' : '条已加载内容'
  return (
    <>
      <b className="vrd-spacer">{`已选 ${selection.length} / ${listed.length} ${unit}`}</b>
      <Label title="选择当前已加载的可分享内容">
        <Checkbox
          aria-label="全选已加载内容"
          checked={allChosen || (selection.length > 0 && 'mixed')}
          disabled={locked || selectable.length === 0}
          onCheckedChange={() => picker.toggleAll()}
        />
        {allChosen ? '取消全选' : '全选'}
      </Label>
    </>
  )
}

function treeItemsOf(candidates: readonly ShareCandidate[]): TreeItem[] {
  // Only the first part is looked at: a folder part makes a directory, anything else a file. A
  // part that has no bytes field, or no part at all, gives size 0.
  return candidates.flatMap(({ relativePath: path, unavailable, parts: [part] }) => {
    // Candidates without a path belong to the message rows, and unavailable ones must not be
    // offered with a check box in the tree.
    if (!path || unavailable) return []
    return {
      path,
      kind: part?.kind === 'folder' ? 'directory' : 'file',
      size: part && 'bytes' in part ? part.bytes : 0,
    }
  })
}

interface ChoicesProps extends Pick<PickerPartProps, 'picker' | 'locked'> {
  listed: readonly ShareCandidate[]
  selection: readonly SelectionEntry[]
}

const Choices = memo(function Choices({ picker, listed, selection: latest, locked }: ChoicesProps) {
  // One tick can change a hundred rows, which are then drawn in slices.
  const selection = useDeferredValue(latest)
  // For local files the tree is the whole list, so no message rows are drawn.
  const isFolder = picker.state.inputs.source.kind === 'local_files'
  // A candidate that is not chosen or has no path falls through to the empty array, which flatMap
  // drops. The paths and the row entries both come from the deferred selection, so tree and rows
  // change together.
  const paths = listed.flatMap(candidate => (findEntry(selection, candidate) && candidate.relativePath) || [])
  // The tree leaves out unavailable files, so they are named above it with their reasons.
  const refused = isFolder ? listed.filter(({ unavailable }) => unavailable) : []
  // A candidate with a path is already in the tree and would otherwise appear twice.
  const rows = isFolder ? [] : listed.filter(({ relativePath }) => !relativePath)
  return (
    <>
      {refused.map(({ id, author, unavailable }) => (
        <p key={id} className="vrd-share-refused">
          {author} <small>{unavailable}</small>
        </p>
      ))}
      <ShareFileTree
        items={treeItemsOf(listed)}
        selected={new Set(paths)}
        disabled={locked}
        onToggle={(covered, choose) => picker.togglePaths(covered, choose)}
      />
      <ol className="vrd-share-timeline">
        {rows.map(candidate => (
          <CandidateRow
            key={candidate.id}
            picker={picker}
            candidate={candidate}
            locked={locked}
            entry={findEntry(selection, candidate)}
          />
        ))}
      </ol>
    </>
  )
})

/**
 * The tree gets no onToggle here and therefore shows no boxes.
 */
function Preview({ chosen }: { chosen: readonly ShareCandidate[] }) {
  const rows = chosen.filter(({ relativePath }) => !relativePath)
  // ShareTimeline prints times as they are, so they are formatted on the way in; an absent time
  // stays absent.
  return (
    <>
      <ShareFileTree items={treeItemsOf(chosen)} />
      <ShareTimeline items={rows.map(row => ({ ...row, time: row.time && formatExactCollaborationTime(row.time) }))} />
    </>
  )
}
