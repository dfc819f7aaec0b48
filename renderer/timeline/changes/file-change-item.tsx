/*
 * Shows one item of file changes as a box that folds: a header with the number of files, the
 * status and a button that copies the whole diff, then an entry for each change. The parent
 * decides whether the box is open, while each entry keeps its own state. Notes at the end tell
 * apart a list that is empty or truncated, a failed change and one without a final outcome.
 */
import { useEffect, useState } from 'react'
import {
  type DisplayItem,
  fileChangeLabel,
  fileChangePath,
  fileChangeStatusLabel,
  fileChangeText,
  hasFileChangeOutcome,
  moveTargetOf,
  truncatedChangesText,
} from '../../../common/conversation/index.ts'
import type { FileChange } from '../../../common/runtime/index.ts'
import { useCopy } from '../../base/index.ts'
import { Icon, IconButton, type OpenFile } from '../../ui/index.ts'
import { PatchDiff } from './patch-diff.tsx'
import './patch.css'

interface FileChangeItemProps {
  item: DisplayItem
  /**
   * While set, a missing outcome isn't reported as something to check.
   */
  pending?: boolean
  open: boolean
  onToggle: () => void
  /**
   * Without it the entries get no button that opens their file.
   */
  onFile?: OpenFile
}

export function FileChangeItem({ item, pending, open, onToggle, onFile }: FileChangeItemProps) {
  const { status, fileChange } = item
  // An item without `fileChange` is treated like one with no changes: copying is disabled and the
  // open box says that no diff came.
  const { changes = [], truncated } = fileChange ?? {}
  // The effect below returns `reset` as its cleanup, so it runs when `fileChange` is replaced or
  // the box goes away, and not when the box first appears.
  const { copied, failure, copy, reset } = useCopy({ copiedMs: 2000 })
  // What was copied is no longer what is shown.
  useEffect(() => fileChange && reset, [fileChange, reset])

  return (
    <section className="vrd-native-changes" aria-label="文件修改" data-status={status}>
      <header className="vrd-box-head">
        <button type="button" className="vrd-patch-toggle" aria-expanded={open} onClick={onToggle}>
          <Icon name={open ? 'ChevronDown' : 'ChevronRight'} size={14} />
          <b>文件修改</b>
          <small>{`${changes.length}${truncated ? '+' : ''} 个文件`}</small>
        </button>
        <span className="vrd-patch-status" role="status">
          {fileChangeStatusLabel(status, pending)}
        </span>
        <IconButton
          className="vrd-patch-icon"
          icon={copied ? 'CircleCheck' : 'Copy'}
          label="复制差异"
          title={copied ? '已复制' : '复制差异'}
          disabled={changes.length === 0}
          onClick={() => copy(fileChangeText({ changes, truncated }))}
        />
      </header>
      {failure !== undefined && <p role="alert">复制失败，请重试。</p>}
      {open && (
        <div className="vrd-patch-files">
          {changes.map((change, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: One patch may change a file twice.
            <ChangedFile key={`${change.path}:${position}`} change={change} onFile={onFile} />
          ))}
          {changes.length === 0 && <p>未返回文件差异。</p>}
          {truncated && <p role="status">{truncatedChangesText}</p>}
          {status === 'failed' && <p>修改未完整完成，文件可能已部分写入。</p>}
          {!pending && !hasFileChangeOutcome(status) && <p>未收到最终执行结果，请核对文件当前内容。</p>}
        </div>
      )}
    </section>
  )
}

/**
 * The details element opens and closes by itself, and `onToggle` copies its state into `open`. The
 * diff is mounted only while that is true, so closed files render none of their lines.
 */
function ChangedFile({ change, onFile }: { change: FileChange; onFile?: OpenFile }) {
  const [open, setOpen] = useState(false)
  // The button that opens the file needs both this target and a handler. It stands beside the
  // details element, so that a click on it doesn't unfold the diff.
  const target = fileChangePath(change)
  const movedTo = moveTargetOf(change)
  return (
    <div className="vrd-patch-file" data-keeps-turn={open || undefined}>
      <details onToggle={event => setOpen(event.currentTarget.open)}>
        <summary>
          <span className={`vrd-patch-kind vrd-patch-kind-${change.kind.type}`}>{fileChangeLabel(change)}</span>
          <span className="vrd-patch-path" title={change.path}>
            {change.path}
            {movedTo && <span aria-hidden="true"> → </span>}
            {movedTo}
          </span>
        </summary>
        {open && <PatchDiff change={change} />}
      </details>
      {target && onFile && (
        <IconButton
          className="vrd-patch-icon vrd-patch-open"
          icon="ArrowUpRight"
          label={`打开文件：${target}`}
          onClick={() => onFile(target)}
        />
      )}
    </div>
  )
}
