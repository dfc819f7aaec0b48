import type { BusinessChangesEvent } from '../../../common/account/index.ts'
import { withdrawsContent } from '../../../common/collaboration/index.ts'
import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { SingleFlight } from '../../../lib/pure/waiting/single-flight.ts'
import { askDesktop, endAll, raiseWindowEvent } from '../../base/index.ts'
import {
  applyCollaborationChangePage,
  resetConversationViews,
  warmConversationViews,
} from '../history/current-views.ts'
import { renewMediaLeases } from '../media/media-leases.ts'
import { dropCollaborationMedia, resetMedia, sweepExpiredImages, warmImages } from '../media/window-media.ts'
import { collaborationPushWindow } from './poll-timing.ts'
import { canSync, onPresenceChange } from './window-presence.ts'

const renewEveryMs = 20_000
const sweepEveryMs = 1000

/** Runs for as long as one account revision is signed in, whichever page is shown. */
export function startCollaborationSync(revision: number): Unsubscribe {
  const renewals = new SingleFlight<void>()
  const report = (foreground: boolean) => void askDesktop(() => window.desktop.businessSync({ revision, foreground }))

  function renew(): void {
    if (canSync()) void renewals.run(renewMediaLeases)
  }
  function wake(): void {
    report(canSync())
    renew()
  }

  const timers = [setInterval(renew, renewEveryMs), setInterval(sweepExpiredImages, sweepEveryMs)]
  const stopListening = endAll(
    onPresenceChange(wake),
    window.desktop.onBusinessChanges(event => event.revision === revision && hear(event)),
  )
  wake()
  return () => {
    stopListening()
    for (const timer of timers) clearInterval(timer)
    collaborationPushWindow.set(false)
    isFeedDown = false
    report(false)
  }
}

/** The change feed's last request has failed. */
let isFeedDown = false

function hear(event: BusinessChangesEvent): void {
  const { domain, online, baseline, page } = event
  if (domain === 'collaboration') {
    collaborationPushWindow.set(online)
    if (page) applyCollaborationChangePage(page)
    if (page && withdrawsContent(page)) dropCollaborationMedia()
    // The pollers get over an outage by themselves. A picture or a further page waits until somebody asks again.
    if (online && isFeedDown) raiseWindowEvent('vrd:collaboration-retry')
    isFeedDown = !online
  }
  if (baseline || page?.reset_required || page?.items.length) raiseWindowEvent('vrd:business-changes', event)
}

/** Fetches what the messenger will show first from the desktop's caches, before anybody opens it. */
export function prewarmImages(revision: number): void {
  void warmConversationViews(revision)
  void warmImages(revision)
}

/** All that the window keeps of the messenger belongs to one account. */
export function resetCollaborationWindowState(): void {
  resetConversationViews()
  resetMedia()
}
