/*
 * Lists recent and all recipients with a search box, and reports ticks by recipient key. The
 * caller holds the choice; this list holds just the search text and follows the scroll position.
 * Of the full list it renders a window of rows, with padding in place of the others, while the
 * recent ones are all rendered. The arithmetic depends on the fixed row height.
 */
import { memo, useDeferredValue, useRef, useState } from 'react'
import { recipientKey } from '../../../common/sharing/index.ts'
import { useScrollView } from '../../base/index.ts'
import { CollaborationAvatar } from '../../collaboration/index.ts'
import { Checkbox, Icon, SearchInput } from '../../ui/index.ts'
import { matchingRecipients, type NamedRecipient } from './recipients.ts'

interface ShareRecipientListProps {
  recipients: readonly NamedRecipient[]
  recent?: readonly NamedRecipient[]
  chosenKeys: readonly string[]
  maxRecipients: number
  disabled: boolean
  onToggle: (key: string) => void
}

/**
 * Used for the window below and as the height of each row; the two must agree, or the padding no
 * longer matches the rows it stands for.
 */
const rowHeightPx = 36
/** Enough for the headings and the steps of the scroll position, neither of which is measured. */
const spareRows = 10

export const ShareRecipientList = memo(function ShareRecipientList(props: ShareRecipientListProps) {
  const { recipients, recent = [], chosenKeys, onToggle } = props
  const [typed, setTyped] = useState('')
  // Filtering follows the deferred text, so typing stays quick even when the list is long.
  const search = useDeferredValue(typed)
  const scroller = useRef<HTMLDivElement>(null)
  const { top, height } = useScrollView(scroller, 5 * rowHeightPx)
  const matching = matchingRecipients(recipients, search)
  const matchingRecent = matchingRecipients(recent, search)
  // The recent rows come first in the same scroller, so they are taken off; the result is negative
  // while they fill the top.
  const firstShown = Math.floor(top / rowHeightPx) - matchingRecent.length
  // With 1000 matches, 4 recent rows, top 3600 and height 720, firstShown is 96, end is 96 + 20 +
  // 10 = 126 and start is 86. The padding is then 3096 above and 31464 below. The inner maximum
  // keeps spare rows ready even when the view has not reached this list.
  const end = Math.min(matching.length, Math.max(0, firstShown + Math.ceil(height / rowHeightPx)) + spareRows)
  // Capped at end: when a search leaves 5 matches but the scroll position is still that of row 96,
  // start is 5 and the slice is empty.
  const start = Math.max(0, Math.min(firstShown - spareRows, end))
  // At the limit, chosen rows stay enabled so that one can be unticked.
  const isFull = chosenKeys.length >= props.maxRecipients

  function rowOf(recipient: NamedRecipient, isRecent: boolean) {
    const key = recipientKey(recipient)
    const checked = chosenKeys.includes(key)
    const disabled = props.disabled || (isFull && !checked)
    return (
      <RecipientRow
        key={key}
        recipient={recipient}
        isRecent={isRecent}
        checked={checked}
        disabled={disabled}
        onToggle={onToggle}
      />
    )
  }

  return (
    <div className="vrd-side vrd-share-recipients">
      <SearchInput
        autoFocus
        aria-label="搜索好友或群"
        placeholder="搜索好友或群"
        value={typed}
        disabled={props.disabled}
        onChange={event => {
          setTyped(event.target.value)
          // The old position could lie far beyond the new, shorter result.
          scroller.current?.scrollTo({ top: 0 })
        }}
      />
      <div ref={scroller} className="vrd-side-scroll">
        <h3 className="vrd-row-heading">最近转发</h3>
        <fieldset aria-label="最近转发对象">
          {matchingRecent.map(recipient => rowOf(recipient, true))}
          {matchingRecent.length === 0 && <small>{recent.length > 0 ? '没有匹配的最近转发' : '暂无转发记录'}</small>}
        </fieldset>
        <h3 className="vrd-row-heading">
          <span>全部</span>
          <span>{matching.length}</span>
        </h3>
        <fieldset
          aria-label="全部接收方"
          style={{ paddingTop: start * rowHeightPx, paddingBottom: (matching.length - end) * rowHeightPx }}
        >
          {matching.slice(start, end).map(recipient => rowOf(recipient, false))}
          {matching.length === 0 && <small>{search.trim() ? '没有匹配的接收方' : '暂无可转发的好友或群'}</small>}
        </fieldset>
      </div>
    </div>
  )
})

interface RecipientRowProps extends Pick<ShareRecipientListProps, 'disabled' | 'onToggle'> {
  recipient: NamedRecipient
  isRecent: boolean
  checked: boolean
}

/**
 * Memoized so that scrolling or one tick leaves the other rows alone; this needs onToggle and the
 * recipient objects to stay the same between renders.
 */
const RecipientRow = memo(function RecipientRow({ recipient, isRecent, checked, ...props }: RecipientRowProps) {
  const { kind, name } = recipient
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the check box is a button.
    <label className="vrd-share-recipient" style={{ height: rowHeightPx }}>
      <Checkbox
        aria-label={`${isRecent ? '选择最近转发' : '选择'}${kind === 'friend' ? '好友' : '群'}：${name}`}
        checked={checked}
        disabled={props.disabled}
        onCheckedChange={() => props.onToggle(recipientKey(recipient))}
      />
      <RecipientAvatar recipient={recipient} size={24} />
      <span title={name}>{name}</span>
      {kind === 'group' && !isRecent && <Icon name="Users" size={14} tone="muted" role="img" aria-label="研究群" />}
    </label>
  )
})

export function RecipientAvatar({ recipient, size }: { recipient: NamedRecipient; size: 20 | 24 }) {
  const { kind, name, avatarPath } = recipient
  return (
    <CollaborationAvatar
      name={name}
      avatarPath={avatarPath}
      size={size}
      shape={kind === 'group' ? 'group' : 'person'}
    />
  )
}
