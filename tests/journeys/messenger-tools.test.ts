/*
 * Exercises the tools around a chat: friend requests, groups, discussions, search, files, pins and
 * settings. Each test prepares its own messenger, seeds it directly through the service where
 * history is needed, and then acts through the window. Lost answers and dropped requests are armed
 * just before the click they should hit, and the repeated attempt is then judged by its
 * idempotency key or by the number of effects at the service. Locators are resolved anew at each
 * use, so one that was made for a panel still works after the panel has been closed and reopened.
 */
import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import { type Journey, lookAt, picturePath } from '../support/journeys/journey.ts'
import {
  aSecondWindow,
  chooseFromMenuOf,
  editorOf,
  enterMessenger,
  entryOf,
  prepareMessenger,
  rowOf,
  showMessenger,
  streamOf,
  write,
} from '../support/journeys/messenger-journey.ts'
import { sampleFiles } from '../support/services/messenger.ts'
import { faults } from '../support/services.ts'

/**
 * For polls that wait on scrolling or on a request, which can outlast the short default of
 * expect.poll.
 */
const patience = { timeout: 20_000 }
/**
 * Exact, because 确认 would otherwise also match a longer name that contains it, such as 确认删除好友.
 */
const button = (scope: Locator, name: string) => scope.getByRole('button', { name, exact: true })
/**
 * Also fulfilled when the element has left the page altogether. The const assertion keeps the
 * literal type that waitFor asks for.
 */
const gone = { state: 'hidden' } as const

async function startNew(journey: Journey, item: string): Promise<void> {
  await journey.control('button', '新建会话').click()
  await journey.control('menuitem', item).click()
}

/** A drawer in a window of the usual size. */
async function openPanel(journey: Journey, opener: string, title = opener): Promise<Locator> {
  await journey.control('button', opener).click()
  return journey.control('dialog', title)
}

/**
 * Gives one entry for each matching request, and undefined where the header is missing. Callers
 * take the entries apart by position, so the pattern must match nothing but the attempts they
 * mean.
 */
function keysOf({ services }: Journey, request: RegExp): unknown[] {
  return services.requests(request).map(({ headers }) => headers['idempotency-key'])
}

test('a friend is added by phone number, accepts in their own window, and gets the first message', async () => {
  const { journey } = await prepareMessenger()
  const { services } = journey
  const stranger = services.addAccount({ nickname: '许安然' })
  const [other] = await Promise.all([aSecondWindow(journey, stranger), enterMessenger(journey)])

  await startNew(journey, '添加好友')
  const phone = journey.control('textbox', '手机号')
  // A number that belongs to nobody here, to get a refusal whose key can be compared with the
  // later ones.
  await phone.fill('13900000000')
  await phone.press('Enter')
  await journey.control('dialog', '添加好友').getByRole('alert').waitFor()
  await lookAt(journey, 'add-friend')

  // Armed after the refused attempt, so that it strikes the request to the real number.
  services.faults.next(/^POST .*\/friend-requests$/, faults.loseAnswer())
  // The blanks around the number have to be ignored for the account to be found.
  await phone.fill(` ${stranger.phone} `)
  await journey.control('button', '发送申请').click()
  await journey.control('button', '重试发送').click()
  await journey.control('heading', '好友申请已发送').waitFor()
  // Three requests are expected: the unknown number, the one whose answer was lost, and its
  // repetition. A different number is a new request and needs a new key; the repetition must keep
  // its key so that the service can tell it is the same one.
  const [unknown, lost, repeated] = keysOf(journey, /^POST .*\/friend-requests$/)
  expect(lost === unknown).toBe(false)
  expect(lost === repeated).toBe(true)
  await lookAt(journey, 'request-sent')
  await journey.control('button', '查看申请').click()
  await journey.control('region', '我发出的好友申请').getByText('等待对方确认').waitFor()

  await other.control('img', '有待处理好友申请').click()
  await other.control('button', '接受').waitFor()
  await lookAt(other, 'incoming-request')
  await other.control('button', '接受').click()
  await other.control('region', '消息').getByText('已接受').waitFor()
  await other.control('img', '有待处理好友申请').waitFor(gone)

  // The sender asks for the new state by hand here before the acceptance is awaited.
  await journey.control('button', '刷新申请').click()
  await journey.control('region', '我发出的好友申请').getByText('已接受').waitFor()
  await lookAt(journey, 'outgoing-request')
  await startNew(journey, '发起私聊')
  await entryOf(journey, '许安然').click()
  // The first message has not been sent yet, so there are no settings to open. The button is
  // awaited after the message, which shows that the conversation has come into being.
  expect(await journey.control('button', '会话设置').count()).toBe(0)
  await write(journey, '质粒寄出了吗？')
  await journey.control('button', '会话设置').waitFor()
  await entryOf(other, services.trial.nickname).click()
  await rowOf(other, '质粒寄出了吗？').waitFor()
})

test('a group is created once though its answer is lost, discusses, changes members and owner, and is left', async () => {
  const { journey, messenger } = await prepareMessenger()
  const { services } = journey
  for (const nickname of ['周晴', '陈默']) messenger.befriend(services.trial, services.addAccount({ nickname }))
  await enterMessenger(journey)

  // Leaves a search without a match in the box. Once the group exists the box must be empty again,
  // which is checked below.
  await journey.control('searchbox', '搜索会话和联系人').fill('没有这个')
  await startNew(journey, '创建研究群')
  // Goes to whatever has the focus, so the dialog must have put it in the name field itself.
  await journey.page.keyboard.insertText('肝脏代谢组')
  await journey.control('checkbox', '苏禾').click()
  await journey.control('checkbox', '周晴').click()
  // The group is created although the window sees a failure. The second click on 创建 must therefore
  // lead to the same group, and the count of group.created stays at 1.
  services.faults.next(/^POST .*\/research-groups$/, faults.loseAnswer())
  await journey.control('button', '创建').click()
  await journey.control('dialog', '创建研究群').getByRole('alert').waitFor()
  await lookAt(journey, 'create-group')
  await journey.control('button', '创建').click()
  // Three are the account itself, 苏禾 and 周晴; 陈默 is left out to be added later.
  await journey.control('button', '3 位成员').waitFor()
  expect(services.effects('group.created')).toHaveLength(1)
  expect(await journey.control('searchbox', '搜索会话和联系人').inputValue()).toBe('')

  await write(journey, '第 4 泳道上样少了吗？')
  await chooseFromMenuOf(journey, rowOf(journey, '第 4 泳道上样少了吗？').locator('p').first(), '讨论')
  const discussion = journey.control('dialog', '讨论')
  const comments = journey.control('region', '消息评论').getByRole('article')
  await discussion.getByText('还没有评论').waitFor()
  // Of three sends in this discussion, the second repeats the first after its lost answer. The
  // service must therefore count two comments: 内参比旁边浅 and 今晚重跑.
  services.faults.next(/^POST .*\/comments$/, faults.loseAnswer())
  await journey.page.keyboard.insertText('内参比旁边浅')
  await journey.page.keyboard.press('Control+Enter')
  await discussion.getByRole('alert').waitFor()
  await button(discussion, '发送评论').click()
  await button(comments.first(), '回复').click()
  await discussion.getByText('@ 成员（已选 0）').click()
  await journey.control('checkbox', '周晴').click()
  await journey.control('textbox', '写下评论或回复').fill('今晚重跑')
  await lookAt(journey, 'discussion')
  await button(discussion, '发送评论').click()
  await comments.getByText('今晚重跑').waitFor()
  expect(services.effects('comment.posted')).toHaveLength(2)
  await journey.page.keyboard.press('Escape')
  // With the discussion closed, the reply must also show in the message stream.
  await streamOf(journey).getByText('今晚重跑').waitFor()

  await journey.control('button', '3 位成员').click()
  const dialog = journey.control('dialog', '成员管理')
  const member = (name: string) => dialog.getByRole('listitem').filter({ hasText: name })
  await button(dialog, '添加').waitFor()
  await lookAt(journey, 'members')
  // 陈默 is the one friend still outside the group, so after this step nobody is left to add.
  await button(dialog, '添加').click()
  await dialog.getByText('没有可添加的好友').waitFor()
  await button(member('周晴'), '移除').click()
  await button(journey.control('alertdialog', '确认移除 周晴？'), '确认').click()
  await member('周晴').waitFor(gone)
  // Ownership is handed over before leaving. The member list, reached again through the settings,
  // must then name 陈默 as owner.
  await button(member('陈默'), '转让群主').click()
  await lookAt(journey, 'transfer')
  await button(journey.control('alertdialog', '确认将群主转让给 陈默？'), '确认').click()
  await dialog.waitFor(gone)

  await button(await openPanel(journey, '会话设置'), '退出群聊…').click()
  await member('陈默').getByText('群主', { exact: true }).waitFor()
  await button(dialog, '退出研究群').click()
  await journey.control('button', '确认').click()
  await journey.control('heading', '从左侧选择研究群查看消息').waitFor()
  // The count does not wait, so the heading above has to appear first.
  expect(await entryOf(journey, '肝脏代谢组').count()).toBe(0)
})

test('a search jumps to an old message and back to the place being read, and keeps its own place', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  // Message 30 of 400 lies far above the newest ones, so finding it calls for a jump well beyond
  // the part on screen.
  messenger.fill(chat, 400, number => (number === 30 ? '引物序列在 Tet2 文件夹' : `消息 ${number}`))
  await enterMessenger(journey)
  const { page } = journey
  await entryOf(journey, '苏禾').click()
  // Puts the mouse over the stream, since the wheel scrolls whatever lies under it.
  await rowOf(journey, '消息 400').hover()
  await page.mouse.wheel(0, -600)
  await journey.control('button', '回到最新').waitFor()

  const panel = await openPanel(journey, '查找历史消息')
  await panel.getByText('输入关键词，或选择类型、发送人及时间查找历史消息。').waitFor()
  // Lower case on purpose: the search has to find Tet2 as well.
  await page.keyboard.insertText('tet2')
  await panel.locator('mark').getByText('Tet2').waitFor()
  // Rounded to whole pixels, so that a fraction does not break the comparison for equality.
  const topOf = (row: Locator) => row.evaluate(element => Math.round(element.getBoundingClientRect().top))
  const beingRead = page.locator('.collaboration-stream article').filter({ hasText: '消息 385' })
  // The place to return to, measured while the drawer is open and before the jump.
  const before = await topOf(beingRead)
  await button(panel, '定位消息').click()
  await panel.waitFor(gone)
  // Scrolling takes time, so the place is polled. Between 200 and 500 pixels from the top, the
  // message stands well inside the window and not at an edge.
  await expect
    .poll(() => topOf(rowOf(journey, '引物序列在 Tet2 文件夹')), patience)
    .toSatisfy(top => top > 200 && top < 500)
  await button(await openPanel(journey, '查找历史消息'), '返回原阅读位置').click()
  await expect.poll(() => topOf(beingRead), patience).toBe(before)

  await panel.getByRole('searchbox').fill('消息')
  await panel.getByRole('combobox', { name: '发送人' }).selectOption('苏禾')
  await panel.getByText('已显示 50 条以上 个结果').waitFor()
  await lookAt(journey, 'search')
  await button(panel, '加载更多').click()
  await panel.getByText('已显示 100 条以上 个结果').waitFor()
  await panel.locator('.collaboration-results').evaluate(list => list.scrollBy(0, 1000))
  // Playwright refuses to act on two matches, so just one of the neighbours 287 and 288 may be
  // among the results from 苏禾.
  const result = panel.getByRole('article').filter({ hasText: /消息 28[78]/ })
  await button(result, '更多消息操作').click()
  await journey.control('menuitem', 'Pin 所属消息').waitFor()
  await page.keyboard.press('Escape')
  // The menu must be gone before the next Escape, which is meant for the drawer.
  await page.getByRole('menu').waitFor(gone)
  const left = await topOf(result)
  await page.keyboard.press('Escape')
  await panel.waitFor(gone)
  // Opens the drawer again only if closing it has given the focus back to its button.
  await page.keyboard.press('Enter')
  // The same result at the same height shows that both the search and its scroll position were
  // kept.
  await expect.poll(() => topOf(result), patience).toBe(left)

  const mistake = messenger.send(chat, friend, '发错的密码')
  await panel.getByRole('searchbox').fill('发错')
  // This is the part of the message outside the search word 发错. It must be seen once, or its
  // absence after the recall would prove nothing.
  await panel.getByText('的密码').waitFor()
  messenger.recall(chat, friend, mistake)
  await panel.getByText('原消息已不可用').waitFor()
  expect(await panel.innerText()).not.toContain('的密码')
})

test('files are filtered, previewed and pinned, and the pins stand beside the messages in a wide window', async () => {
  const { journey, messenger, friend } = await prepareMessenger()
  const { services } = journey
  const group = messenger.group('肝脏代谢组', services.trial, friend)
  messenger.pin(group, friend, messenger.send(group, friend, '周五组会改到下午三点'))
  messenger.send(group, friend, sampleFiles.pdf())
  messenger.send(group, friend, ['两张图', sampleFiles.gelPicture(), sampleFiles.cellPicture()])
  messenger.send(group, services.trial, sampleFiles.zip())
  await enterMessenger(journey)
  const { page } = journey
  await entryOf(journey, '肝脏代谢组').click()
  await rowOf(journey, '周五组会改到下午三点').waitFor()
  // An unfinished draft that has to outlast the file tab, the preview and the jump from a pin.
  await editorOf(journey).fill('还没写完')
  await lookAt(journey, 'header')

  await journey.control('tab', '文件').click()
  const bar = journey.control('region', '会话文件')
  const file = (name: string) => page.getByRole('article').filter({ hasText: name })
  // One PDF, two pictures from a single message and one ZIP make four; the plain text messages do
  // not count. The picture filter then leaves two.
  await bar.getByText('4 个文件').waitFor()
  await file('凝胶.png').locator('img').waitFor()
  await lookAt(journey, 'files')
  await button(bar, '图片').click()
  await bar.getByText('2 个文件').waitFor()
  await file('凝胶.png').getByTitle('凝胶.png').click()
  await page.getByRole('dialog').getByRole('img', { name: '凝胶.png' }).waitFor()
  await page.keyboard.press('ArrowRight')
  await page.getByRole('dialog').getByRole('img', { name: '细胞.png' }).waitFor()
  await page.keyboard.press('Escape')

  // The picture filter hides the PDF, so it has to go before the PDF's menu can be opened.
  await button(bar, '清除筛选').click()
  await button(file('实验方案.pdf'), '更多消息操作').click()
  await journey.control('menuitem', '保存到云盘').click()
  // The click returns before the request has gone out, so the service's record is polled until it
  // shows one.
  await expect.poll(() => services.requests(/^POST .*\/save/).length, patience).toBe(1)
  await button(file('实验方案.pdf'), '更多消息操作').click()
  await journey.control('menuitem', 'Pin 所属消息').click()
  await expect.poll(() => services.requests(/^PUT .*\/message-pins/).length, patience).toBe(1)

  // Two pins: the one set by the friend beforehand and the one just made. The request above was
  // awaited so that the second is already on its way.
  await (await openPanel(journey, 'Pin', 'Pin 消息')).getByText('已显示 2 个结果').waitFor()
  await lookAt(journey, 'pins')
  // At this width the pins are found as a region beside the messages, where the usual window has a
  // dialog.
  await page.setViewportSize({ width: 1600, height: 820 })
  await journey.control('region', 'Pin 消息').getByText('周五组会改到下午三点').click()
  await rowOf(journey, '周五组会改到下午三点').waitFor()
  expect(await editorOf(journey).innerText()).toBe('还没写完')
  await page.screenshot({ path: `${picturePath('pins-wide')}.png` })
  expect(services.refusals).toEqual([])
})

test('settings reach the list and the service, a tool that is off says so, and a deleted friend stays gone', async () => {
  const { journey, messenger, friend, chat } = await prepareMessenger()
  const { services } = journey
  messenger.send(chat, friend, '你好')
  messenger.turnOff('files')
  await enterMessenger(journey)
  await entryOf(journey, '苏禾').click()
  // This draft is what the question before the deletion has to warn about.
  await editorOf(journey).fill('草稿')
  await journey.control('tab', '文件').click()
  await journey.page.getByText('当前协作服务尚未开放此功能，请更新配对服务后重试。').waitFor()
  await journey.control('tab', '消息').click()

  const panel = await openPanel(journey, '会话设置')
  // From here on the list shows the friend as 苏师姐, while the panel still tells the original name.
  await journey.control('textbox', '备注').fill('苏师姐')
  await button(panel, '保存备注').click()
  await panel.getByText('原名称：苏禾').waitFor()
  await journey.control('switch', '消息免打扰').click()
  await journey.control('switch', '置顶会话').click()
  for (const name of ['消息免打扰', '已置顶']) await entryOf(journey, '苏师姐').getByRole('img', { name }).waitFor()
  await lookAt(journey, 'settings')
  await button(panel, '查找历史消息').click()
  await journey.control('button', '返回设置').click()

  const confirmation = journey.control('alertdialog', '确认删除好友')
  await button(panel, '删除好友').click()
  await confirmation.getByText('当前存在草稿或发送批次。').waitFor()
  // Cancels, so the friend is still there and the deletion can be asked for a second time.
  await journey.page.keyboard.press('Escape')
  await button(panel, '删除好友').click()
  // The first deletion fails and the dialog stays open for another try, which must carry the same
  // key.
  services.faults.next(/^DELETE /, faults.dropRequest())
  await button(confirmation, '确认删除好友').click()
  await confirmation.getByRole('alert').waitFor()
  await lookAt(journey, 'delete-friend')
  await button(confirmation, '确认删除好友').click()
  await journey.control('heading', '选择会话开始交流').waitFor()
  const [first, second] = keysOf(journey, /^DELETE /)
  expect(second).toBe(first)
  expect(await entryOf(journey, '苏').count()).toBe(0)

  // Shows that the deletion does not depend on what the window held in memory.
  await journey.restart()
  await showMessenger(journey)
  await entryOf(journey, '消息').waitFor()
  await journey.control('heading', '选择会话开始交流').waitFor()
})
