/*
 * Shows the one question that the editing store has open, if there is one. `questionOf` turns the
 * dialog's kind into a title and a list of choices, and the component draws a button for each
 * beside the cancel button. A choice runs as a file command and doesn't close the dialog itself,
 * so after a failed save the question can stay open with the error in it.
 */
import { useStore } from '../../base/index.ts'
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  Button,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
} from '../../ui/index.ts'
import type { FileWorkbenchStore } from '../file-workbench-store.ts'
import type { EditDialog, EditingStore } from './editing-store.ts'

/**
 * The label also serves as the button's React key, so labels within one question must differ.
 */
interface Question {
  title: string
  choices: [label: string, variant: 'primary' | 'secondary', task: () => unknown][]
}

export function EditDialogs({ files: { access, editing } }: { files: FileWorkbenchStore }) {
  const { dialog } = useStore(editing)
  const { operationError } = useStore(access)
  if (!dialog) return null
  const { title, choices } = questionOf(dialog, editing)

  // Mounted only while a dialog is set, so a change of the open state can only mean closing, and
  // its argument is ignored.
  return (
    <AlertDialog open onOpenChange={() => editing.closeDialog()}>
      <AlertDialogContent className="vrd-file-dialog">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
        </DialogHeader>
        {dialog.kind === 'compare' && <pre className="vrd-compare">{dialog.text}</pre>}
        {/* The workbench's own alert lies under the backdrop, or on a tab that isn't shown. */}
        {operationError && <InlineError>{operationError}</InlineError>}
        <DialogFooter>
          <AlertDialogCancel>取消</AlertDialogCancel>
          {choices.map(([label, variant, task]) => (
            <Button key={label} variant={variant} onClick={() => access.runFileCommand(task)}>
              {label}
            </Button>
          ))}
        </DialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}

/**
 * Building a question has no effect yet, because the tasks are closures that run on a click. There
 * is no default case, so under strict type checks a new kind without a case fails to compile.
 */
function questionOf(dialog: EditDialog, editing: EditingStore): Question {
  switch (dialog.kind) {
    case 'compare':
      return { title: '磁盘内容（当前编辑保留在编辑器中）', choices: [] }
    case 'reload':
      // Reloading uses the file that the dialog carries. Overwriting below passes only the path.
      return {
        title: '放弃当前未保存内容并重新载入？',
        choices: [['确定', 'primary', () => editing.reload(dialog.path, dialog.file)]],
      }
    case 'overwrite':
      return {
        title: '确认用当前编辑内容覆盖磁盘版本？',
        choices: [['确定', 'primary', () => editing.overwrite(dialog.path)]],
      }
    case 'close':
      return {
        title: '文件尚未保存',
        choices: [
          ['放弃并关闭', 'secondary', () => editing.finishClose(dialog.path, { save: false })],
          ['保存并关闭', 'primary', () => editing.finishClose(dialog.path, { save: true })],
        ],
      }
    case 'leave':
      return {
        title: '保存更改后离开？',
        choices: [
          ['放弃更改', 'secondary', () => editing.finishLeave({ save: false })],
          ['全部保存', 'primary', () => editing.finishLeave({ save: true })],
        ],
      }
  }
}
