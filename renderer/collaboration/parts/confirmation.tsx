/*
 * Shows a question with a cancel and a confirm button, and keeps no state itself: the parent opens
 * it by rendering it, and passes in the progress and the error.
 */
import type { ReactNode } from 'react'
import {
  AlertDialog,
  AlertDialogContent,
  Button,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
} from '../../ui/index.ts'

interface ConfirmationProps {
  /** Its accessible name, where that isn't the question. */
  label?: string
  question: string
  cancelLabel: string
  confirmLabel: string
  running: boolean
  /**
   * An empty string means no failure, and then no error is drawn.
   */
  error: string
  onConfirm: () => void
  onCancel: () => void
  children: ReactNode
}

/** Asks before something that can't be undone. It stays open while that runs, and after a failure. */
export function Confirmation(props: ConfirmationProps) {
  // The dialog's own close requests are ignored while `running` is true, and both buttons are
  // disabled then, so neither callback is called in the middle of the work.
  const { running, error, onCancel } = props
  return (
    <AlertDialog open onOpenChange={() => !running && onCancel()}>
      <AlertDialogContent aria-label={props.label}>
        <DialogHeader>
          <DialogTitle>{props.question}</DialogTitle>
          <DialogDescription>{props.children}</DialogDescription>
        </DialogHeader>
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          <Button autoFocus disabled={running} onClick={onCancel}>
            {props.cancelLabel}
          </Button>
          <Button variant="danger" disabled={running} onClick={props.onConfirm}>
            {props.confirmLabel}
          </Button>
        </DialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
