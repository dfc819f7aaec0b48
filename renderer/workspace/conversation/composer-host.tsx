import { ForkSourceLink, useStore } from '../../base/index.ts'
import { SessionComposer, useArchivedSession } from '../../composer/index.ts'
import type { WorkspaceStore } from '../page/workspace-store.ts'

/** The only view that a key redraws. */
export function ComposerHost({ page, onFollow }: { page: WorkspaceStore; onFollow: () => void }) {
  const { workbench, attachments } = page
  const { view, text, busy, stopping } = useStore(workbench)
  const { uploading } = useStore(attachments)
  const archived = useArchivedSession(view)
  if (!view || !(view.sessionId || view.archived)) return null
  const sessionId = view.sessionId ?? ''
  const { revision } = view.composer

  return (
    <div className="vrd-file-composer-host">
      {view.forkSource && <ForkSourceLink revision={page.accountRevision} id={sessionId} source={view.forkSource} />}
      <SessionComposer
        view={view}
        text={text}
        archived={archived}
        accountRevision={page.accountRevision}
        busy={busy || Boolean(view.sessionLoadError)}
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
      />
    </div>
  )
}
