/*
 * Creates the session operations for a part of the window, hands them down through a context and
 * draws the dialog and the failure notice from their state. A menu below calls an operation, the
 * operation changes the state, and the views here follow. The notice is a separate component, so
 * that it can be placed anywhere under the provider.
 */
import { createContext, type ReactNode, use } from 'react'
import { Button } from '../../ui/index.ts'
import { ErrorReportNotice } from '../failures/error-report-notice.tsx'
import { windowNavigation } from '../navigation/window-navigation.ts'
import { useOwnedStore, useStore } from '../store/index.ts'
import { SessionEditDialog } from './session-edit-dialog.tsx'
import { SessionOperations } from './session-operations.ts'
import { sessionShortcutsOf } from './use-session-shortcuts.ts'

const OperationsContext = createContext<SessionOperations | null>(null)

/** It belongs to one account, so that no dialog outlives the account that it is about. */
export function SessionOperationsProvider({ revision, children }: { revision: number; children: ReactNode }) {
  const operations = useOwnedStore(
    () =>
      new SessionOperations({
        desktop: window.desktop,
        navigation: windowNavigation,
        shortcuts: sessionShortcutsOf(revision),
        revision,
      }),
  )
  // Drawn here rather than in the menu that asked for it, so the dialog survives when that menu or
  // its row disappears.
  const dialog = useStore(operations, state => state.dialog)
  return (
    <OperationsContext value={operations}>
      {children}
      {dialog && <SessionEditDialog operations={operations} edit={dialog} />}
    </OperationsContext>
  )
}

export function useSessionOperations(): SessionOperations | null {
  // Null outside the provider, so callers must be ready to do without the operations.
  return use(OperationsContext)
}

export function SessionOperationNotice() {
  const operations = useSessionOperations()
  return operations && <FailureNotice operations={operations} />
}

function FailureNotice({ operations }: { operations: SessionOperations }) {
  const failure = useStore(operations, state => state.failure)
  if (!failure) return null
  // Two failures with the same text differ in `id`, so the key mounts a fresh notice for the
  // second. `retry` is present just for a copy whose outcome is still open.
  const { id, text, retry } = failure
  return (
    <ErrorReportNotice
      key={id}
      flush
      role="alert"
      noticeKey={text}
      errorId={id}
      onDismiss={() => operations.dismissFailure()}
    >
      {text}
      {retry && (
        <Button size="sm" variant="secondary" onClick={retry}>
          重试查询
        </Button>
      )}
    </ErrorReportNotice>
  )
}
