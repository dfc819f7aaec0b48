import {
  type ComponentProps,
  createContext,
  type RefObject,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
} from 'react'
import { createPortal } from 'react-dom'
import { classNames } from '../class-names.ts'
import { isComposing } from '../keys.ts'

const EnclosingModal = createContext<RefObject<HTMLDialogElement | null> | undefined>(undefined)

/** Where a menu or tooltip must be drawn: outside an open modal it would be inert. Nothing means the body. */
export function usePortalContainer() {
  return use(EnclosingModal)
}

export interface ModalFocusHandlers {
  /** Called once the first control has the focus, to move it elsewhere. */
  onOpenAutoFocus?: () => void
  /** Called once the opener has the focus again, to move it elsewhere. */
  onCloseAutoFocus?: () => void
}

interface ModalLayerProps extends ComponentProps<'dialog'>, ModalFocusHandlers {
  onEscape: () => void
  onBackdropClick?: () => void
}

/**
 * The native `dialog` under every modal. Views that must know whether a modal is open look for `dialog[open]`,
 * `aria-modal` or the backdrop's class, so it carries all three.
 */
export function ModalLayer(props: ModalLayerProps) {
  const { onEscape, onBackdropClick, onOpenAutoFocus, onCloseAutoFocus, className, children, ...attributes } = props
  const dialog = useRef<HTMLDialogElement>(null)
  // A text selection that is dragged out of the panel ends in a click on the backdrop, too.
  const pressedBackdrop = useRef(false)

  useEscape(dialog, onEscape)
  useFocusHandlers({ onOpenAutoFocus, onCloseAutoFocus })

  return createPortal(
    // biome-ignore lint/a11y/useKeyWithClickEvents: Escape is heard on the document.
    <dialog
      ref={dialog}
      data-slot="dialog-portal"
      className={classNames('vrd-modal-backdrop', className)}
      aria-modal="true"
      // The browser would close a dialog that refuses at the third Escape.
      closedby="none"
      onPointerDown={event => {
        pressedBackdrop.current = event.target === event.currentTarget
      }}
      onMouseDown={event => {
        // It would select the nearest text.
        if (event.detail > 1 && event.target === event.currentTarget) event.preventDefault()
      }}
      onClick={event => {
        // Of a double click on the opener, the second one falls on the backdrop.
        const isMeant = pressedBackdrop.current && event.detail < 2
        if (isMeant && event.target === event.currentTarget) onBackdropClick?.()
      }}
      {...attributes}
    >
      <span hidden ref={showEnclosingDialog} />
      <EnclosingModal value={dialog}>{children}</EnclosingModal>
    </dialog>,
    document.body,
  )
}

/** As the first child's reference this runs before the content's `autoFocus` and effects, which need it open. */
function showEnclosingDialog(marker: HTMLElement) {
  const dialog = marker.closest('dialog')
  const standIn = findTriggerOfFocusedMenu() ?? findDisabledOpener()
  dialog?.showModal()
  return () => {
    // Closing gives the focus back to the opener; being removed doesn't.
    dialog?.close()
    standIn?.focus({ preventScroll: true })
  }
}

/** A menu entry that opens a dialog is gone when that closes, so the menu's button stands in for it. */
function findTriggerOfFocusedMenu(): HTMLElement | null {
  const menu = document.activeElement?.closest<HTMLElement>('[role="menu"]')
  const triggerId = menu?.dataset.trigger ?? menu?.getAttribute('aria-labelledby')
  return triggerId ? document.getElementById(triggerId) : null
}

let lostFocusDisabled: HTMLElement | undefined
// Unit tests load this file without a document.
globalThis.document?.addEventListener('focusout', ({ target }) => {
  lostFocusDisabled = target instanceof HTMLElement && target.matches(':disabled') ? target : undefined
})

/** A button that is disabled while it fetches what its dialog shows has lost the focus by the time that opens. */
function findDisabledOpener(): HTMLElement | undefined {
  return document.activeElement === document.body ? lostFocusDisabled : undefined
}

/** Listens on the document, because the focus falls out of the dialog when the control that had it is disabled. */
function useEscape(dialog: RefObject<HTMLDialogElement | null>, onEscape: () => void) {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event)) return
    const isTopmost = [...document.querySelectorAll('dialog:modal')].at(-1) === dialog.current
    if (!isTopmost || dialog.current?.querySelector(':popover-open')) return
    // The dialog below would be the topmost by the time it hears the same key.
    event.stopImmediatePropagation()
    onEscape()
  })
  useLayoutEffect(() => {
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [])
}

function useFocusHandlers({ onOpenAutoFocus, onCloseAutoFocus }: ModalFocusHandlers) {
  const opened = useEffectEvent(() => onOpenAutoFocus?.())
  const closed = useEffectEvent(() => onCloseAutoFocus?.())
  useEffect(() => {
    opened()
    return () => closed()
  }, [])
}
