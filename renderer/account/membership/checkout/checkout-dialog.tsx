/*
 * Draws the payment dialog for one order, and lets the order's status decide the title, the note,
 * the QR code and the buttons. The plans, the error and `busy` come from the page's store, the QR
 * image from the checkout store. A button calls `ask`, which puts the service's answer in place of
 * the open order. Closing the dialog on an unfinished order merely hides it, and the store goes on
 * polling.
 */
import { ScanLine } from 'lucide-react'
import { useStore } from '../../../base/index.ts'
import { Button, DialogFooter, DialogTitle, Icon, InlineError } from '../../../ui/index.ts'
import { formatMembershipTime, yuanOf } from '../labels.ts'
import type { MembershipStore } from '../membership-store.ts'
import { PageDialog } from '../page-dialog.tsx'
import { isFinalOrder, type MembershipOrder } from '../records.ts'
import type { CheckoutStore } from './checkout-store.ts'
import './checkout.css'

/**
 * A status that isn't listed gets the general title '微信支付'.
 */
const titles = new Map([
  ['paid', '支付成功'],
  ['closed', '订单已关闭'],
])

/**
 * A status that isn't listed shows until when the QR code is valid instead. 'creating' is listed
 * here but not among the titles.
 */
const notes = new Map([
  ['closed', '该订单已关闭，可重新选择套餐购买。'],
  ['creating', '订单正在确认，可恢复原订单或查询支付结果。'],
  ['paid', '会员权益已到账，可查看上方生效时间。'],
])

interface CheckoutDialogProps {
  page: MembershipStore
  store: CheckoutStore
  order: MembershipOrder
}

/**
 * `closeCheckout` can be handed over without a wrapper because it is an arrow function bound to
 * its store, while `ask` needs one to pass its action.
 */
export function CheckoutDialog({ page, store, order }: CheckoutDialogProps) {
  // `busy` disables the buttons that ask the service for something, but not the one that closes
  // the dialog of a final order.
  const { plans, error, busy } = useStore(page)
  const qrImage = useStore(store, state => state.qrImage)
  const { status } = order
  // Undefined when the order's plan version isn't among the loaded plans; the dialog then says
  // '会员订单' in place of the plan's name.
  const plan = plans.find(({ id }) => id === order.plan_version_id)
  return (
    <PageDialog
      className="vrd-checkout"
      label="微信会员支付"
      closeLabel="关闭支付弹窗"
      stage={status}
      onClose={store.closeCheckout}
    >
      <header>
        <PaymentBrandMark status={status} />
        <DialogTitle>{titles.get(status) ?? '微信支付'}</DialogTitle>
      </header>
      {!isFinalOrder(order) && <QrCode image={qrImage} />}
      <p className="vrd-checkout-amount">{yuanOf(order.price_fen)} 元</p>
      <p>{plan ? `${plan.display_name} · 1 个月` : '会员订单'}</p>
      <small>{notes.get(status) ?? `二维码有效期至 ${formatMembershipTime(order.expires_at)}`}</small>
      {error && <InlineError>{error}</InlineError>}
      {isFinalOrder(order) ? (
        <DialogFooter>
          <Button variant="primary" onClick={store.closeCheckout}>
            完成
          </Button>
        </DialogFooter>
      ) : (
        <DialogFooter>
          <Button variant="ghost" data-tone="danger" disabled={busy} onClick={() => store.ask('close')}>
            关闭未付订单
          </Button>
          <Button disabled={busy} onClick={() => store.ask('reconcile')}>
            查询支付结果
          </Button>
          {status === 'creating' && (
            <Button variant="primary" disabled={busy} onClick={() => store.ask('checkout')}>
              恢复支付
            </Button>
          )}
        </DialogFooter>
      )}
    </PageDialog>
  )
}

/**
 * Only 'paid' gets the check mark. The other statuses, 'closed' included, share the scan icon and
 * differ just in `data-status`.
 */
function PaymentBrandMark({ status }: { status: string }) {
  return (
    <Icon
      name={status === 'paid' ? 'CircleCheck' : ScanLine}
      size={20}
      className="vrd-payment-mark"
      data-status={status}
    />
  )
}

/**
 * `image` is empty while the order has no code link, and also when drawing the code failed, in
 * which case the page's error is shown as well.
 */
function QrCode({ image }: { image: string }) {
  return (
    <>
      <p>请使用微信扫一扫完成付款</p>
      <div className="vrd-checkout-code">
        {image ? (
          <img src={image} width={200} height={200} alt="使用微信扫描此二维码支付会员订单" />
        ) : (
          <small>二维码正在生成…</small>
        )}
      </div>
    </>
  )
}
