/*
 * Gives the group dialogs a common frame with a title, an optional description and a close button.
 * It is open for as long as it is mounted, so the parent closes it by no longer rendering it, in
 * answer to `onClose`.
 */
import type { ReactNode } from 'react'
import { useMessages } from '../../../i18n/index.ts'
import { CloseButton, Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../../ui/index.ts'
import '../../parts/dialogs.css'

interface GroupDialogProps {
  title: string
  description?: string
  wide?: boolean
  onClose: () => void
  children: ReactNode
}

export function GroupDialog({ title, description, wide, onClose, children }: GroupDialogProps) {
  const { translate } = useMessages('collaboration')
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className={wide ? 'collaboration-wide-dialog' : undefined} showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {description && <DialogDescription className="collaboration-discussed">{description}</DialogDescription>}
        </DialogHeader>
        {children}
        <CloseButton label={translate('common:close')} data-slot="dialog-close" onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
