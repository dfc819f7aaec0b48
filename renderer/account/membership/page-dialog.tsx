import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react'
import { CloseButton, Dialog, DialogContent } from '../../ui/index.ts'

const tabStops = ':is(button, a[href], input, select, textarea, [tabindex]):not(:disabled, [tabindex="-1"])'

interface PageDialogProps {
  className: string
  /** Without it, the title names the dialog. */
  label?: string
  closeLabel: string
  maskLabel?: string
  /** Whenever this changes, the close button takes the focus again: the button that had it may have gone. */
  stage?: string
  onClose: () => void
  children: ReactNode
}

/** The frame of the membership page's three dialogs. */
export function PageDialog(props: PageDialogProps) {
  const { className, label, closeLabel, maskLabel = closeLabel, stage, onClose, children } = props
  const closeButton = useRef<HTMLButtonElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the stage only says when.
  useEffect(() => closeButton.current?.focus(), [stage])

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className={className} aria-label={label} showCloseButton={false} onKeyDown={keepTabInside}>
        <CloseButton ref={closeButton} label={closeLabel} data-slot="dialog-close" onClick={onClose} />
        {children}
        <button type="button" className="vrd-membership-mask" tabIndex={-1} aria-label={maskLabel} onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}

function keepTabInside(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Tab') return
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>(tabStops)]
  if (event.shiftKey) stops.reverse()
  if (event.target !== stops.at(-1)) return
  event.preventDefault()
  stops[0]?.focus()
}
