/*
 * Fills the dock below the conversation with save errors, the progress of the turn and the message
 * box. The outer component follows just the session id and its save error, while the inner one
 * follows the whole workbench state, which includes the typed text. What the user does in the
 * message box goes back to the workbench as requests for the shown session, and files go to the
 * attachment intake.
 */
import { ForkSourceLink, useStore } from '../../base/index.ts'
import { ComposerDock, SessionComposer, useArchivedSession } from '../../composer/index.ts'
import { composerStatusText, StatusLine, type TimelineScroll } from '../../timeline/index.ts'
import { Button } from '../../ui/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'
import { selectSessionId } from '../workbench/selectors.ts'
import { TurnProgress } from './turn-progress.tsx'

interface ComposerHostProps {
  page: WorkspaceStore
  scroll: TimelineScroll
  visible: boolean
}

export function ComposerHost({ page, scroll, visible }: ComposerHostProps) {
  const sessionId = useStore(page.workbench, selectSessionId) ?? ''
  // Errors are kept by session, so a draft that couldn't be saved elsewhere shows no line here.
  const saveError = useStore(page.viewState, ({ errors }) => errors[sessionId])

  return (
    <ComposerDock scroll={scroll} visible={visible}>
      {saveError && (
        <StatusLine>
          {saveError}
          <Button variant="ghost" size="sm" onClick={() => page.viewState.retry(sessionId)}>
            重试保存
          </Button>
        </StatusLine>
      )}
      {visible && <TurnProgress workbench={page.workbench} />}
      <Composer page={page} onFollow={scroll.jumpToLatest} />
    </ComposerDock>
  )
}

/** The only view that a key redraws. */
function Composer({ page, onFollow }: { page: WorkspaceStore; onFollow: () => void }) {
  const { workbench, attachments } = page
  // Without a selector this redraws on any change of the store, which is why it's kept apart from
  // the dock around it.
  const { view, text, busy, sending, stopping, opening } = useStore(workbench)
  const { uploading } = useStore(attachments)
  const archived = useArchivedSession(view)
  // Stays below the hooks, since React needs them to run in the same order on every render.
  if (!view) return null
  const sessionId = view.sessionId ?? ''
  // Goes with each queue operation, so a request names the revision of the queue that was on
  // screen.
  const { revision } = view.composer
  const status = composerStatusText(view.state, sending)

  // Opening a session, or failing to load it, blocks the composer through `busy` but not
  // `modelBusy`, which follows running requests alone. An early send is dropped while files are
  // uploading, or the message could leave without them.
  return (
    <>
      {view.forkSource && <ForkSourceLink revision={page.accountRevision} id={sessionId} source={view.forkSource} />}
      {status && <StatusLine icon="LoaderCircle">{status}</StatusLine>}
      <SessionComposer
        view={view}
        text={text}
        archived={archived}
        accountRevision={page.accountRevision}
        busy={busy || opening || Boolean(view.sessionLoadError)}
        modelBusy={busy}
        stopping={stopping}
        uploading={uploading}
        onText={typed => workbench.edit(typed)}
        onFiles={files => attachments.add(files)}
        onRemove={id => workbench.execute({ kind: 'attachmentRemove', sessionId, id })}
        onAction={operation =>
          workbench.execute({ kind: 'composer', sessionId, revision, operation }, { adoptDraft: true })
        }
        onStop={() => workbench.execute({ kind: 'stop', sessionId })}
        onFollow={onFollow}
        onEarlySend={() => !uploading && workbench.sendOnceOpen()}
      />
    </>
  )
}
