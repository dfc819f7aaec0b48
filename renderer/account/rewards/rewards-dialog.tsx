/*
 * Puts the rewards dialog together: a head with balance, problem notice and tabs, and below it the
 * selected section. One RewardsStore, created here, holds the loaded accounts and the selected
 * tab, and the parts read it directly instead of getting the data passed down. Loading starts when
 * the dialog appears and again when the language changes. Sections that spend points or claim
 * codes get the store's load as their reload, so their outcome can refresh the head as well.
 */
import { useEffect } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogTitle,
  Icon,
  RetryNotice,
} from '../../ui/index.ts'
import { ActivityCodeClaim } from './activity-code-claim.tsx'
import { InviteSection } from './invite-section.tsx'
import { PointsShop } from './points-shop.tsx'
import type { PointsAccount } from './records.ts'
import { RewardHistory } from './reward-history.tsx'
import { type RewardsSection, RewardsStore } from './rewards-store.ts'
import { rewardsDialogTexts as texts } from './texts.ts'
import { type Bilingual, useWording } from './wording.ts'
import './rewards.css'

/**
 * The order is that of the tabs, and the names are those the store uses for the selected section.
 */
const sections: [RewardsSection, Bilingual][] = [
  ['invite', ['邀请好友', 'Invite']],
  ['shop', ['积分兑换', 'Redeem']],
  ['code', ['活动码', 'Activity code']],
  ['history', ['奖励记录', 'History']],
]

/**
 * The invitation tab has no entry because it is rendered even when its accounts are missing.
 */
const unavailableTexts = {
  shop: ['积分服务暂不可用，请稍后重试。', 'Points information is currently unavailable. Please retry.'],
  code: ['活动码领取尚未开放。', 'Activity-code claims are not available yet.'],
  history: ['奖励记录暂不可用，请稍后重试。', 'Reward records are currently unavailable. Please retry.'],
} as const

interface RewardsDialogProps {
  onClose: () => void
  /** The menu that opened the dialog has gone, so the caller says where the focus belongs. */
  onReturnFocus: () => void
  onBenefits: () => void
}

export function RewardsDialog({ onClose, onReturnFocus, onBenefits }: RewardsDialogProps) {
  const { say, language } = useWording()
  const store = useOwnedStore(() => new RewardsStore(onClose))
  // The revision and user id form the key of the selected section, so revision 2 of user 17 gives
  // "2:17". A change of either mounts the section anew and drops its local state. The loading text
  // is shown only while neither the referral nor the points are there, so a later load leaves the
  // present content in place.
  const { revision, referral, points, loading, section } = useStore(store)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another language loads anew.
  useEffect(() => void store.load(), [store, language])

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        size="lg"
        className="vrd-rewards"
        data-section={section}
        lang={language}
        showCloseButton={false}
        onCloseAutoFocus={onReturnFocus}
      >
        <Head store={store} onClose={onClose} />
        {loading && !referral && !points ? (
          <p role="status" className="vrd-rewards-section vrd-when-slow">
            {say(...texts.loading)}
          </p>
        ) : (
          <SelectedSection key={`${revision}:${points?.user_id}`} store={store} onBenefits={onBenefits} />
        )}
      </DialogContent>
    </Dialog>
  )
}

function Head({ store, onClose }: { store: RewardsStore; onClose: () => void }) {
  const { say } = useWording()
  // The retry notice stays visible during a load, with its button disabled, for as long as the
  // store keeps the problem.
  const { points, loading, problem, section } = useStore(store)
  // The problem's value is also the key of its text, so a new kind of problem needs an entry of
  // that name.
  const problemText: Bilingual | undefined = problem && texts[problem]

  return (
    <header className="vrd-rewards-head">
      <div>
        <small className="vrd-rewards-brand">
          <Icon name="Gift" size={14} /> Virelo
        </small>
        <DialogTitle>{say(...texts.title)}</DialogTitle>
        <DialogDescription>{say(...texts.description)}</DialogDescription>
      </div>
      {points && <Balance points={points} />}
      <CloseButton label={say(...texts.close)} data-slot="dialog-close" onClick={onClose} />
      {problemText && (
        <RetryNotice retryLabel={say(...texts.retry)} disabled={loading} onRetry={store.load}>
          {say(...problemText)}
        </RetryNotice>
      )}
      <nav className="vrd-workspace-tabs">
        {sections.map(([name, label]) => (
          <button
            key={name}
            type="button"
            aria-current={name === section ? 'page' : undefined}
            onClick={() => store.select(name)}
          >
            {say(...label)}
          </button>
        ))}
      </nav>
    </header>
  )
}

/**
 * The second line appears as soon as one of the two figures is above 0, and then names both: 20
 * pending and none under review reads "Pending: 20 · Under review: 0".
 */
function Balance({ points: { balance, pending_points, review_points } }: { points: PointsAccount }) {
  const { say } = useWording()
  return (
    <div className="vrd-rewards-balance">
      <small>{say('可用积分', 'Available points')}</small>
      <b>{balance}</b>
      {(pending_points > 0 || review_points > 0) && (
        <small>
          {say(
            `待入账 ${pending_points} · 待核验 ${review_points}`,
            `Pending: ${pending_points} · Under review: ${review_points}`,
          )}
        </small>
      )}
    </div>
  )
}

function SelectedSection({ store, onBenefits }: { store: RewardsStore; onBenefits: () => void }) {
  const { say } = useWording()
  const { section, revision, points, rewards, loading } = useStore(store)
  // Comes before the check for points, since invitations also work without a points account. The
  // return also narrows the section to those that have an unavailable text.
  if (section === 'invite') return <InviteSection store={store} />
  const text: Bilingual = unavailableTexts[section]
  // The paragraph stays empty during a load, so that a service isn't called unavailable before it
  // has answered.
  const unavailable = <p className="vrd-rewards-section">{!loading && say(...text)}</p>
  // The sections below all depend on the points account, even the history, which takes nothing
  // from it.
  if (!points) return unavailable

  // The user id comes from the points account, which is why this has to follow the check above.
  const shared = { revision, userId: points.user_id, reload: store.load, onBenefits }
  switch (section) {
    case 'shop':
      // The items of both services are offered in one list, those for points first: 5 and 2 make 7
      // cards. The account is copied, so the store's own list stays as it was. Each item's catalog
      // later leads its request to the right service.
      return <PointsShop {...shared} account={{ ...points, items: [...points.items, ...(rewards?.items ?? [])] }} />
    case 'code':
      // An account with codes switched off still opens the section, which is told so through
      // enabled. Only a missing account gives the unavailable text.
      return rewards ? <ActivityCodeClaim {...shared} enabled={rewards.codes_enabled} /> : unavailable
    case 'history':
      // Whether the activity rewards account was read decides which record types the history
      // offers.
      return <RewardHistory revision={revision} extended={rewards !== undefined} onBenefits={onBenefits} />
  }
}
