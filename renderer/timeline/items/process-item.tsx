/*
 * Draws one step of the agent as a summary line that toggles its details. Whether it is open comes
 * from the host if it has a say, else from a local toggle, else from the item's default. File
 * changes and reasoning with nothing to show leave early with views of their own. What remains
 * gets the button and, while open, a body chosen by the item's type and by whether it has a tool
 * card.
 */
import { useState } from 'react'
import { classNames } from '../../ui/index.ts'
import { FileChangeItem } from '../changes/file-change-item.tsx'
import { ImageInspectionView } from './images/image-inspection-view.tsx'
import { emptyReasoningText, isInProgress, isOpenByDefault, itemExcerpt, itemTitle } from './item-summary.ts'
import type { TimelineItemProps } from './timeline-item-props.ts'
import { PlainDetails, ToolDetails } from './tools/tool-details.tsx'
import { WebSources } from './tools/web-sources.tsx'
import './process-item.css'

/** Whatever the agent did on the way: one line that opens into its details. */
export function ProcessItem(props: TimelineItemProps) {
  const { item, streaming, expanded, onExpanded, onFile } = props
  const [toggled, setToggled] = useState<boolean>()
  // `??` lets an explicit false count: with `expanded` false and `toggled` true the item stays
  // closed.
  const open = expanded ?? toggled ?? isOpenByDefault(item)

  function toggle() {
    // Without a host that passes `expanded` back, this local state alone makes the item open and
    // close.
    setToggled(!open)
    onExpanded?.(!open)
  }

  if (item.fileChange)
    return <FileChangeItem item={item} pending={streaming} open={open} onToggle={toggle} onFile={onFile} />

  // A text here replaces the whole line, so such an item has no button and can't be opened.
  const reasoningState = emptyReasoningText(item, streaming)
  if (reasoningState) {
    return (
      <p className="vrd-reasoning-state" role="status">
        {reasoningState}
      </p>
    )
  }

  // The capital letter makes JSX read this as a variable that holds the tag's name, not as an
  // element of its own.
  const Excerpt = item.type === 'commandExecution' ? 'code' : 'span'
  return (
    <>
      <button type="button" className="vrd-process-summary" aria-expanded={open} onClick={toggle}>
        <span className="vrd-process-marker" aria-hidden="true">
          {open ? '▾' : '▸'}
        </span>
        <b>{itemTitle(item)}</b>
        <Excerpt className="vrd-process-excerpt">{itemExcerpt(item)}</Excerpt>
      </button>
      {open && <ProcessDetails {...props} />}
    </>
  )
}

function ProcessDetails({ item, streaming, onFile, onWebLink, onInspectImage }: TimelineItemProps) {
  if (item.type === 'imageView') {
    // `||` also replaces an empty name.
    const name = item.imageView?.name || '图片'
    // The key ties the view's state to the item, so another item in the same place starts afresh.
    return (
      <ImageInspectionView key={item.id} name={name} pending={isInProgress(item, streaming)} load={onInspectImage} />
    )
  }
  // An item with a card never gets the five-line class, whatever its type.
  const isShort = !item.toolDisplay && ['reasoning', 'webSearch', 'commandExecution'].includes(item.type)
  const className = classNames(
    'vrd-process-detail',
    item.collabToolCall && 'vrd-process-detail-collab',
    isShort && 'vrd-process-detail-five-lines',
  )
  return (
    <div className={className} data-type={item.type}>
      {item.toolDisplay ? (
        <>
          <WebSources detail={item.detail} onWebLink={onWebLink} />
          <ToolDetails item={item} onFile={onFile} />
        </>
      ) : (
        <PlainDetails item={item} onFile={onFile} />
      )}
    </div>
  )
}
