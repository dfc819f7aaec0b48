/*
 * Works out how far a root turn has taken in the work of its children. Each completed child turn
 * is reduced to a digest, and the root's own history is searched for the digests it was shown and
 * for those noted when it registered deliverables. `verificationOf` compares the two sides, so a
 * child whose content has changed since is pending again.
 */
import type { ChildTurnSummary, RootTurnSummary, TurnFileRecord } from '../../../../common/conversation/index.ts'
import type { RuntimeItem } from '../../../../common/runtime/index.ts'
import { fieldsOf } from '../../../../lib/pure/records.ts'
import { sha256Hex } from '../../../../lib/sha256.ts'
import { parseDeliverables } from '../../display/deliverables.ts'
import { listOf } from '../../display/item-text.ts'
import { answersOf, isSummaryCall } from './interaction-refs.ts'

/** A child's turn at the content that the root has read. It goes to the model and comes back in the root's history. */
export interface ReviewedChild {
  threadId: string
  turnId: string
  digest: string
}

/** What a root turn's own history says that it has read and registered. */
interface RecordedReview {
  read: unknown[]
  readAtRegistration: unknown[]
  registeredPaths: string[]
}

/** Stored digests depend on the order of the records' keys. */
function reviewOf({ verification: _, ...child }: ChildTurnSummary, files: TurnFileRecord[]): ReviewedChild {
  // The records of the child's files are part of the digest, so a later change to one of them
  // makes an earlier review count no more.
  const operations = files.filter(({ path }) => child.files.includes(path))
  // The verification is left out of the digest because it is itself derived from comparing
  // digests.
  return { threadId: child.threadId, turnId: child.turnId, digest: sha256Hex(JSON.stringify({ ...child, operations })) }
}

export function completedChildren({ children, files }: RootTurnSummary): ReviewedChild[] {
  return children.filter(({ status }) => status === 'completed').map(child => reviewOf(child, files))
}

export function isAmong(reviews: unknown[], { threadId, turnId, digest }: ReviewedChild): boolean {
  return reviews.map(fieldsOf).some(it => it.threadId === threadId && it.turnId === turnId && it.digest === digest)
}

export function recordedReview(rootItems: RuntimeItem[], rootTurnId: string): RecordedReview {
  // Only the first answer of each summary call is used, and a call without answers adds nothing.
  const pages = rootItems.filter(isSummaryCall).flatMap(item => answersOf(item).slice(0, 1))
  // The last page for this turn wins. Pages about other turns are passed over.
  const lastPage = pages.findLast(page => page.rootTurnId === rootTurnId && Array.isArray(page.reviewedChildren))
  const registration = rootItems.findLast(parseDeliverables)
  return {
    read: listOf(lastPage?.reviewedChildren),
    readAtRegistration: listOf(registration && answersOf(registration)[0]?.subagentReview),
    registeredPaths: parseDeliverables(registration)?.map(({ path }) => path) ?? [],
  }
}

/**
 * Suppose a completed child wrote `a.csv`. It is pending while its digest appears nowhere, read
 * once a summary page held the digest, and registered once the registration held it and `a.csv` is
 * among the registered paths. If the registration held the digest but registered other paths, it
 * stays read.
 */
export function verificationOf(
  child: ChildTurnSummary,
  files: TurnFileRecord[],
  { read, readAtRegistration, registeredPaths }: RecordedReview,
): ChildTurnSummary['verification'] {
  if (child.status !== 'completed') return 'pending_root_review'
  const review = reviewOf(child, files)
  // A registration made with an older digest does not count, but a later page with the current one
  // still does.
  if (!isAmong(readAtRegistration, review)) return isAmong(read, review) ? 'read_by_root' : 'pending_root_review'
  return outputPathsOf(child).some(path => registeredPaths.includes(path)) ? 'registered_by_root' : 'read_by_root'
}

/**
 * A path that is both a file and a deliverable appears twice.
 */
export function outputPathsOf({ files, deliverables }: ChildTurnSummary): string[] {
  return [...files, ...deliverables.map(({ path }) => path)]
}
