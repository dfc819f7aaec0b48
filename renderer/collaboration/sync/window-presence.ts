import { onlineManager } from '@tanstack/react-query'
import type { ConversationRef } from '../../../common/account/index.ts'
import { isForegroundPresence, type WindowPresence } from '../../../common/presence.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { askDesktop, endAll, isOnline, onWindowEvent, raiseWindowEvent } from '../../base/index.ts'

let presence: WindowPresence | undefined

/** The page can't tell by itself that its window is minimised, or that the application is about to quit. */
export function watchDesktopPresence(): Unsubscribe {
  let isAnswerWanted = true
  function take(latest: WindowPresence): void {
    isAnswerWanted = false
    presence = latest
    raiseWindowEvent('vrd:native-window-change')
  }
  void askDesktop(window.desktop.desktopPresence).then(answer => answer.ok && isAnswerWanted && take(answer.value))
  return endAll(window.desktop.onDesktopPresence(take), () => {
    isAnswerWanted = false
    presence = undefined
  })
}

function isWindowActive(): boolean {
  return !document.hidden && presence?.visible === true && !presence.minimized
}

/** Only what an attentive window shows counts as read. */
export function isWindowAttentive(): boolean {
  return !document.hidden && presence !== undefined && isForegroundPresence(presence)
}

export function canSync(): boolean {
  return isWindowActive() && isOnline()
}

/** Whenever one of the three answers above may have changed. */
export function onPresenceChange(listener: () => void): Unsubscribe {
  document.addEventListener('visibilitychange', listener)
  return endAll(
    () => document.removeEventListener('visibilitychange', listener),
    onWindowEvent('vrd:native-window-change', listener),
    onlineManager.subscribe(listener),
  )
}

/** The desktop raises no notice for the conversation on screen. */
export function reportViewedConversation(revision: number, conversation: ConversationRef | null): void {
  void askDesktop(() => window.desktop.desktopConversation({ revision, conversation }))
}
