/*
 * Draws the account button at the foot of the rail. Signed out, it is a plain button that leads to
 * the login page; signed in, it is the trigger of a menu from which the rewards dialog can be
 * reached. Choosing rewards just sets a flag. The dialog opens when the menu has finished closing
 * and finds that flag set, so the two don't compete for focus.
 */
import { useRef, useState } from 'react'
import { useGuardedNavigate } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Avatar, DropdownMenu, DropdownMenuTrigger, RowButton } from '../../ui/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'
import { AccountMenu, PlanBadge } from './account-menu.tsx'
import { UpdateDot } from './update-dot.tsx'
import { useAccountSummary } from './use-account-summary.ts'

const RewardsDialog = lazyPage(async () => (await import('../../account/index.ts')).loadRewardsDialog())

interface AccountEntryProps {
  signedIn: boolean
  nickname?: string
  collapsed: boolean
  current: boolean
  updateAvailable: boolean
}

/** The foot of the rail: opens the account menu, or the way to signing in. Another account gets a new one. */
export function AccountEntry({ signedIn, nickname, collapsed, current, updateAvailable }: AccountEntryProps) {
  const { translate } = useMessages('shell')
  const navigate = useGuardedNavigate()
  const summary = useAccountSummary(signedIn, nickname)
  const [open, setOpen] = useState(false)
  const [rewardsOpen, setRewardsOpen] = useState(false)
  // A ref, because the closing menu has to read the choice at once and nothing drawn depends on
  // it.
  const rewardsChosen = useRef(false)
  // The dialog hands focus back to this button, since the menu row that led to it is gone by then.
  const trigger = useRef<HTMLButtonElement>(null)

  function onOpenChange(opens: boolean) {
    if (opens) {
      // Without this, a choice made last time would open the dialog again after the next plain
      // close.
      rewardsChosen.current = false
      summary.refresh()
    }
    setOpen(opens)
  }

  function chooseRewards() {
    rewardsChosen.current = true
  }

  function showBenefits() {
    setRewardsOpen(false)
    void navigate('/billing')
  }

  // One button serves both cases. Signed in, it has no click handler of its own, as the menu
  // trigger that renders it does the opening.
  const entry = (
    <RowButton
      className="vrd-account-entry sidebar-user-entry"
      mark={
        <span className="vrd-rail-avatar">
          <Avatar name={summary.name} src={summary.avatarSrc} />
          {updateAvailable && <UpdateDot />}
        </span>
      }
      value={<PlanBadge plan={summary.plan} />}
      current={current}
      aria-label={translate('accountMenu.openLabel', { name: summary.name })}
      title={collapsed ? summary.name : undefined}
      onClick={signedIn ? undefined : () => navigate('/login')}
    >
      {summary.name}
    </RowButton>
  )

  if (!signedIn) return entry
  return (
    <>
      <DropdownMenu
        open={open}
        onOpenChange={onOpenChange}
        onOpenChangeComplete={opened => setRewardsOpen(!opened && rewardsChosen.current)}
      >
        <DropdownMenuTrigger ref={trigger} render={entry} />
        <AccountMenu
          summary={summary}
          updateAvailable={updateAvailable}
          onChooseRewards={chooseRewards}
          returnsFocus={() => !rewardsChosen.current}
        />
      </DropdownMenu>
      {rewardsOpen && (
        <RewardsDialog
          onClose={() => setRewardsOpen(false)}
          onReturnFocus={() => trigger.current?.focus()}
          onBenefits={showBenefits}
        />
      )}
    </>
  )
}
