/*
 * Shows the user's reward records one page at a time, with a choice of record type. The selection,
 * the refresh button and the paging buttons all call the store's show with a type and an offset,
 * and the list is drawn from the state that results. Records of all types share one row component,
 * which shows the fields that a record has and leaves out the rest.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, DialogFooter, Label, NativeSelect, Notice } from '../../ui/index.ts'
import { HistoryStore, type HistoryType, historyPageSize } from './history-store.ts'
import type { HistoryRecord } from './records.ts'
import { periodText, RewardSummary } from './reward-summary.tsx'
import { rewardsDialogTexts } from './texts.ts'
import { type Bilingual, localTime, useWording } from './wording.ts'

/**
 * Pairs the type passed to the store with its label, in the order of the selection. These are
 * offered to every user who can open the history.
 */
const basicTypes: [HistoryType, Bilingual][] = [
  ['ledger', ['积分明细', 'Points history']],
  ['orders', ['会员兑换', 'Membership redemptions']],
  ['invitations', ['邀请记录', 'Invitations']],
]

/**
 * Used instead of the basic list when the activity rewards account could be read, as the two added
 * types come from there.
 */
const allTypes: typeof basicTypes = [
  ...basicTypes,
  ['reward-orders', ['奖励兑换', 'Reward redemptions']],
  ['claims', ['活动码领取', 'Code claims']],
]

/**
 * The key type is unknown so that a null, missing or unfamiliar status can be looked up as it is.
 * It finds nothing, and the row then leaves the status out.
 */
const statusLabels = new Map<unknown, Bilingual>([
  ['pending', ['待入账', 'Pending']],
  ['review_required', ['待核验', 'Under review']],
  ['credited', ['已入账', 'Credited']],
  ['rejected', ['未通过核验', 'Not approved']],
  ['reversed', ['已冲正', 'Reversed']],
  ['no_reward', ['已记录邀请，未产生积分奖励', 'Invitation recorded; no points awarded']],
])

interface RewardHistoryProps {
  revision: number
  /** The service has activity rewards, and their records. */
  extended: boolean
  onBenefits: () => void
}

export function RewardHistory({ revision, extended, onBenefits }: RewardHistoryProps) {
  const { say } = useWording()
  // The revision is given once, at creation. A newer one reaches the history because the dialog
  // mounts the section again under another key.
  const store = useOwnedStore(() => new HistoryStore(revision))
  // Another type is shown without an offset, while a refresh passes the present one to stay on its
  // page. If a page had 20 records and the total were 45, offset 20 would allow a next page, since
  // 40 is below 45, and offset 40 wouldn't, since 60 isn't. The text for an empty list waits until
  // loading has ended without an error.
  const { type, offset, items, total, loading, error } = useStore(store)
  return (
    <>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the records scroll, and hold no control that could. */}
      <div className="vrd-rewards-section" tabIndex={0}>
        <div className="vrd-reward-history-tools">
          <Label>
            {say('记录类型', 'Record type')}
            <NativeSelect value={type} onChange={event => store.show(event.currentTarget.value as HistoryType)}>
              {(extended ? allTypes : basicTypes).map(([value, label]) => (
                <option key={value} value={value}>
                  {say(...label)}
                </option>
              ))}
            </NativeSelect>
          </Label>
          <Button variant="ghost" focusableWhenDisabled disabled={loading} onClick={() => store.show(type, offset)}>
            {say('刷新记录', 'Refresh')}
          </Button>
        </div>
        {error && <Notice role="alert">{say(...error)}</Notice>}
        {loading && <p className="vrd-when-slow">{say('正在读取…', 'Loading…')}</p>}
        {!error && !loading && items.length === 0 && <p>{say('暂无记录', 'No records yet')}</p>}
        <ul className="vrd-reward-records">
          {items.map(record => (
            <RecordRow key={record.id} record={record} type={type} />
          ))}
        </ul>
      </div>
      <DialogFooter>
        <Button variant="ghost" onClick={onBenefits}>
          {say(...rewardsDialogTexts.benefits)}
        </Button>
        <span className="vrd-spacer" />
        <Button
          focusableWhenDisabled
          disabled={loading || offset === 0}
          onClick={() => store.show(type, offset - historyPageSize)}
        >
          {say('上一页', 'Previous')}
        </Button>
        <Button
          focusableWhenDisabled
          disabled={loading || offset + historyPageSize >= total}
          onClick={() => store.show(type, offset + historyPageSize)}
        >
          {say('下一页', 'Next')}
        </Button>
      </DialogFooter>
    </>
  )
}

/**
 * The type is needed for the heading: an invitation without a name is described by the user's role
 * in it, a record of another type by its reason.
 */
function RecordRow({ record, type }: { record: HistoryRecord; type: HistoryType }) {
  const { say, time } = useWording()
  // Amount and price are tested by type, so that 0 is shown and null isn't. An amount of 50 reads
  // +50, and one of -30 brings its own sign. Points beside the status are left out when they are
  // 0.
  const { name, reason, role, amount, created_at, status, points, reward, price } = record
  // Any role other than 'invitee', including a missing one, counts as having invited a friend.
  const invitation =
    role === 'invitee' ? say('受邀注册', 'Joined with an invitation') : say('邀请好友', 'Invited a friend')
  const statusLabel = statusLabels.get(status)
  // An empty string when either end is unknown, which drops the line.
  const period = periodText(record, localTime)
  return (
    <li>
      <header>
        <b>{name || (type === 'invitations' ? invitation : reason)}</b>
        {typeof amount === 'number' && <span>{amount > 0 ? `+${amount}` : amount}</span>}
      </header>
      {created_at && <small>{time(created_at)}</small>}
      {statusLabel && (
        <small>{say(...statusLabel) + (points ? say(` · ${points} 积分`, ` · ${points} points`) : '')}</small>
      )}
      {reward && <RewardSummary reward={reward} />}
      {typeof price === 'number' && <small>{say('消费积分：', 'Points used: ') + price}</small>}
      {period && <small>{period}</small>}
    </li>
  )
}
