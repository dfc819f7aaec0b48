/*
 * Renders the invitation tab from the shared RewardsStore: the user's code with its copy buttons,
 * the campaign sentence and a notice after copying. The buttons pass the current wording to the
 * store, which does the copying and reports it back through its copied state.
 */
import { useStore } from '../../base/index.ts'
import { Button, Notice } from '../../ui/index.ts'
import { campaignLine } from './invitation-texts.ts'
import type { RewardsStore } from './rewards-store.ts'
import { rewardsDialogTexts as texts } from './texts.ts'
import { useWording } from './wording.ts'

export function InviteSection({ store }: { store: RewardsStore }) {
  const wording = useWording()
  const { say } = wording
  // A missing referral hides both the code box and the ineligible text. An eligible one without a
  // code shows a dash and disables both buttons.
  const { referral, points, copied } = useStore(store)
  // Undefined when neither account was read, which drops the paragraph.
  const campaign = campaignLine({ referral, points })
  return (
    <div className="vrd-rewards-section">
      {referral?.eligible && (
        <div className="vrd-rewards-box">
          <div className="vrd-invitation-code">
            <small>{say(...texts.code)}</small>
            <code>{referral.code || '—'}</code>
          </div>
          <Button disabled={!referral.code} onClick={() => store.copyInvitation('code', wording)}>
            {say(...texts.copy)}
          </Button>
          <Button
            variant="primary"
            disabled={!referral.code}
            onClick={() => store.copyInvitation('invitation', wording)}
          >
            {say(...texts.share)}
          </Button>
        </div>
      )}
      {referral && !referral.eligible && <p>{say(...texts.ineligible)}</p>}
      {campaign && <p>{say(...campaign)}</p>}
      {copied && (
        <Notice tone="success" icon="CircleCheck">
          {say(...texts.copied)}
        </Notice>
      )}
    </div>
  )
}
