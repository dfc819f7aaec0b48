/*
 * Sums up a turn's changed files in a short text that shows the list of them on hover. Text and
 * list come from the same summary, so they agree with each other. A file that needs review shows a
 * note instead of its counts, and a single such file also replaces the totals in the text.
 */
import { useMemo } from 'react'
import type { TurnGroup } from '../../../common/conversation/index.ts'
import { FloatingMenu } from '../../ui/index.ts'
import { ChangedPath } from './changed-path.tsx'
import { LineCountBadge, lineCountText } from './line-count-badge.tsx'
import { summarizeTurnPatches } from './turn-patches.ts'
import './changes.css'

interface LiveChangesPopoverProps {
  turn: Pick<TurnGroup, 'id' | 'patches'>
  projectRoot?: string
}

/** What the running turn has changed so far. */
export function LiveChangesPopover({ turn: { id, patches }, projectRoot }: LiveChangesPopoverProps) {
  const summary = useMemo(() => summarizeTurnPatches(patches), [patches])
  // A partial summary adds a plus to the number: three files read "3+ 个文件已更改".
  const { files, partial } = summary
  // Nothing is shown before the first file has changed. The hook above has to run before this
  // return.
  if (files.length === 0) return null
  const changed = `${files.length}${partial ? '+' : ''} 个文件已更改`
  const trigger = (
    <>
      {changed}
      {files.some(({ needsReview }) => needsReview) ? <small>需核验</small> : <LineCountBadge value={summary} />}
    </>
  )

  return (
    <div className="vrd-live-changes" data-turn-id={id}>
      <FloatingMenu
        label={`本轮 ${changed}，${lineCountText(summary)}`}
        activation="hover"
        placement="above"
        className="vrd-live-changes-popover"
        trigger={trigger}
      >
        <ul>
          {files.map(file => (
            <li key={file.path}>
              <ChangedPath path={file.path} movedTo={file.destination} projectRoot={projectRoot} />
              {file.needsReview ? <small>需核验</small> : <LineCountBadge value={file} />}
            </li>
          ))}
        </ul>
        {partial && <small>* 差异记录不完整，仅统计已返回的内容。</small>}
      </FloatingMenu>
    </div>
  )
}
