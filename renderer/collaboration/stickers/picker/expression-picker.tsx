/*
 * Shows the panel in which the user picks an emoji or a sticker, with tabs, search, categories and
 * a large preview. The store holds the tab, the filter and the preview; the panel draws them and
 * turns input into calls on the store. A choice goes straight to the parent, which also decides
 * what closing means. Escape and a press outside the panel both ask the parent to close it.
 */
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useOwnedStore, useStore } from '../../../base/index.ts'
import { CloseButton, isComposing, SearchInput, Segmented, TabList } from '../../../ui/index.ts'
import { StickerImage } from '../sticker-image.tsx'
import { stickerPart } from '../sticker-pack.ts'
import { EmojiGrid, StickerGrid } from './expression-grids.tsx'
import { pickerTabs } from './picker-lists.ts'
import { PickerStore } from './picker-store.ts'
import './expression-picker.css'

const tabs = (['emoji', 'vl'] as const).map(id => ({ id, label: pickerTabs[id].label }))

interface ExpressionPickerProps {
  revision: number
  /** No sticker can be sent just now. */
  busy?: boolean
  onEmoji: (emoji: string) => void
  onSticker: (stickerId: string) => void
  onClose: () => void
}

export function ExpressionPicker(props: ExpressionPickerProps) {
  // The store takes its revision once, when it is made. The key mounts a new picker for a new
  // revision, so the state of the old one isn't carried over.
  return <Picker key={props.revision} {...props} />
}

function Picker({ revision, busy = false, onEmoji, onSticker, onClose }: ExpressionPickerProps) {
  const store = useOwnedStore(() => new PickerStore(revision))
  const { tab, search, category, previewId } = useStore(store)
  const { searchHint, categories } = pickerTabs[tab]
  const panel = useRef<HTMLElement>(null)
  useDismissal(panel, onClose)
  return (
    <section ref={panel} className="collaboration-expressions" aria-label="表情">
      <header>
        <TabList tabs={tabs} selected={tab} onSelect={name => store.chooseTab(name)} />
        <CloseButton label="收起表情" onClick={onClose} />
      </header>
      <SearchInput
        // Tab wouldn't lead here from the button, which only a key gives the focus.
        autoFocus={document.activeElement?.matches('[data-expression-toggle]')}
        aria-label="搜索表情"
        placeholder={searchHint}
        value={search}
        onChange={({ target }) => store.filter({ search: target.value })}
      />
      <Segmented
        value={category}
        options={categories.map(value => ({ value, label: value }))}
        onChange={value => store.filter({ category: value })}
      />
      {tab === 'emoji' ? (
        <EmojiGrid store={store} onChoose={onEmoji} />
      ) : (
        <StickerGrid store={store} busy={busy} onChoose={onSticker} />
      )}
      {previewId && (
        <div className="collaboration-sticker-preview" aria-hidden="true">
          <StickerImage part={stickerPart(previewId)} size={176} />
        </div>
      )}
    </section>
  )
}

/** On the document, because the focus mostly stays in the editor. */
function useDismissal(panel: RefObject<HTMLElement | null>, onClose: () => void): void {
  // Calls the latest `onClose`, so a parent that passes a new function on each render doesn't make
  // the listeners register again.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    function onKeyDown(event: KeyboardEvent): void {
      // While an input method is composing, Escape belongs to it and must not close the picker.
      if (event.key !== 'Escape' || isComposing(event) || !isInFront(panel.current)) return
      event.preventDefault()
      // In the capture phase this runs before the handlers further down, so the Escape that closes
      // the picker does nothing else there.
      event.stopPropagation()
      close()
    }
    function onPointerDown({ target }: PointerEvent): void {
      if (!(target instanceof Element)) return
      // A press on the toggle doesn't count as outside. This handler runs before the toggle's
      // click, which would otherwise meet a picker that is already closing.
      if (!panel.current?.contains(target) && !target.closest('[data-expression-toggle]')) close()
    }
    // One abort removes both listeners.
    const listening = new AbortController()
    const options = { capture: true, signal: listening.signal }
    document.addEventListener('keydown', onKeyDown, options)
    document.addEventListener('pointerdown', onPointerDown, options)
    return () => listening.abort()
  }, [panel])
}

/** The picker stays open behind a dialog and while another page is shown, whose Escape isn't meant for it. */
function isInFront(panel: HTMLElement | null): boolean {
  // A panel that isn't mounted gives undefined, which counts as not in front.
  return panel?.checkVisibility() === true && !document.querySelector('dialog:modal')
}
