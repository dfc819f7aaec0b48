/*
 * Shows the failures of the file workbench above one another: a failed edit recovery with a button
 * to try again, and below it a single notice for the other kinds.
 */
import { ErrorReportNotice, useStore } from '../base/index.ts'
import { Button, Notice, NoticeFooter } from '../ui/index.ts'
import type { FileWorkbenchStore } from './file-workbench-store.ts'

export function WorkbenchFailures({ files }: { files: FileWorkbenchStore }) {
  const openError = useStore(files.documents, state => state.openError)
  const treeError = useStore(files.tree, state => state.treeError)
  const { operationError } = useStore(files.access)
  const { recoveryError } = useStore(files.recovery)
  // The first text that is not empty wins, so a tree failure shows only when neither opening nor
  // an operation failed.
  const error = openError || operationError || treeError

  return (
    <div className="vrd-file-failures">
      {recoveryError && (
        <Notice tone="warning" icon="CircleAlert">
          <span>{recoveryError}</span>
          <NoticeFooter>
            <Button size="sm" onClick={() => files.recovery.restoreEditRecovery()}>
              重试编辑恢复
            </Button>
          </NoticeFooter>
        </Notice>
      )}
      {error && (
        <ErrorReportNotice role="alert" noticeKey={error} onDismiss={() => files.dismissErrors()}>
          {error}
        </ErrorReportNotice>
      )}
    </div>
  )
}
