/*
 * Lists the items that points can buy and leads the user through a redemption. Choosing a card
 * asks the RedemptionStore for a preview, the preview opens the confirmation below the list, and
 * confirming submits it. The outcome then comes back through the store as a receipt, an error or a
 * pending operation. The account with its items arrives from the dialog, while the store holds
 * just the redemption itself, so the two are joined here by item id.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Notice } from '../../ui/index.ts'
import type { PointsAccount, RedemptionItem, RedemptionPreview } from './records.ts'
import { RedemptionStore } from './redemption-store.ts'
import { monthsText, periodText, RewardSummary } from './reward-summary.tsx'
import { PendingBox, ReceiptBox } from './settling-notices.tsx'
import type { SectionDependencies } from './settling-store.ts'
import { type Bilingual, useWording } from './wording.ts'

interface PointsShopProps extends SectionDependencies {
  account: PointsAccount
  onBenefits: () => void
}

/**
 * What remains after taking out account and onBenefits is handed to the store as its dependencies,
 * so a new field of SectionDependencies gets there without a change here.
 */
export function PointsShop({ account, onBenefits, ...dependencies }: PointsShopProps) {
  const { say, time } = useWording()
  // The dialog keys this section by revision and user id, so another load or another user mounts
  // it anew instead of keeping a preview made for older data.
  const store = useOwnedStore(() => new RedemptionStore(dependencies))
  // While pending is set, the cards are disabled and the confirmation is hidden. That leaves the
  // pending box as the way on, and no second redemption can start before the first is settled.
  const { pending, preview, receipt, error, busy } = useStore(store)
  return (
    <>
      <div className="vrd-rewards-section">
        {!account.redemptions_enabled && (
          <Notice>
            {say(
              '积分兑换暂时关闭，已有积分和权益保留。',
              'Redemptions are paused. Your points and benefits are retained.',
            )}
          </Notice>
        )}
        <div className="vrd-rewards-outcome">
          {error && <Notice role="alert">{say(...error)}</Notice>}
          {pending && <PendingBox store={store} busy={busy} />}
          {receipt && (
            <ReceiptBox title={`${say('已兑换', 'Redeemed')} · ${receipt.name}`} onBenefits={onBenefits}>
              {receipt.reward ? (
                <RewardSummary reward={receipt.reward} />
              ) : (
                <p>{[receipt.plan_name, periodText(receipt, time)].filter(Boolean).join(' · ')}</p>
              )}
            </ReceiptBox>
          )}
        </div>
        {account.items.length === 0 && <p>{say('暂无上架的兑换商品。', 'No rewards are listed yet.')}</p>}
        <div className="vrd-tiles">
          {account.items.map(item => (
            <ItemCard
              key={item.id}
              item={item}
              obstacle={findObstacle(item, account)}
              chosen={item.id === preview?.item_id}
              disabled={busy || pending !== undefined}
              onChoose={() => store.previewItem(item)}
            />
          ))}
        </div>
        <small>
          {say(
            '会员接在已有权益之后生效；刷新卡领取后在卡包手动使用。积分不提现、不转赠。',
            'Membership starts after existing entitlements. Use refresh cards manually from your wallet. Points cannot be withdrawn or transferred.',
          )}
        </small>
      </div>
      {preview && !pending && <Confirmation store={store} preview={preview} busy={busy} />}
    </>
  )
}

/** Why the item can't be redeemed, as its button says it. */
function findObstacle({ price, remaining }: RedemptionItem, account: PointsAccount): Bilingual | undefined {
  // The first obstacle found is the one shown. Those of the account come before those of the item,
  // so an ineligible user isn't told to collect more points.
  if (!account.eligible) return ['暂不符合资格', 'Not eligible']
  if (!account.redemptions_enabled) return ['兑换暂停', 'Paused']
  if (remaining < 1) return ['已兑完', 'Unavailable']
  // A price of 300 with a balance of 120 leaves a shortfall of 180, which the button names. A
  // balance of exactly 300 gives 0, and the item can be redeemed.
  const shortfall = price - account.balance
  return shortfall > 0 ? [`还差 ${shortfall} 积分`, `${shortfall} more points`] : undefined
}

interface ItemCardProps {
  item: RedemptionItem
  /**
   * When set, it both disables the button and replaces its label, so the user reads the reason
   * where the action would be.
   */
  obstacle?: Bilingual
  chosen: boolean
  /**
   * Blocks the card for a reason that isn't its own, a running request or a pending redemption.
   * The label stays as it is.
   */
  disabled: boolean
  onChoose: () => void
}

function ItemCard({ item, obstacle, chosen, disabled, onChoose }: ItemCardProps) {
  const wording = useWording()
  const { say } = wording
  // The months are the fallback for an item whose reward is missing or of a kind the schema can't
  // describe. If they are null or 0 too, the line stays empty. A limit per person of null or 0
  // isn't mentioned.
  const { name, reward, months, price, remaining, per_user_limit } = item
  return (
    <article data-slot="card" className="vrd-reward-item" aria-label={name} aria-current={chosen || undefined}>
      <h3>{name}</h3>
      {reward ? <RewardSummary reward={reward} /> : <small>{months ? monthsText(months, wording) : ''}</small>}
      <p>
        <b>{say(`${price} 积分`, `${price} points`)}</b>
        <small>
          {say(`剩余 ${remaining} 份`, `${remaining} available`)}
          {per_user_limit ? say(` · 每人限 ${per_user_limit} 次`, ` · Limit ${per_user_limit} per person`) : ''}
        </small>
      </p>
      <Button disabled={disabled || obstacle !== undefined} onClick={onChoose}>
        {obstacle ? say(...obstacle) : say('兑换', 'Redeem')}
      </Button>
    </article>
  )
}

/**
 * The figures come from the service's preview and aren't worked out here. Confirming passes no
 * arguments, since the store submits the preview that it holds itself.
 */
function Confirmation({ store, preview, busy }: { store: RedemptionStore; preview: RedemptionPreview; busy: boolean }) {
  const { say, time } = useWording()
  const { name, price, balance_after, reward, activation } = preview
  const confirm = say('确认兑换', 'Confirm redemption')
  // Empty if either end is missing, and then the start text isn't shown either. A preview with a
  // describable reward leaves the period to RewardSummary.
  const period = periodText(preview, time)
  // Any activation other than 'deferred', including none, reads as a start right after the
  // confirmation.
  const start =
    activation === 'deferred'
      ? say('顺延生效：', 'Starts after your existing membership: ')
      : say('兑换后生效：', 'Starts after confirmation: ')
  return (
    <section data-slot="dialog-footer" aria-label={confirm}>
      <div className="vrd-rewards-confirmation">
        <b>{`${say('兑换', 'Redeem')} ${name}`}</b>
        <span>
          {say(
            `扣除 ${price} 积分，剩余 ${balance_after} 积分。`,
            `Use ${price} points; ${balance_after} points remain.`,
          )}
        </span>
        {reward ? <RewardSummary reward={reward} /> : period && <small>{start + period}</small>}
      </div>
      <Button disabled={busy} onClick={store.dropPreview}>
        {say('取消', 'Cancel')}
      </Button>
      <Button variant="primary" disabled={busy} onClick={() => store.submitRedemption()}>
        {confirm}
      </Button>
    </section>
  )
}
