/*
 * Puts each errand through a double click, four injected faults and two departures while its
 * request is held, and checks that a round leaves exactly one new effect in the services. The
 * table says how to reach the sending button, what success looks like and how to come back; the
 * test supplies the interruptions. The rounds of one errand share a journey and its services, so a
 * round has to be counted and back on the home page before the next begins.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { newId } from '../../lib/pure/clock.ts'
import type { EffectName } from '../../services/effects.ts'
import { dayMs } from '../../services/store/durations.ts'
import type { Journey } from '../support/journeys/journey.ts'
import { aMember, openMembershipPage, openRewards } from '../support/journeys/membership-journey.ts'
import { faults } from '../support/services.ts'

/** Something that moves money or points, as the user does it from the home page. */
interface Errand {
  /**
   * Matched against method and path, to count requests, to aim a fault and to hold the request. A
   * looser pattern could catch something else that the same screens send.
   */
  request: RegExp
  effect: EffectName
  /** Returns the button that sends the request. */
  prepare(journey: Journey): Promise<Locator>
  /** The button that tries again, where it is another. */
  retry?: string
  /** In place of the request's own failure. An errand that has it finds a lost answer by itself. */
  unconfirmed?: string
  /**
   * Has to fit the answer to a retry too, which may be worded differently from a first success;
   * the invoice's pattern lists both wordings.
   */
  done: RegExp
  /** Comes back to an errand that was left on its way, and waits to be told that it went through. */
  comeBack(journey: Journey): Promise<void>
}

/**
 * Taking the first match keeps Playwright from failing when several buttons carry the name.
 */
const press = (journey: Journey, name: string) => journey.control('button', name).first().click()

/**
 * The keys become test titles. One test calls prepare seven times (1 double click, 4 mishaps, 2
 * departures), so it must cope with what earlier rounds left behind.
 */
const errands: Record<string, Errand> = {
  'an order': {
    request: /^POST .*\/payments\/orders$/,
    effect: 'order.created',
    async prepare(journey) {
      const { orders } = journey.services.office
      // Earlier rounds leave orders unpaid. Once those are closed, the order made in this round is
      // the one that comeBack continues.
      for (const { id } of orders.listPayable()) orders.close(id)
      await openMembershipPage(journey)
      return journey.control('button', '购买一个月')
    },
    done: /请使用微信扫一扫完成付款/,
    async comeBack(journey) {
      await openMembershipPage(journey)
      await press(journey, '继续支付')
    },
  },
  'a refresh card': {
    request: /^POST .*\/redeem$/,
    effect: 'card.redeemed',
    async prepare(journey) {
      const { office, trial } = journey.services
      office.refreshCards.add(trial.id, '5h', Date.now() + dayMs)
      // Uses up some quota first; with a full one, comeBack's wait for 剩余 100% would succeed
      // without the card having worked.
      office.quotas.charge(trial.id, 1)
      await openMembershipPage(journey)
      await press(journey, '使用')
      return journey.control('button', '确认使用')
    },
    done: /五小时额度已恢复/,
    async comeBack(journey) {
      await openMembershipPage(journey)
      await journey.page.getByText('剩余 100%').waitFor()
    },
  },
  'an invoice': {
    request: /^POST .*\/invoice$/,
    effect: 'invoice.requested',
    async prepare(journey) {
      const { office, trial } = journey.services
      // A paid order for this round alone, since one that already has an application could not
      // yield a new effect.
      office.orders.addPaid(trial.id, 'pro', Date.now())
      await openMembershipPage(journey)
      await press(journey, '发票申请')
      await journey.control('textbox', '发票抬头').fill('林晓')
      await journey.control('textbox', '收票邮箱').fill('lin@example.org')
      return journey.control('button', '提交申请')
    },
    done: /发票申请已提交|该订单已申请过发票/,
    async comeBack(journey) {
      await openMembershipPage(journey)
      await press(journey, '发票申请')
      await journey.control('dialog', '修改发票申请').getByText('处理中').waitFor()
    },
  },
  'a redemption': {
    request: /^POST .*\/redemptions$/,
    effect: 'points.redeemed',
    async prepare(journey) {
      await openRewards(journey, '积分兑换')
      await journey.control('article', '五小时刷新卡').getByRole('button').click()
      return journey.control('button', '确认兑换')
    },
    retry: '重试原兑换',
    unconfirmed: '兑换结果暂未确认。请查询结果或重试原兑换，不会重复扣分。',
    done: /已兑换 · 五小时刷新卡/,
    async comeBack(journey) {
      await openRewards(journey, '积分兑换')
      await press(journey, '重试原兑换')
      // Reads the pattern through this, so comeBack must be called on its errand and not passed on
      // as a bare function.
      await journey.page.getByText(this.done).waitFor()
    },
  },
  'a claim': {
    request: /^POST .*\/claims$/,
    effect: 'activity-code.claimed',
    async prepare(journey) {
      // A campaign under a new name gives the round its own code, so it does not try to claim what
      // an earlier round has claimed.
      const campaign = { name: newId(), reward: { type: 'points', points: 5 }, remaining: 9 } as const
      await openRewards(journey, '活动码')
      await journey.control('textbox', '活动码').fill(journey.services.office.activityCodes.add(campaign))
      await press(journey, '查看奖励')
      return journey.control('button', '确认领取')
    },
    retry: '重试原领取',
    unconfirmed: '领取结果暂未确认，可查询或重试原领取。',
    done: /奖励已到账/,
    async comeBack(journey) {
      await openRewards(journey, '活动码')
      await press(journey, '重试原领取')
      await journey.page.getByText(this.done).waitFor()
    },
  },
}

const refusal = { detail: { message: '服务繁忙，请稍后再试。' } }
/**
 * gotThrough tells whether the service carried the request out although the window saw a failure.
 * That holds for the lost answer alone.
 */
const mishaps = [
  { name: 'a lost request', fault: faults.dropRequest(), text: '操作结果尚未确认', gotThrough: false },
  { name: 'a lost answer', fault: faults.loseAnswer(), text: '操作结果尚未确认', gotThrough: true },
  { name: '429', fault: faults.answerWith(429, refusal), text: refusal.detail.message, gotThrough: false },
  { name: '503', fault: faults.answerWith(503, refusal), text: refusal.detail.message, gotThrough: false },
]

async function goHome(journey: Journey): Promise<void> {
  await journey.page.keyboard.press('Escape')
  await press(journey, '进入首页')
}

test.for(Object.entries(errands))('%s happens once, whatever interrupts it', async ([, errand]) => {
  const journey = await aMember()
  const { page, services } = journey
  let finished = 0
  // Effects pile up over the rounds, so those already accounted for are taken off. After the
  // double click and two mishaps finished is 3, and a total of 4 reads as 1 new effect.
  const newEffects = () => services.effects(errand.effect).length - finished
  async function finish(story: string) {
    expect(newEffects(), story).toBe(1)
    finished++
    await goHome(journey)
  }

  // Both clicks run in one call inside the page, so the second comes before the service can have
  // answered the first. Two separate Playwright clicks would leave time in between.
  await (await errand.prepare(journey)).evaluate((button: HTMLElement) => [button.click(), button.click()])
  await page.getByText(errand.done).waitFor()
  // Requests are counted in this round only. Later rounds may rightly send a second one, so they
  // are judged by effects.
  expect(services.requests(errand.request)).toHaveLength(1)
  await finish('a double click')

  for (const { name, fault, text, gotThrough } of mishaps) {
    const button = await errand.prepare(journey)
    services.faults.next(errand.request, fault)
    await button.click()
    // A redemption or claim whose answer is lost settles without help, so no alert is awaited and
    // nothing is pressed. The same errand after a 429 shows its unconfirmed text and needs the
    // retry button; an order shows the mishap's text and its first button is pressed again.
    if (!(gotThrough && errand.unconfirmed)) {
      await page
        .getByRole('alert')
        .getByText(errand.unconfirmed ?? text)
        .waitFor()
      // Before the retry a lost answer has left 1 effect and the other mishaps 0. finish asks for
      // 1 in either case, so retrying what went through must add nothing.
      expect(newEffects(), name).toBe(Number(gotThrough))
      await (errand.retry ? press(journey, errand.retry) : button.click())
    }
    await page.getByText(errand.done).waitFor()
    await finish(name)
  }

  // The restart comes last, and the steps after it reach the window through journey, not through
  // the page taken at the top.
  for (const leave of [goHome, () => journey.restart()]) {
    const button = await errand.prepare(journey)
    const held = services.hold(errand.request)
    await button.click()
    // Leaving only after the request has arrived makes sure it was really on its way; the answer
    // is let go once the user has left.
    await held.arrived
    await leave(journey)
    held.release()
    await errand.comeBack(journey)
    await finish(leave === goHome ? 'a closed dialog' : 'a restart')
  }
})
