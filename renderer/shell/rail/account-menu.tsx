/*
 * Lays out the account menu: a head with avatar, plan and remaining quota, then rows that
 * navigate, switch the language or report that rewards were chosen. The summary comes from the
 * account entry, which shows the same one on its button, so the two agree. Rows for cloud
 * computers, running status and feedback lead to a general page and say through the navigation
 * state what is wanted there.
 */
import type { ReactNode } from 'react'
import { newId } from '../../../lib/pure/clock.ts'
import { useDeviceState, useGuardedNavigate } from '../../base/index.ts'
import { toggleInterfaceLanguage, useMessages } from '../../i18n/index.ts'
import {
  Avatar,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  Icon,
  type IconName,
} from '../../ui/index.ts'
import { UpdateDot } from './update-dot.tsx'
import type { AccountSummary } from './use-account-summary.ts'

/**
 * Looked up by the interface language, so a language added there needs an entry here. `language`
 * is the name shown beside the language row.
 */
const inlineTexts = {
  'zh-CN': { language: '简体中文', computers: '云端电脑', running: '运行状态' },
  'en-US': { language: 'English', computers: 'Cloud computers', running: 'Running status' },
}

interface AccountMenuProps {
  summary: AccountSummary
  updateAvailable: boolean
  /**
   * Tells the owner of the menu of the choice; opening the dialog is left to it, because this menu
   * is closing.
   */
  onChooseRewards: () => void
  /** Asked as the menu closes. */
  returnsFocus: () => boolean
}

/**
 * `returnsFocus` is handed on as a function, not a value: a row can change the answer after the
 * menu was drawn. It gives false once rewards are chosen, which keeps focus from jumping back to
 * the button just before the dialog opens.
 */
export function AccountMenu({ summary, updateAvailable, onChooseRewards, returnsFocus }: AccountMenuProps) {
  const { translate, language } = useMessages('shell')
  const navigate = useGuardedNavigate()
  const texts = inlineTexts[language]
  // Without a device state or a name in it, the device row is left out.
  const deviceName = useDeviceState()?.identity.name

  // Shared by the preferences row and the device row.
  const openConfiguration = () => navigate('/settings/configuration')
  // A new id with each click lets two requests be told apart, even when the workspace is already
  // the current page.
  const openComputers = () => navigate('/workspace', { state: { workspaceRequest: { id: newId(), computers: true } } })
  // Here the time of the click tells one request from the next.
  const openRunning = () => navigate('/workspace', { state: { desktopTaskStatus: Date.now() } })
  const openFeedback = () => navigate('/collaboration', { state: { feedbackRequestId: newId() } })

  return (
    <DropdownMenuContent
      className="vrd-account-menu"
      lang={language}
      side="top"
      sideOffset={8}
      collisionPadding={12}
      finalFocus={returnsFocus}
    >
      <Head summary={summary} />
      <DropdownMenuSeparator />
      <Row icon="UserRound" label={translate('accountMenu.myAccount')} onChoose={() => navigate('/settings/account')} />
      <Row icon="Gift" label={translate('accountMenu.inviteFriends')} onChoose={onChooseRewards} />
      <Row icon="Settings" label={translate('accountMenu.preferences')} onChoose={openConfiguration} />
      {deviceName && (
        <Row icon="Monitor" label={translate('accountMenu.currentDevice')} onChoose={openConfiguration}>
          <small className="vrd-account-menu-device" title={deviceName}>
            {deviceName}
          </small>
        </Row>
      )}
      <Row
        icon="CreditCard"
        label={translate('accountMenu.subscriptionBilling')}
        onChoose={() => navigate('/billing')}
      />
      <Row icon="Languages" label={translate('accountMenu.language')} onChoose={toggleInterfaceLanguage}>
        <small>{texts.language}</small>
      </Row>
      <Row icon="Cloud" label={texts.computers} onChoose={openComputers} />
      <Row icon="Activity" label={texts.running} onChoose={openRunning} />
      <DropdownMenuSeparator />
      <Row icon="RefreshCw" label={translate('accountMenu.updates')} onChoose={() => navigate('/updates')}>
        {updateAvailable && <UpdateDot />}
      </Row>
      <Row icon="CircleHelp" label={translate('accountMenu.problemFeedback')} onChoose={openFeedback} />
    </DropdownMenuContent>
  )
}

/**
 * Used on the account button as well as in the menu head. It draws nothing while the plan is
 * unknown, so no wrong tier appears in the meantime.
 */
export function PlanBadge({ plan }: Pick<AccountSummary, 'plan'>) {
  if (!plan) return null
  return (
    <span className="vrd-badge" data-tier={plan.tier}>
      {plan.label}
    </span>
  )
}

/**
 * Without a quota the last block is missing. With one, the short text, such as `71% · 40%`, is in
 * sight and the long one, which names the windows, is the tooltip.
 */
function Head({ summary: { name, avatarSrc, plan, quota } }: { summary: AccountSummary }) {
  const { translate } = useMessages('shell')
  return (
    <div className="vrd-account-menu-head">
      <div>
        <Avatar name={name} src={avatarSrc} size={36} />
        {name}
      </div>
      <div>
        <small>{translate('accountMenu.plan')}</small>
        <PlanBadge plan={plan} />
      </div>
      {quota && (
        <div title={quota.long}>
          <small>{translate('accountMenu.remaining')}</small>
          {quota.short}
        </div>
      )}
    </div>
  )
}

interface RowProps {
  icon: IconName
  label: string
  onChoose: () => void
  children?: ReactNode
}

/**
 * `children` follow the label, as the device name, the current language and the update dot do.
 */
function Row({ icon, label, onChoose, children }: RowProps) {
  return (
    <DropdownMenuItem onClick={onChoose}>
      <Icon name={icon} />
      <span>{label}</span>
      {children}
    </DropdownMenuItem>
  )
}
