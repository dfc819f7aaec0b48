/*
 * Asks for a confirmation and leaves the outcome to its caller, through one callback for
 * cancelling and one for starting.
 */
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  Button,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/index.ts'

interface CloudStartTermsDialogProps {
  /**
   * Blocks only the start button, so cancelling stays possible.
   */
  busy: boolean
  onCancel: () => void
  onStart: () => void
}

/** Asked before a computer is started under other terms than it last ran under. */
export function CloudStartTermsDialog({ busy, onCancel, onStart }: CloudStartTermsDialogProps) {
  // As `open` is fixed, a request to close counts as cancelling, and the caller has to unmount the
  // dialog.
  return (
    <AlertDialog open onOpenChange={onCancel}>
      <AlertDialogContent size="sm">
        <DialogHeader>
          <DialogTitle>启动云端电脑</DialogTitle>
        </DialogHeader>
        <DialogFooter>
          <AlertDialogCancel>取消</AlertDialogCancel>
          <Button variant="primary" disabled={busy} onClick={onStart}>
            确认并启动
          </Button>
        </DialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
