/*
 * Builds sample data for tests of sharing: a page on a fake desktop, and candidates, sources and
 * jobs with sensible defaults. The overrides are spread last, so a test names only the fields it
 * cares about.
 */
import type { ShareCandidate, ShareJobSummary, ShareSource, ShareTargetSummary } from '../../common/sharing/index.ts'
import { aPageOn } from '../base/page.fixture.ts'
import { StandingDesktop } from '../shell/desktop.fixture.ts'

export const deliveryId = `delivery_${'a'.repeat(32)}`

/** Signed in, with the page's clock in the test's hands. */
export function aSharingPage() {
  const fake = new StandingDesktop()
  return { fake, ...aPageOn(fake) }
}

export function aCandidate(order: number, more: Partial<ShareCandidate> = {}): ShareCandidate {
  // The text carries the order, so that candidates can be told apart on screen.
  const parts = [{ id: 'p', revision: '1', kind: 'text', text: `第 ${order} 段` } as const]
  return { id: `c${order}`, revision: '1', order, author: '我', parts, ...more }
}

export function aSource(candidates: ShareCandidate[], more: Partial<ShareSource> = {}): ShareSource {
  return { kind: 'agent_transcript', id: 's', revision: '1', title: '对话', candidates, ...more }
}

export function aJob(
  id: string,
  target: Partial<ShareTargetSummary>,
  more?: Partial<ShareJobSummary>,
): ShareJobSummary {
  // The target's fields are laid over one confirmed friend. Passing targets in the last argument
  // replaces this whole list.
  const targets: ShareTargetSummary[] = [{ kind: 'friend', id: 'f', status: 'confirmed', messageIds: ['m'], ...target }]
  return { id, title: id, createdAt: new Date().toISOString(), expiresAt: null, status: 'completed', targets, ...more }
}
