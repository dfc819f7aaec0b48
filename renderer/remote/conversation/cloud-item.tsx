/*
 * Picks the component that draws one timeline item of a cloud session, and gives it the session's
 * ways to open files, links and images. Compactions, questions and messages with cloud attachments
 * have their own components, and the rest go to the shared timeline item. The image reader is a
 * hook of its own because the sub-agents' panel uses it too.
 */
import { useEffect, useRef } from 'react'
import { isHitlOpen } from '../../../common/questions/index.ts'
import type { RemoteItem } from '../../../common/remote/index.ts'
import { useStore } from '../../base/index.ts'
import { HitlAnswerForm } from '../../composer/index.ts'
import { CompactionRow, StableTimelineItem, type TimelineItemProps } from '../../timeline/index.ts'
import type { CloudSessionStore } from '../session/cloud-session-store.ts'
import type { OpenSession } from '../session/open-session.ts'
import { AttachedMessage } from './attached-message.tsx'
import { readHistoryImage } from './history-image.ts'

export interface OfSession {
  view: CloudSessionStore
  open: OpenSession
}

export function CloudItem({ view, open, ...shown }: OfSession & TimelineItemProps) {
  const { id, type, cloudAttachments } = shown.item as RemoteItem
  const inspectImage = useImageInspection({ view, open })
  const links = { onFile: view.openFile, onWebLink: view.openWebLink }
  if (type === 'contextCompaction') return <CompactionRow running={shown.streaming} />
  if (type === 'hitl') return <SettledQuestion open={open} itemId={id} />
  // An empty list counts as none, and such a message is drawn as an ordinary item.
  if (cloudAttachments?.length) {
    const computer = { revision: view.revision, computerId: open.target.computerId }
    return <AttachedMessage {...shown} {...links} {...computer} attachments={cloudAttachments} />
  }
  return <StableTimelineItem {...shown} {...links} onInspectImage={() => inspectImage(id)} />
}

/** What it has begun to read is called off when the view goes. */
export function useImageInspection({ view: { revision }, open: { target } }: OfSession) {
  const reads = useRef<AbortController>(undefined)
  // The ref is read when the cleanup runs, so this aborts whichever controller is in use by then.
  useEffect(() => () => reads.current?.abort(), [])
  return (itemId: string, threadId?: string) => {
    // Reads share one controller, and one abort ends them all. An aborted controller can't be used
    // again, so the next read gets a new one.
    if (!reads.current || reads.current.signal.aborted) reads.current = new AbortController()
    return readHistoryImage({ revision, target, itemId, threadId }, reads.current.signal)
  }
}

/** An open one is asked at the conversation's end. */
function SettledQuestion({ open, itemId }: { open: OpenSession; itemId: string }) {
  // Without a record the form is still drawn, disabled, and its action does nothing: here a
  // question is only shown, not answered.
  const record = useStore(open.refresh, ({ snapshot }) => snapshot?.interactions?.hitl?.[itemId])
  if (record && isHitlOpen(record)) return null
  return <HitlAnswerForm disabled record={record} sessionId={open.target.sessionId ?? ''} onAction={async () => {}} />
}
