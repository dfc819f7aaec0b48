import { type ReactNode, useEffect, useRef } from 'react'
import { CloseButton, Dialog, DialogContent, keepTabInside } from '../../ui/index.ts'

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
      <DialogContent
        className={className}
        aria-label={label}
        showCloseButton={false}
        onKeyDown={event => keepTabInside(event.currentTarget, event.nativeEvent)}
      >
        <CloseButton ref={closeButton} label={closeLabel} data-slot="dialog-close" onClick={onClose} />
        {children}
        <button type="button" className="vrd-membership-mask" tabIndex={-1} aria-label={maskLabel} onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
