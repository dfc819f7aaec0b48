/*
 * Draws the emoji and the stickers that the picker's store currently lists, as buttons in a grid
 * moved through with the arrow keys. Both grids read the store, let the list functions filter its
 * state and hand a choice to `onChoose`. The sticker grid also reports hover and focus back to the
 * store, which decides when to show a preview.
 */
import type { KeyboardEvent, ReactNode } from 'react'
import { useStore } from '../../../base/index.ts'
import type { ExpressionTab } from '../expression-prefs.ts'
import { StickerImage } from '../sticker-image.tsx'
import { stickerPart } from '../sticker-pack.ts'
import { listedEmoji, listedStickers, pickerTabs } from './picker-lists.ts'
import type { PickerStore } from './picker-store.ts'

interface GridProps {
  store: PickerStore
  /**
   * Receives the emoji itself from one grid and the sticker id from the other.
   */
  onChoose: (expression: string) => void
}

export function EmojiGrid({ store, onChoose }: GridProps) {
  const state = useStore(store)
  const listed = listedEmoji(state)
  // Without a search just the recent category can be empty, which the second text explains.
  if (listed.length === 0) return <p>{state.search ? '没有找到这个表情' : '发送后，常用表情会出现在这里'}</p>
  return (
    <Grid tab="emoji">
      {listed.map(({ emoji, label }) => (
        <button
          key={emoji}
          type="button"
          aria-label={`${label} ${emoji}`}
          title={label}
          onClick={() => onChoose(emoji)}
        >
          {emoji}
        </button>
      ))}
    </Grid>
  )
}

export function StickerGrid({ store, busy, onChoose }: GridProps & { busy: boolean }) {
  const state = useStore(store)
  return (
    <>
      <Grid tab="vl">
        {listedStickers(state).map(({ sticker_id: id, label }) => (
          <button
            key={id}
            type="button"
            aria-label={`发送表情 ${label}`}
            title={label}
            disabled={busy || !state.canSendStickers}
            onClick={() => onChoose(id)}
            onPointerEnter={() => store.preview(id)}
            onPointerLeave={() => store.preview(undefined)}
            onFocus={() => store.preview(id)}
            onBlur={() => store.preview(undefined)}
          >
            <StickerImage part={stickerPart(id)} size={78} />
          </button>
        ))}
      </Grid>
      {!state.canSendStickers && <p>VL 表情服务正在更新，稍后即可发送</p>}
    </>
  )
}

function Grid({ tab, children }: { tab: ExpressionTab; children: ReactNode }) {
  // The same number sets the layout and the vertical step, so the two can't disagree.
  const { columns } = pickerTabs[tab]

  function moveFocus(event: KeyboardEvent<HTMLElement>): void {
    // With 8 columns, ArrowDown on button 3 leads to button 11. Any other key gives undefined and
    // keeps its usual effect.
    const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[event.key]
    if (!step) return
    event.preventDefault()
    const buttons = [...event.currentTarget.querySelectorAll('button')]
    const index = buttons.indexOf(event.target as HTMLButtonElement) + step
    // Stops at the ends instead of wrapping: ArrowUp on button 3 of 8 columns gives -5, which
    // becomes 0.
    buttons[Math.max(0, Math.min(index, buttons.length - 1))]?.focus()
  }

  return (
    <fieldset
      className="collaboration-expression-grid"
      style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
      onKeyDown={moveFocus}
      // The cursor stays in the editor.
      onMouseDown={event => event.preventDefault()}
    >
      {children}
    </fieldset>
  )
}
