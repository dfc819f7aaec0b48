/*
 * Connects a cloud session to the sharing dialog. An answer's forward action and the share button
 * both call `open.share`, the first with an answer and the second without. The dialog is drawn as
 * long as the session's store has a `sharing` state.
 */
import { useMemo } from 'react'
import { useShareViews, useStore } from '../../base/index.ts'
import type { AnswerHost } from '../../timeline/index.ts'
import { IconButton } from '../../ui/index.ts'
import type { OpenSession } from '../session/open-session.ts'
import type { OfSession } from './cloud-item.tsx'

function useSharedSession({ refresh, target }: OpenSession) {
  // An empty id from the snapshot is passed over as well, in favour of the target's and at last of
  // an empty string.
  const sessionId = useStore(refresh, ({ snapshot }) => snapshot?.session_id || target.sessionId || '')
  return { sessionId, cloudComputerId: target.computerId }
}

export function useCloudAnswerHost({ view, open }: OfSession): AnswerHost {
  const { sessionId, cloudComputerId } = useSharedSession(open)
  // Only an explicit `false` forbids sharing. A service that doesn't mention the capability allows
  // it.
  const mayShare = useStore(view, ({ conditions }) => conditions.capabilities.share !== false)
  return useMemo(
    () => ({
      sessionId,
      cloudComputerId,
      revision: view.revision,
      onForward: mayShare ? answer => open.share({ answer }) : undefined,
    }),
    [view, open, sessionId, cloudComputerId, mayShare],
  )
}

export function CloudShareButton({ view, open }: OfSession) {
  const { isOffered, active } = useStore(view, ({ conditions }) => ({
    isOffered: conditions.conversationVisible && conditions.capabilities.share !== false,
    active: conditions.active,
  }))
  // Without a session id there is nothing to share yet. During a running turn the button stays in
  // place but is disabled.
  if (!isOffered || !open.target.sessionId) return null
  return <IconButton icon="Share2" label="分享对话" disabled={active} onClick={() => open.share({})} />
}

export function CloudShareDialog({ open }: { open: OpenSession }) {
  const { ShareDialog } = useShareViews()
  const session = useSharedSession(open)
  const sharing = useStore(open, state => state.sharing)
  return sharing ? <ShareDialog {...session} {...sharing} onClose={() => open.share(undefined)} /> : null
}
