/*
 * Builds a share draft from a source by selecting its available candidates whole; `given` is
 * spread last, so it supplies the account revision and recipients and may replace the defaults.
 */
import { type ShareDraft, type ShareSource, selectWholeCandidate } from '../../../common/sharing/index.ts'
import { newId } from '../../../lib/pure/clock.ts'

/** What the dialog confirms when everything is ticked that can be. */
export function aShareDraft(
  source: ShareSource,
  given: Pick<ShareDraft, 'accountRevision' | 'recipients'> & Partial<ShareDraft>,
): ShareDraft {
  const { kind, id, revision, title } = source
  const selection = source.candidates.filter(({ unavailable }) => !unavailable).map(selectWholeCandidate)
  return { id: newId(), source: { kind, id, revision }, mode: 'merged', title, note: '', selection, ...given }
}
