import type { Protocol } from 'devtools-protocol'
import { Emitter, type Unsubscribe } from '../../lib/pure/emitter.ts'
import type { Session } from '../chromium/session.ts'
import { resume, type Targets } from '../chromium/targets.ts'
import { pausedRequests } from './page/requests.ts'

const guestTypes = ['other', 'webview']

/** A guest's target, with the requests that it made before anybody knew whose it is. */
export interface Arrival {
  session: Session
  heldRequests: Protocol.Fetch.RequestPausedEvent[]
}

/** A blank guest is known by the address that it is at, a pop-up by the one that it sets out for. */
export type ArrivalKind = 'blank' | 'popup'

interface Unclaimed extends Arrival {
  stopWatching: Unsubscribe[]
}

/**
 * Pairs new targets with their elements, between which Chromium shows no link: a pop-up is known by its opener, any
 * other guest by the first address that it goes to.
 */
export class Arrivals {
  readonly events = new Emitter<{ opened: [openerId: string] }>()
  readonly close: Unsubscribe
  private readonly unclaimed = new Set<Unclaimed>()
  private readonly expected = new Set<{ kind: ArrivalKind; url: string; take(arrival: Arrival): void }>()

  constructor(targets: Targets) {
    this.close = targets.addKeeper(session => {
      const isGuest = guestTypes.includes(session.target?.type ?? '')
      if (isGuest) this.hold(session)
      return isGuest
    })
  }

  /** The oldest, for Chromium tells of pop-ups in the order of their targets. A middle click has made none. */
  takeOpenedBy(isOpener: (targetId: string) => boolean): Arrival | undefined {
    const found = [...this.unclaimed].find(({ session }) => isOpener(session.target?.openerId ?? ''))
    return found && this.claim(found)
  }

  /** `take` gets a pop-up before its first request. */
  expect(kind: ArrivalKind, url: string, take: (arrival: Arrival) => void): Unsubscribe {
    const expectation = { kind, url, take }
    this.expected.add(expectation)
    return () => void this.expected.delete(expectation)
  }

  private hold(session: Session): void {
    const arrival: Unclaimed = { session, heldRequests: [], stopWatching: [] }
    arrival.stopWatching = [
      session.events.on('Fetch.requestPaused', paused => arrival.heldRequests.push(paused)),
      session.events.on('Page.frameStartedNavigating', ({ url }) => this.match(arrival, 'popup', url)),
      session.events.on('Page.frameStoppedLoading', () => this.lookAt(arrival)),
      session.events.on('ended', () => this.claim(arrival)),
    ]
    this.unclaimed.add(arrival)
    session.post('Fetch.enable', pausedRequests)
    session.post('Page.enable')
    resume(session)
    if (session.target?.openerId) this.events.emit('opened', session.target.openerId)
    // Chromium doesn't hold a blank page, which may have loaded by now.
    else this.lookAt(arrival)
  }

  private lookAt(arrival: Unclaimed): void {
    arrival.session.send('Page.getFrameTree').then(
      ({ frameTree: { frame } }) => this.match(arrival, 'blank', frame.url + (frame.urlFragment ?? '')),
      // The target has gone, and needs no owner.
      () => {},
    )
  }

  private match(arrival: Unclaimed, kind: ArrivalKind, url: string): void {
    const expectation = [...this.expected].find(expectation => expectation.kind === kind && expectation.url === url)
    if (!expectation || !this.unclaimed.has(arrival) || arrival.session.target?.openerId) return
    this.expected.delete(expectation)
    expectation.take(this.claim(arrival))
  }

  private claim(arrival: Unclaimed): Arrival {
    for (const stop of arrival.stopWatching) stop()
    this.unclaimed.delete(arrival)
    return arrival
  }
}
