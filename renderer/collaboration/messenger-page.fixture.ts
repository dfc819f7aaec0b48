/*
 * Builds the signed-in page that the collaboration tests start from. The fake desktop answers the
 * window's own questions with fixed values and passes each business request to the test's `serve`,
 * which by default replies with an empty object.
 */
import { onTestFinished } from 'vitest'
import type { BusinessReply, BusinessRequest } from '../../common/account/index.ts'
import type { AppSnapshot } from '../../common/app-snapshot.ts'
import type { WindowPresence } from '../../common/presence.ts'
import { FakeDesktop } from '../../tests/support/window/fake-desktop.ts'
import { aPageOn, aReply, pass } from '../base/page.fixture.ts'
import { resetCollaborationWindowState } from './sync/collaboration-sync.ts'
import { watchDesktopPresence } from './sync/window-presence.ts'

export const inFront: WindowPresence = { phase: 'running', visible: true, minimized: false, focused: true }

type Serve = (request: BusinessRequest) => BusinessReply | Promise<BusinessReply>

/** A page that is signed in under revision 1 and stands in front, with a test in place of the service. */
export async function aMessengerPage(serve: Serve = () => aReply({})) {
  // The snapshot holds nothing but the account, hence the cast.
  const fake = new FakeDesktop()
    .answer('vrd:snapshot', () => ({ account: { status: 'signed-in', revision: 1 } }) as AppSnapshot)
    .answer('vrd:desktop-presence', () => inFront)
    .answer('vrd:collaboration-view', () => [])
    .answer('vrd:business-request', serve)
  const page = aPageOn(fake)
  onTestFinished(watchDesktopPresence())
  // The window's state outlives a page, so it is reset before the next test.
  onTestFinished(resetCollaborationWindowState)
  // Lets the first answers arrive before the test begins.
  await pass()
  return { fake, ...page }
}
