/*
 * Follows reward points through the app's dialogs and compares what they show with the office's
 * own records. The first test goes from an invitation to a new account, which claims an activity
 * code and buys a card. The second loses the answer to a purchase and settles it after a restart,
 * with another account signed in between. Balances carry over from step to step within a test, so
 * a step added or left out changes the numbers that follow.
 */
import { expect, test } from 'vitest'
import { type Journey, lookAt } from '../support/journeys/journey.ts'
import { aMember, openMembershipPage, openRewards } from '../support/journeys/membership-journey.ts'
import { chooseFromAccountMenu, signIn, signOut } from '../support/person.ts'
import { faults } from '../support/services.ts'

/**
 * Gives the text as shown, so callers compare it with strings such as '1300'.
 */
const balanceOf = ({ page }: Journey) => page.locator('.vrd-rewards-balance b').innerText()

async function chooseCard(journey: Journey, redeem = '兑换'): Promise<void> {
  // Looks for the button inside this card's article, since a label such as this may stand on other
  // cards too. The press opens a confirmation, and no points are taken until that is accepted.
  await journey.control('article', '五小时刷新卡').getByRole('button', { name: redeem }).click()
}

test('a friend registers with the copied invitation, claims a code once, and buys a card with the points', async () => {
  const journey = await aMember()
  const { page, services } = journey
  const phone = '13912345678'
  await openRewards(journey, '邀请好友')
  await journey.control('button', '复制邀请文案').click()
  await page.getByRole('status').getByText('已复制').waitFor()
  await lookAt(journey, 'invite')
  // The friend's code comes from the text that was really copied, so the copy button is tested
  // along with the invitation.
  const invitation = await page.evaluate(() => navigator.clipboard.readText())
  await page.keyboard.press('Escape')
  // Focus back on the account entry shows that the dialog has closed, so that signing out doesn't
  // run into it.
  await page.locator('.sidebar-user-entry:focus').waitFor()

  await signOut(journey.page)
  await journey.control('button', '没有账号？去注册').click()
  await journey.control('textbox', '手机号').fill(phone)
  await page.getByRole('checkbox', { name: '我已阅读并同意' }).check()
  await journey.control('button', '获取验证码').click()
  await journey.control('button', /^\d+s 后重试$/).waitFor()
  // Typed without naming a field: asking for the code must have moved the focus to the field for
  // it. If it didn't, the registration below can't succeed.
  await page.keyboard.type(services.codeFor(phone))
  await journey.control('textbox', '密码').fill('a-new-password')
  // Takes exactly eight word characters that end their line. If the wording of the invitation
  // changes, an empty code is filled in and the inviter's points below come out wrong.
  await page.getByRole('textbox', { name: '邀请码' }).fill(invitation.match(/我的邀请码：(\w{8})\n/)?.[1] ?? '')
  await journey.control('button', '立即注册').click()
  await page.getByRole('radio').first().check()
  await journey.control('button', '用这个头像').click()
  // The inviter had 2480 points and gets 200 for the friend. The office is asked, because the app
  // is now signed in as the friend.
  expect(services.office.points.balance(services.trial.id)).toBe(2480 + 200)

  await openMembershipPage(journey)
  await page.getByText('暂无可用刷新卡。').waitFor()
  const dialog = await openRewards(journey, '活动码')
  // The friend starts with 100 points. The code adds 1200 to make 1300, and the card takes 200 of
  // them, which leaves 1100.
  await expect.poll(() => balanceOf(journey)).toBe('100')
  // Looking a code up shows its reward without claiming it, which takes a further press.
  const enterCode = async () => {
    await journey.control('textbox', '活动码').fill(services.office.activityCodes.list()[0]?.code ?? '')
    await journey.control('button', '查看奖励').click()
  }
  await enterCode()
  await journey.control('region', '确认领取').waitFor()
  await lookAt(journey, 'activity-code')
  // The double click tries to claim twice, and the count of effects below shows that it was one
  // claim.
  await journey.control('button', '确认领取').dblclick()
  await expect.poll(() => balanceOf(journey)).toBe('1300')
  await enterCode()
  // The emptied field shows that the app has dealt with the code entered again, so the message
  // below is read after that and not too early.
  await expect.poll(() => journey.control('textbox', '活动码').inputValue()).toBe('')
  await dialog.getByText('奖励已到账').waitFor()
  expect(services.effects('activity-code.claimed')).toHaveLength(1)

  await journey.control('button', '积分兑换').click()
  await chooseCard(journey)
  await dialog.getByText('扣除 200 积分，剩余 1100 积分。').waitFor()
  await lookAt(journey, 'shop')
  await journey.control('button', '确认兑换').click()
  await page.locator('main').getByText('五小时额度刷新卡').waitFor()
  await expect.poll(() => balanceOf(journey)).toBe('1100')
  await lookAt(journey, 'redeemed')
  await journey.control('button', '奖励记录').click()
  await dialog.getByText('-200').waitFor()
  await lookAt(journey, 'history')
})

test("a redemption whose answer and look-up were lost is settled after a restart, and is no other account's", async () => {
  const journey = await aMember()
  const { services } = journey
  await openRewards(journey, '积分兑换')
  await chooseCard(journey)
  // Both faults must be in place before the purchase is confirmed. The first lets the office carry
  // it out but loses the answer, and the second keeps the app from finding out by looking it up.
  // That leaves a purchase which happened but which the app can't confirm.
  services.faults.next('POST /api/v1/activity-rewards/redemptions', faults.loseAnswer())
  services.faults.next(/^GET .*\/redemptions\//, faults.dropRequest())
  await journey.control('button', '确认兑换').click()
  await journey.page.getByText('正在确认兑换结果。请查询原兑换，暂勿再次创建兑换。').waitFor()
  await lookAt(journey, 'unconfirmed')

  await journey.restart()
  // Taken from the journey after the restart, so that it is the page of the new window.
  const { page } = journey
  await signOut(journey.page)
  await signIn(page, services.addAccount())
  await openRewards(journey, '积分兑换')
  // Needing 200 more for a card of 200 means that this account has none. Waiting for the button
  // also makes sure that the shop has loaded, without which finding no notice on the next line
  // would prove nothing.
  await journey.control('button', '还差 200 积分').waitFor()
  expect(await page.getByText('有一笔兑换需要确认结果').count()).toBe(0)
  await page.keyboard.press('Escape')
  await signOut(journey.page)
  await signIn(page, services.trial)

  // Switches the app to English, so the controls from here on go by their English names.
  await chooseFromAccountMenu(page, '语言')
  const dialog = await openRewards(journey, 'Redeem', 'Invitations and rewards')
  await journey.control('button', 'Check result').click()
  await dialog.getByText('Redeemed · 五小时刷新卡').waitFor()
  // 2480 less 200, taken once. Asking for the result settled the earlier purchase and didn't make
  // a second one, as the count of effects confirms.
  expect(await balanceOf(journey)).toBe('2280')
  expect(services.effects('points.redeemed').length).toBe(1)
  await lookAt(journey, 'english-shop')
  await journey.control('button', 'Invite').click()
  await lookAt(journey, 'english-invite')
  await journey.control('button', 'Activity code').click()
  await lookAt(journey, 'english-code')
  await journey.control('button', 'History').click()
  await journey.control('button', 'Next').click()
  await expect.poll(() => dialog.getByRole('listitem').count()).toBe(4)
  await lookAt(journey, 'english-history')
  await journey.control('button', 'View membership and cards').click()
  await expect.poll(() => journey.control('button', '使用').count()).toBe(3)
})
