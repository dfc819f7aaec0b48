/*
 * Asks the desktop for the account revision that share requests carry, and for the list of share
 * jobs. One reader of the revision answers undefined when it has none, and the other throws, with
 * the caller's own sentence if nobody is signed in.
 */
import type { ShareJobSummary } from '../../common/sharing/index.ts'
import { askDesktop, askDesktopOrThrow } from '../base/index.ts'

/** Nothing while nobody is signed in, or that can't be told. */
export async function findRevision(): Promise<number | undefined> {
  const snapshot = await askDesktop(() => window.desktop.snapshot())
  return snapshot.ok && snapshot.value.account.status === 'signed-in' ? snapshot.value.account.revision : undefined
}

export async function readRevision(messageIfSignedOut: string): Promise<number> {
  const { account } = await askDesktopOrThrow(() => window.desktop.snapshot())
  if (account.status !== 'signed-in') throw new Error(messageIfSignedOut)
  return account.revision
}

/** Newest first. */
export async function readJobs(revision: number): Promise<ShareJobSummary[]> {
  return (await askDesktopOrThrow(() => window.desktop.share({ kind: 'jobs', revision }))).jobs
}
