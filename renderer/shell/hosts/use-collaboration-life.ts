import { useEffect, useLayoutEffect } from 'react'
import type { AccountState } from '../../../common/account/index.ts'
import {
  prewarmImages,
  reportViewedConversation,
  resetCollaborationWindowState,
  startCollaborationSync,
  watchDesktopPresence,
} from '../../collaboration/index.ts'

/** The part of the messenger that lives as long as an account does, whichever page is shown. */
export function useCollaborationLife({ status, revision }: AccountState, isMessengerShown: boolean): void {
  const signedInRevision = status === 'signed-in' ? revision : undefined

  useEffect(watchDesktopPresence, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: it runs before another account is painted.
  useLayoutEffect(() => resetCollaborationWindowState, [status, revision])
  useEffect(() => {
    if (signedInRevision === undefined) return
    prewarmImages(signedInRevision)
    return startCollaborationSync(signedInRevision)
  }, [signedInRevision])
  useEffect(() => {
    // The messenger itself says which conversation is on screen.
    if (!isMessengerShown && signedInRevision !== undefined) reportViewedConversation(signedInRevision, null)
  }, [isMessengerShown, signedInRevision])
}
