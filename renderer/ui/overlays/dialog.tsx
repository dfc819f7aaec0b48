import { type ComponentProps, createContext, type ReactNode, use, useId } from 'react'
import { Button, type ButtonProps, CloseButton } from '../controls/button.tsx'
import { type ModalFocusHandlers, ModalLayer } from './modal-layer.tsx'

const OpenDialog = createContext({ titleId: '', descriptionId: '', requestClose: () => {} })

interface DialogProps {
  open: boolean
  /** A wish, from Escape, the backdrop or a button: a dialog that is busy stays open by ignoring it. */
  onOpenChange: (open: boolean) => void
  children: ReactNode
}

/** The root of both dialogs and alert dialogs. */
export function Dialog({ open, onOpenChange, children }: DialogProps) {
  const titleId = useId()
  const descriptionId = useId()
  if (!open) return null
  return <OpenDialog value={{ titleId, descriptionId, requestClose: () => onOpenChange(false) }}>{children}</OpenDialog>
}

interface ContentProps extends ComponentProps<'div'>, ModalFocusHandlers {
  overlayClassName?: string
  closesOnBackdrop?: boolean
}

function Content({ isAlert, closesOnBackdrop = !isAlert, ...props }: ContentProps & { isAlert?: boolean }) {
  const { overlayClassName, onOpenAutoFocus, onCloseAutoFocus, 'aria-label': label, ...panel } = props
  const { titleId, descriptionId, requestClose } = use(OpenDialog)

  return (
    <ModalLayer
      role={isAlert ? 'alertdialog' : undefined}
      className={overlayClassName}
      aria-label={label}
      aria-labelledby={label ? undefined : titleId}
      aria-describedby={descriptionId}
      onEscape={requestClose}
      onBackdropClick={closesOnBackdrop ? requestClose : undefined}
      onOpenAutoFocus={onOpenAutoFocus}
      onCloseAutoFocus={onCloseAutoFocus}
    >
      <div {...panel} />
    </ModalLayer>
  )
}

interface DialogContentProps extends ContentProps {
  /** `lg` holds a bar, panes and a footer; `document` a bar and one long text. */
  size?: 'default' | 'lg' | 'document'
  showCloseButton?: boolean
}

export function DialogContent({ size = 'default', showCloseButton = true, children, ...props }: DialogContentProps) {
  const { requestClose } = use(OpenDialog)
  return (
    <Content data-slot="dialog-content" data-size={size} {...props}>
      {children}
      {showCloseButton && <CloseButton label="关闭弹窗" data-slot="dialog-close" onClick={requestClose} />}
    </Content>
  )
}

/** Asks for a decision: neither a close button nor the backdrop ends it. */
export function AlertDialogContent({ size = 'default', ...props }: ContentProps & { size?: 'default' | 'sm' }) {
  return <Content isAlert data-slot="alert-dialog-content" data-size={size} {...props} />
}

export function DialogHeader(attributes: ComponentProps<'div'>) {
  return <div data-slot="dialog-header" {...attributes} />
}

export function DialogFooter(attributes: ComponentProps<'div'>) {
  return <div data-slot="dialog-footer" {...attributes} />
}

export function DialogTitle(attributes: ComponentProps<'h2'>) {
  return <h2 id={use(OpenDialog).titleId} data-slot="dialog-title" {...attributes} />
}

export function DialogDescription(attributes: ComponentProps<'p'>) {
  return <p id={use(OpenDialog).descriptionId} data-slot="dialog-description" {...attributes} />
}

/** Closes the dialog after its own `onClick`, unless that prevents the default. */
export function AlertDialogCancel({ variant = 'secondary', onClick, ...props }: ButtonProps) {
  const { requestClose } = use(OpenDialog)
  return (
    <Button
      variant={variant}
      onClick={event => {
        onClick?.(event)
        if (!event.defaultPrevented) requestClose()
      }}
      {...props}
    />
  )
}
