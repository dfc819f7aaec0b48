/*
 * Holds the state of the rewards dialog: the loaded parts, the chosen section and the outcome of
 * the last copy. A load first asks the desktop who is signed in, then reads the rewards for that
 * account's revision, and either shows them or reports that nobody is signed in. Loading and
 * copying share the `problem` field, so each has to mind what the other left there.
 */
import { serviceEnvironment, updateHost } from '../../../common/build.ts'
import { downloadPageUrl } from '../../../common/updates/index.ts'
import { askDesktop, LatestRun, Store } from '../../base/index.ts'
import { invitationText } from './invitation-texts.ts'
import { type Rewards, readRewards } from './read-rewards.ts'
import type { Wording } from './wording.ts'

export type RewardsSection = 'invite' | 'shop' | 'code' | 'history'

interface RewardsState extends Partial<Omit<Rewards, 'problem'>> {
  /** Of the account whose data is shown. */
  revision: number
  /** The update channel, whose download page the invitation names. */
  channel: string
  loading: boolean
  problem?: Rewards['problem'] | 'copyFailed'
  copied: boolean
  section: RewardsSection
}

export class RewardsStore extends Store<RewardsState> {
  private readonly loads = new LatestRun(this.signal)

  constructor(private readonly onSignedOut: () => void) {
    super({ revision: 0, channel: '', loading: true, copied: false, section: 'invite' })
  }

  /** What was loaded before stays on screen meanwhile, as does the button that asked for this. */
  readonly load = async (): Promise<void> => {
    this.set({ loading: true })
    try {
      await this.loads.run(readForCurrentAccount, loaded =>
        loaded ? this.set({ ...loaded, loading: false }) : this.onSignedOut(),
      )
    } catch {
      this.set({ loading: false, problem: 'failed' })
    }
  }

  /**
   * The "copied" mark belongs to the section that was left, so it goes with it.
   */
  select(section: RewardsSection): void {
    this.set({ section, copied: false })
  }

  async copyInvitation(what: 'code' | 'invitation', { say }: Wording): Promise<void> {
    const { referral, channel } = this.state
    if (!referral?.code) return
    const downloadPage = downloadPageUrl(updateHost ?? serviceEnvironment.origin, channel)
    const text = what === 'code' ? referral.code : say(...invitationText(referral.code, downloadPage, this.state))
    const { ok } = await askDesktop(() => window.desktop.copyText(text))
    if (!ok) return this.set({ copied: false, problem: 'copyFailed' })
    // Read again after the wait, as a load may have changed it. Only a copy's own failure is
    // cleared: `failed` from a load stays.
    const { problem } = this.state
    this.set({ copied: true, problem: problem === 'copyFailed' ? undefined : problem })
  }
}

async function readForCurrentAccount(signal: AbortSignal) {
  const snapshot = await window.desktop.snapshot()
  // A snapshot that fails counts like a signed-out account: both return undefined, and `load` then
  // calls `onSignedOut`.
  if (!snapshot.ok || snapshot.value.account.status !== 'signed-in') return undefined
  const { account, update, channel } = snapshot.value
  const { revision } = account
  return { revision, channel: update.channel ?? channel, ...(await readRewards({ revision, signal })) }
}
