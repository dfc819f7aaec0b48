/*
 * Gives the literature dialogs their common frame of title, content and close button.
 */
import type { ReactNode } from 'react'
import { CloseButton, Dialog, DialogContent, DialogHeader, DialogTitle } from '../../../ui/index.ts'

interface LiteratureDialogProps {
  title: string
  onClose: () => void
  children: ReactNode
}

/**
 * It is open for as long as it is mounted, so onClose has to make the caller stop rendering it.
 * The dialog's own wish to close and the close button both end there.
 */
export function LiteratureDialog({ title, onClose, children }: LiteratureDialogProps) {
  return (
    <Dialog open onOpenChange={onClose}>
      {/* A click beside the dialog mustn't throw a typed abstract away. */}
      <DialogContent className="vrd-literature-dialog" showCloseButton={false} closesOnBackdrop={false}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        {children}
        <CloseButton label="关闭" data-slot="dialog-close" onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
