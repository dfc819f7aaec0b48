/*
 * Draws the membership page and joins its stores. The MembershipStore holds the loaded data and
 * the busy flag; the checkout and refresh-card stores are built on it. Buttons call a store, the
 * store's state changes, and the page draws again: the checkout and card dialogs follow their
 * stores, while the invoice panel follows local state set by openInvoice.
 */
import { useState } from 'react'
import { quotaKindWords, useFocusReturn, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Notice, RetryNotice, Section, SettingRow } from '../../ui/index.ts'
import { CheckoutDialog } from './checkout/checkout-dialog.tsx'
import { CheckoutStore } from './checkout/checkout-store.ts'
import { InvoicePanel } from './invoices/invoice-panel.tsx'
import { PaidOrders } from './invoices/paid-orders.tsx'
import { formatMembershipTime } from './labels.ts'
import { MembershipStore } from './membership-store.ts'
import { PlanCard } from './plan-card.tsx'
import { QuotaOverview } from './quota/quota-overview.tsx'
import { RefreshCardDialog } from './quota/refresh-card-dialog.tsx'
import { RefreshCardStore } from './quota/refresh-card-store.ts'
import { currentTierRank, isInvoiceable, type MembershipOrder } from './records.ts'
import './membership.css'

/** Nothing of one account's page outlives a change of account. */
export function BillingPage({ revision }: { revision: number }) {
  // A changed key makes React unmount the old page and mount a new one, with new stores and no
  // open dialogs.
  return <MembershipPage key={revision} revision={revision} />
}

function MembershipPage({ revision }: { revision: number }) {
  // Made first, since the two stores below take it. The revision is fixed here and goes with the
  // requests that the page store sends.
  const page = useOwnedStore(() => new MembershipStore(revision))
  const checkout = useOwnedStore(() => new CheckoutStore(page))
  const refreshCards = useOwnedStore(() => new RefreshCardStore(page))
  const { current, windows, orders, error, info, busy } = useStore(page)
  // The checkout may keep an open order while its dialog is hidden, so visibility decides.
  const shownOrder = useStore(checkout, state => (state.visible ? state.open : undefined))
  const { preview } = useStore(refreshCards)
  // Keeps the order as it was when clicked; a later load doesn't replace it.
  const [invoicedOrder, setInvoicedOrder] = useState<MembershipOrder>()
  const paidOrders = orders.items.filter(({ status }) => status === 'paid')
  useFocusReturn(busy || Boolean(shownOrder || preview))

  function openInvoice(order: MembershipOrder | undefined) {
    // The header button passes the first paid order that can be invoiced, or undefined when there
    // is none. An order without a number opens nothing, as the path of the invoice request is
    // built from that number.
    if (!order) page.showInfo('暂无可申请发票的已支付订单。')
    else if (order.order_no) setInvoicedOrder(order)
  }

  // The page's own error is held back while a checkout or card dialog is up. A failed load
  // replaces nothing, so once current is there the content stays on screen through later failures.
  return (
    <>
      <header className="vrd-bar">
        <h1>会员与用量</h1>
        <span className="vrd-spacer" />
        <Button variant="ghost" disabled={busy} onClick={() => page.refresh()}>
          {busy ? '正在更新…' : '刷新状态'}
        </Button>
        <Button variant="ghost" disabled={busy} onClick={() => openInvoice(paidOrders.find(isInvoiceable))}>
          发票申请
        </Button>
      </header>
      {error && !preview && !shownOrder && <Failure page={page}>{error}</Failure>}
      {info && (
        <Notice flush tone="brand" aria-live="polite">
          {info}
        </Notice>
      )}
      <div className="vrd-page">
        {current ? (
          <div>
            <QuotaOverview current={current} windows={windows} />
            <Plans page={page} checkout={checkout} />
            <RefreshCards page={page} store={refreshCards} />
            <PaidOrders
              orders={paidOrders}
              busy={busy}
              onShow={order => checkout.show(order)}
              onInvoice={openInvoice}
            />
          </div>
        ) : (
          !error && <p className="vrd-membership-empty vrd-when-slow">正在加载会员状态…</p>
        )}
      </div>
      {shownOrder && <CheckoutDialog page={page} store={checkout} order={shownOrder} />}
      {preview && <RefreshCardDialog page={page} store={refreshCards} preview={preview} />}
      {invoicedOrder && <InvoicePanel page={page} order={invoicedOrder} onClose={() => setInvoicedOrder(undefined)} />}
    </>
  )
}

/** Before the first load there is nothing below it, and only trying again leads on. */
function Failure({ page, children }: { page: MembershipStore; children: string }) {
  const { current, busy } = useStore(page)
  // The error may come from any page action, and a retry button here would only refresh, not
  // repeat that action.
  if (current) {
    return (
      <Notice flush role="alert">
        {children}
      </Notice>
    )
  }
  return (
    <RetryNotice flush disabled={busy} onRetry={() => page.refresh()}>
      {children}
    </RetryNotice>
  )
}

function Plans({ page, checkout }: { page: MembershipStore; checkout: CheckoutStore }) {
  const { plans, current, busy } = useStore(page)
  const pendingPlanId = useStore(checkout, state => state.pending?.plan_version_id)
  // Without an active membership the plan cards get undefined, so they can tell having none from
  // holding some rank.
  const active = current?.active ? { rank: currentTierRank(current, plans), endsAt: current.active.ends_at } : undefined
  return (
    <Section heading="选择套餐">
      <div className="vrd-tiles vrd-plan-cards">
        {plans.map(plan => (
          <PlanCard
            key={plan.id}
            plan={plan}
            active={active}
            hasPendingOrder={plan.id === pendingPlanId}
            busy={busy}
            onPurchase={() => checkout.purchase(plan.id)}
          />
        ))}
      </div>
    </Section>
  )
}

function RefreshCards({ page, store }: { page: MembershipStore; store: RefreshCardStore }) {
  const { cards, busy } = useStore(page)
  // The empty message counts only these, so it also appears when the list holds cards but none
  // with this status.
  const available = cards.filter(({ status }) => status === 'available')
  return (
    <Section heading="我的刷新卡">
      {available.length === 0 && <p className="vrd-membership-empty">暂无可用刷新卡。</p>}
      {available.map(({ id, kind, expires_at }) => (
        <SettingRow
          key={id}
          label={`${quotaKindWords[kind]}额度刷新卡`}
          note={`${formatMembershipTime(expires_at)} 到期`}
        >
          <Button disabled={busy} onClick={() => store.previewRefreshCard(id)}>
            使用
          </Button>
        </SettingRow>
      ))}
    </Section>
  )
}
