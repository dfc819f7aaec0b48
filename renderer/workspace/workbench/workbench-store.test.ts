/*
 * Runs the workbench store against a fake session manager and checks how typing, saving, sending,
 * reloading and reconnecting behave when their results cross. Each scenario gets a started
 * workbench of its own. It plans delays or failures on the manager first, then acts through the
 * helpers, and lets time pass between steps. A delayed request is carried out at once and only its
 * result is held back, so the view that arrives late shows the desktop as it was when asked.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { aConversation, anItem, interactionsWith } from '../../../common/conversation/conversation.fixture.ts'
import { DesktopError } from '../../../common/errors/index.ts'
import { aHitlRecord } from '../../../common/questions/questions.fixture.ts'
import type { WorkbenchKind } from '../../../common/workbench/index.ts'
import { aSessionRow } from '../../../common/workbench/workbench.fixture.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { conflictText, FakeSessionManager } from './session-manager.fixture.ts'
import { WorkbenchStore } from './workbench-store.ts'

async function aWorkbench() {
  const manager = new FakeSessionManager()
  const { fake } = manager
  const { raised } = aPageOn(fake)
  // Read anew at each call, so a scenario can refuse leaving or move the page halfway through.
  const page = { mayLeave: true, moves: 0 }
  const store = new WorkbenchStore({
    desktop: fake.desktop,
    beforeNavigation: async () => page.mayLeave,
    navigationVersion: () => page.moves,
    firstMoves: async () => {},
  })
  const end = store.start()
  // Scenarios that call `end` themselves end the store twice.
  onTestFinished(end)
  await pass()
  // The start reads the workbench too; `count` skips those requests.
  const first = fake.asked('vrd:workbench').length
  const sessionId = () => store.selectedSession ?? ''

  return {
    manager,
    store,
    page,
    end,
    raised,
    /** Of those since the start. */
    count: (kind: WorkbenchKind) =>
      fake
        .asked('vrd:workbench')
        .slice(first)
        .filter(request => request.kind === kind).length,
    saved: () => fake.askedKind('vrd:workbench', 'draft').map(({ text }) => text),
    recoveries: () => fake.asked('vrd:recover-connection').length,
    open: (id: string) => store.execute({ kind: 'sessionOpen', id }, { adoptDraft: true }),
    send: (type: 'sendNow' | 'saveEdit' = 'sendNow') =>
      store.execute(
        { kind: 'composer', sessionId: sessionId(), revision: 0, operation: { type } },
        { adoptDraft: true },
      ),
    // Takes the whole text of the composer, not the added keys. With no rest, the autosave is
    // still pending afterwards.
    async type(text: string, restMs = 0) {
      store.edit(text)
      await pass(restMs)
    },
    async announce() {
      manager.announce()
      // As long as the store gathers announcements, so the reload has been asked for when this
      // returns.
      await pass(80)
    },
    async arrive(release: () => void, restMs = 0) {
      release()
      await pass(restMs)
    },
  }
}

/**
 * A plain error stands for a call without an answer, so the store shows its own words; a
 * `DesktopError` brings a code and a message.
 */
const lost = new Error('The call did not arrive')
const refusal = (code: string, message = code) => new DesktopError(code, message)
const saying = (text: string) => ({ state: aConversation({ items: [anItem({ text })] }) })
const shownText = ({ state }: WorkbenchStore) => state.view?.state?.items[0]?.text

type Scenario = (workbench: Awaited<ReturnType<typeof aWorkbench>>) => Promise<void>

const scenarios: Record<string, Scenario> = {
  // 349 ms of rest are one too few, so 'a' is not saved; 350 send 'ab'. 'abc' has rested for 1000
  // ms when that save returns, and leaves without a further wait.
  async 'quick keys are saved once, and keys during that save right after it'({ manager, type, arrive, saved }) {
    const save = manager.delay('draft')
    await type('a', 349)
    await type('ab', 350)
    await type('abc', 1000)
    expect(saved()).toEqual(['ab'])
    await arrive(save)
    expect(saved()).toEqual(['ab', 'abc'])
  },

  // Nothing was typed, so the plain flush has nothing to ask for.
  async 'a clean text is saved only by force'({ store, count }) {
    await store.flush()
    expect(count('draft')).toBe(0)
    await store.flush({ force: true })
    expect(count('draft')).toBe(1)
  },

  // The manager stores the text and then throws, so it holds '火山图' while the window last heard of
  // ''. The flush must recognise its own words there instead of reporting a conflict.
  async 'a save whose result was lost is no conflict, and its error goes'({ manager, store, type }) {
    manager.fail('draft', lost, { halfDone: true })
    await type('火山图', 350)
    expect(store.state.error).toBe('草稿尚未保存')
    await store.flush()
    expect(store.state).toMatchObject({ text: '火山图', error: '' })
  },

  // Two saves must fail before one gets through. After the first 15 seconds the words of the first
  // failure still show.
  async 'a text that an outage kept from being saved is saved after it, and its error goes'({ manager, store, type }) {
    for (const message of ['网络不可用', '网络仍不可用']) manager.fail('draft', refusal('NETWORK_UNAVAILABLE', message))
    await type('断网时写的', 350)
    await pass(15_000)
    expect(store.state.error).toBe('网络不可用')
    await pass(15_000)
    expect(manager.drafts.s1).toBe('断网时写的')
    expect(store.state.error).toBe('')
  },

  // The window expects '旧' and the manager holds '', which it refuses as a mismatch. An empty
  // draft has no words to lose, so the save must still succeed.
  async 'a draft that was emptied elsewhere takes the typed text'({ manager, store, type }) {
    await type('旧', 350)
    manager.drafts.s1 = ''
    await type('新', 350)
    expect(manager.drafts.s1).toBe('新')
    expect(store.state.error).toBe('')
  },

  // `execute` flushes before it performs. The flush rejects with the conflict, so the composer
  // request does not leave, and the snapshot read afterwards must not replace the typed text
  // either.
  async 'other words in the draft are not overwritten, and nothing is sent'({ manager, store, type, send }) {
    manager.drafts.s1 = '别处写的'
    await type('这里写的')
    expect(await send()).toBe(false)
    expect(store.state).toMatchObject({ text: '这里写的', error: conflictText, busy: false })
    expect(manager.drafts.s1).toBe('别处写的')
    expect(manager.sent).toEqual([])
  },

  async 'a resting composer follows the desktop, but not a view from before its last save'(workbench) {
    const { manager, store, type, announce, arrive } = workbench
    manager.drafts.s1 = '别处写的'
    await announce()
    expect(store.state.text).toBe('别处写的')
    // This snapshot is taken 80 ms after typing, when the manager still holds '别处写的'. The save
    // follows at 350 ms, so on arrival the text is clean, yet newer than the view.
    const snapshot = manager.delay('snapshot')
    await type('这里写的')
    await announce()
    await pass(350)
    await arrive(snapshot)
    expect(store.state.text).toBe('这里写的')
  },

  // Five pushes within 80 ms make one snapshot. The two announcements during it set a flag, not a
  // count, so one more read follows.
  async 'announcements are gathered, and those during a reload owe one more'({ manager, announce, arrive, count }) {
    const snapshot = manager.delay('snapshot')
    for (let push = 0; push < 5; push++) manager.announce()
    await pass(80)
    await announce()
    await announce()
    expect(count('snapshot')).toBe(1)
    await arrive(snapshot, 1000)
    expect(count('snapshot')).toBe(2)
  },

  // The held snapshot shows 's1'. Opening 's2' takes a higher request number, which makes the
  // older result void.
  async 'a reload that a request has overtaken is dropped'({ manager, store, announce, arrive, open }) {
    const snapshot = manager.delay('snapshot')
    await announce()
    await open('s2')
    await arrive(snapshot)
    expect(store.selectedSession).toBe('s2')
  },

  // While the opening is busy, the announcement is only noted as owed, and 's3' is turned away
  // without a request. The owed snapshot leaves once the opening has ended.
  async 'reloads wait for a request, and a second request is refused'({ manager, announce, arrive, open, count }) {
    const opening = manager.delay('sessionOpen')
    const opened = open('s2')
    await announce()
    expect(await open('s3')).toBe(false)
    expect(count('sessionOpen')).toBe(1)
    expect(count('snapshot')).toBe(0)
    await arrive(opening)
    expect(await opened).toBe(true)
    expect(count('snapshot')).toBe(1)
  },

  // The reload beside the send takes the higher number. The send's own view, taken before '正在' was
  // there, is therefore not shown; only its emptied draft is taken over. Until then the held draft
  // keeps '分析' in the composer.
  async 'the answer grows while the send is under way, whose older view does not undo it'(workbench) {
    const { manager, store, type, send, announce, arrive } = workbench
    const sending = manager.delay('composer')
    await type('分析')
    void send()
    await pass()
    manager.fields = saying('正在')
    await announce()
    expect(shownText(store)).toBe('正在')
    expect(store.state.sending).toBe(true)
    expect(store.state.text).toBe('分析')
    await arrive(sending)
    expect(shownText(store)).toBe('正在')
    expect(store.state.sending).toBe(false)
    expect(store.state.text).toBe('')
    expect(manager.sent).toEqual(['分析'])
  },

  // The mark stands behind '第一句' as the request leaves, so '第二' is what remains once the draft
  // comes back empty, and it is then saved.
  async 'keys typed behind a message that is being sent stay without it'({ manager, store, type, send, arrive }) {
    const sending = manager.delay('composer')
    await type('第一句')
    void send()
    await pass()
    await type('第一句第二')
    await arrive(sending, 350)
    expect(store.state.text).toBe('第二')
    expect(manager.drafts.s1).toBe('第二')
    expect(manager.sent).toEqual(['第一句'])
  },

  // The manager answers `saveEdit` with the backup as the draft. What was typed behind the mark,
  // '再画图', goes on a new line below it.
  async 'keys typed behind a saved edit join the draft that had made way for it'(workbench) {
    const { manager, store, type, send, arrive } = workbench
    manager.backup = '写了一半'
    const saving = manager.delay('composer')
    await type('改好的消息')
    void send('saveEdit')
    await pass()
    await type('改好的消息再画图')
    await arrive(saving, 350)
    expect(store.state.text).toBe('写了一半\n再画图')
    expect(manager.drafts.s1).toBe('写了一半\n再画图')
  },

  // The snapshot after the failure shows '写了一半' where the window had saved '改好的消息'. That
  // difference proves the edit was taken, so the composer must follow; otherwise the next save
  // would meet a conflict.
  async 'an edit that was saved before its request failed brings that draft back too'({ manager, store, type, send }) {
    manager.backup = '写了一半'
    manager.fail('composer', refusal('NETWORK_UNAVAILABLE'), { halfDone: true })
    await type('改好的消息')
    await send('saveEdit')
    await type(`${store.state.text}，接着写`, 350)
    expect(store.state).toMatchObject({ text: '写了一半，接着写', error: 'NETWORK_UNAVAILABLE' })
    expect(manager.drafts.s1).toBe('写了一半，接着写')
  },

  async 'text typed during the first send follows the session to its thread'(workbench) {
    const { manager, store, type, send, announce, arrive } = workbench
    await store.execute({ kind: 'sessionNew' })
    const sending = manager.delay('composer')
    await type('第一句')
    void send()
    // This reload already shows 'thread' while the window still has 'draft:new'. It is dropped,
    // since the send's own result has to bring the new id together with the emptied draft.
    await announce()
    // The draft is held during the send, so even 1000 ms of rest save nothing under the id that is
    // gone.
    await type('第二句', 1000)
    await arrive(sending, 350)
    expect(store.state).toMatchObject({ text: '第二句', error: '', view: { sessionId: 'thread' } })
    expect(manager.sent).toEqual(['第一句'])
    expect(manager.drafts.thread).toBe('第二句')
  },

  // The first save goes to 'draft:new', which the manager no longer knows, and fails. The
  // announced view brings the id 'thread'; the unsaved text must move there and be saved, which
  // clears the error.
  async 'unsaved text follows a session whose thread starts later'({ manager, store, type, announce }) {
    await store.execute({ kind: 'sessionNew' })
    manager.startThread()
    await type('还没保存', 350)
    await announce()
    await pass(350)
    expect(store.state.text).toBe('还没保存')
    expect(store.state.error).toBe('')
    expect(manager.drafts.thread).toBe('还没保存')
  },

  // After the lost call the snapshot still has the saved '分析', so the text stays. The second call
  // empties the draft before it fails; keeping the text then would send it twice.
  async 'a failed send keeps the text, unless the queue has taken it'({ manager, store, type, send }) {
    await type('分析')
    manager.fail('composer', lost)
    expect(await send()).toBe(false)
    expect(store.state).toMatchObject({ text: '分析', error: '操作失败' })
    manager.fail('composer', refusal('QUEUE_FILES_UNAVAILABLE', '附件不可用'), { halfDone: true })
    await send()
    expect(store.state).toMatchObject({ text: '', error: '附件不可用' })
  },

  // The view of 's2' arrives before '写给甲' has been saved. Switching must leave those words with
  // 's1' and still save them there.
  async 'text typed while another session opens stays in its own'({ manager, store, type, open, arrive }) {
    manager.drafts.s2 = '乙的草稿'
    const opening = manager.delay('sessionOpen')
    void open('s2')
    await pass()
    await type('写给甲')
    await arrive(opening, 1000)
    expect(store.state.text).toBe('乙的草稿')
    expect(manager.drafts).toMatchObject({ s1: '写给甲', s2: '乙的草稿' })
  },

  async 'text typed and sent before the new session opens goes there'({ manager, store, type, arrive }) {
    await type('写给甲')
    // Opening waits first for the save of '写给甲', then for the new session. The loop types and
    // presses Enter during both waits.
    const moments = [manager.delay('draft'), manager.delay('sessionNew')]
    const opening = store.typeAhead(() => store.execute({ kind: 'sessionNew' }, { adoptDraft: true }))
    expect(store.state).toMatchObject({ opening: true, text: '' })
    for (const moment of moments) {
      await type('写给新会话')
      // Needed in each round, because an edit takes back the Enter before it.
      store.sendOnceOpen()
      await arrive(moment, 1000)
      manager.announce()
      await pass(80)
    }
    await opening
    expect(manager.sent).toEqual(['写给新会话'])
    expect(store.state).toMatchObject({ opening: false, text: '', view: { sessionId: 'thread' } })
    expect(manager.drafts.s1).toBe('写给甲')
  },

  // The refused guard makes `execute` return false, so the Enter is dropped and nothing is sent.
  // The early words go on a new line below the kept ones.
  async 'without a new session, the words meant for it join the old draft'({ page, store, type }) {
    await type('写给甲')
    page.mayLeave = false
    const opening = store.typeAhead(() => store.execute({ kind: 'sessionNew' }))
    store.edit('写给新会话')
    store.sendOnceOpen()
    await opening
    expect(store.state.text).toBe('写给甲\n写给新会话')
    expect(store.state.view?.sessionId).toBe('s1')
  },

  // The list has lost 'draft:new' and another id is open, which looks just like a session that got
  // its thread. Mistaking it for that would carry the text over and announce a rename.
  async 'an archived session that is opened from a new one is not taken for that'(workbench) {
    const { manager, store, type, open } = workbench
    const renamed = vi.fn()
    store.notices.on('renamed', renamed)
    await store.execute({ kind: 'sessionNew' })
    await type('写给新会话')
    // The list of archived sessions leaves out the new one.
    manager.fields = { archived: true, sessions: [aSessionRow({ id: 'old', archived: true })] }
    await open('old')
    expect(store.state.text).toBe('')
    expect(renamed.mock.calls).toEqual([])
  },

  async 'text that could not be saved to the session left is there on return'(workbench) {
    const { manager, store, type, open, announce } = workbench
    manager.fail('draft', lost)
    await type('写给甲')
    // The manager changes the selection by itself, so no `execute` has flushed the draft before
    // the view moves to 's2'.
    manager.selected = 's2'
    await announce()
    expect(store.state).toMatchObject({ text: '', error: '草稿尚未保存' })
    await open('s1')
    await pass(350)
    expect(store.state.text).toBe('写给甲')
    expect(manager.drafts.s1).toBe('写给甲')
  },

  // '继续' is saved by the time the view arrives, so the draft is not dirty. The edit since the mark
  // is what keeps the view's older, empty draft out, in spite of `adoptDraft`.
  async 'text typed while history loads outlasts that view, even once saved'({ manager, store, type, arrive }) {
    const history = manager.delay('historyMore')
    void store.execute({ kind: 'historyMore', sessionId: 's1' }, { adoptDraft: true })
    await pass()
    await type('继续', 350)
    await arrive(history)
    expect(store.state.text).toBe('继续')
  },

  // The manager appends the reference to '看', the text it was told to expect. The window appends
  // it again to its own '看看' and saves that over the manager's version.
  async 'a reference joins what was typed meanwhile'({ manager, store, type, arrive }) {
    const reference = manager.delay('agentReference')
    await type('看')
    void store.execute({ kind: 'agentReference', sessionId: 's1', path: 'a.csv' })
    await pass()
    await type('看看', 1000)
    await arrive(reference, 350)
    const text = '看看\n本地文件引用："a.csv"\n'
    expect(store.state.text).toEqual(text)
    expect(manager.drafts.s1).toEqual(text)
    expect(store.state.error).toBe('')
  },

  // The version is read before the guards and the save. The move during the held save makes it
  // stale, so `sessionOpen` does not leave even though the guard agreed.
  async 'a guard that refuses, or a newer move, keeps a selection from being sent'(workbench) {
    const { manager, page, type, open, arrive, count } = workbench
    page.mayLeave = false
    expect(await open('s2')).toBe(false)
    page.mayLeave = true
    const save = manager.delay('draft')
    await type('草稿')
    const opened = open('s2')
    await pass()
    page.moves++
    await arrive(save)
    expect(await opened).toBe(false)
    expect(count('sessionOpen')).toBe(0)
  },

  // The send is not released, so `busy` stays true to the end. `stop` branches off before that
  // check, and `sessionAction` does not look at it.
  async 'stop and approvals get past a send that never ends'({ manager, store, send, count }) {
    manager.delay('composer')
    void send()
    manager.fail('stop', lost)
    const stop = () => store.execute({ kind: 'stop', sessionId: 's1' })
    // Both are called before either can finish; the second finds the first under way and returns
    // false without a request.
    const stops = [stop(), stop()]
    expect(store.state.stopping).toBe(true)
    expect(await Promise.all(stops)).toEqual([false, false])
    expect(count('stop')).toBe(1)
    expect(store.state).toMatchObject({ stopping: false, error: '停止未完成，请重试。', busy: true })
    expect(await stop()).toBe(true)
    expect(store.state.error).toBe('')

    manager.fields = saying('已批准')
    await store.sessionAction({ kind: 'approve', sessionId: 's1', input: { id: 1, decision: 'accept' } })
    expect(shownText(store)).toBe('已批准')
  },

  // All three results were made while 's1' was open. After the move to 's2' their views must not
  // bring it back, and `stopping` must fall before the stop has returned.
  async 'results for a session that was left change nothing'({ manager, store, open }) {
    const late = [manager.delay('stop'), manager.delay('approve'), manager.delay('agentView')]
    const results = Promise.all([
      store.execute({ kind: 'stop', sessionId: 's1' }),
      store.sessionAction({ kind: 'approve', sessionId: 's1', input: { id: 1, decision: 'accept' } }),
      store.selectAgent('child'),
    ])
    await open('s2')
    expect(store.state.stopping).toBe(false)
    for (const release of late) release()
    expect((await results)[2]).toBe(false)
    expect(store.selectedSession).toBe('s2')
  },

  // `sessionAction` takes no request number, so the snapshot still counts as the newest and is
  // accepted. Merging has to prefer revision 2 of the question over the late revision 1.
  async 'a late view does not reopen an answered question'({ manager, store, announce, arrive }) {
    const asking = (status: 'waiting_manual' | 'answered', revision: number) => ({
      state: aConversation({ interactions: interactionsWith(aHitlRecord({ key: 'q', status, revision })) }),
    })
    manager.fields = asking('waiting_manual', 1)
    const snapshot = manager.delay('snapshot')
    await announce()
    manager.fields = asking('answered', 2)
    await store.sessionAction({ kind: 'hitl', sessionId: 's1', action: { key: 'q', operation: 'reconcile' } })
    await arrive(snapshot)
    expect(store.state.view?.state?.interactions?.hitl?.q?.status).toBe('answered')
  },

  // Every view is a fresh clone, so equal references can only come from merging. `first` moves
  // from index 0 to 1 and must stay the same object, which spares its readers a change.
  async 'a reload replaces only the items that changed, wherever they moved'({ manager, store, announce }) {
    const older = anItem({ id: 't0:a' })
    const first = anItem({ id: 't1:a' })
    const last = anItem({ id: 't2:a' })
    manager.fields = { state: aConversation({ items: [first, last] }) }
    await announce()
    const before = store.state.view
    manager.fields = { state: aConversation({ items: [older, first, { ...last, text: '更多' }] }) }
    await announce()
    const after = store.state.view
    expect(after?.state?.items.map(({ text }) => text)).toEqual([older.text, first.text, '更多'])
    expect(after?.state?.items[1]).toBe(before?.state?.items[0])
    expect(after?.composer).toBe(before?.composer)
  },

  // `end` asks for a last save while the send holds the draft. The send's result must still be
  // taken in after the end, or the save would expect '分析' where the manager now has ''.
  async 'the last save waits for a send, and does not bring the sent text back'(workbench) {
    const { manager, type, send, end, arrive, saved } = workbench
    const sending = manager.delay('composer')
    await type('分析')
    void send()
    await pass()
    await type('下一句')
    end()
    await pass(1000)
    expect(saved()).toEqual(['分析'])
    await arrive(sending)
    expect(saved()).toEqual(['分析', '下一句'])
    expect(manager.drafts.s1).toBe('下一句')
  },

  // Nobody can see an error in the composer any more, so the failure goes to the desktop's error
  // report.
  async 'a last save that fails is reported'({ manager, type, end }) {
    manager.fail('draft', lost)
    await type('草稿')
    end()
    await pass()
    expect(manager.fake.asked('vrd:report-error')).toMatchObject([{ errorCode: 'DRAFT_SAVE_FAILED' }])
  },

  async 'a network failure is retried after 1, 3 and 8 seconds, then only on waking'(workbench) {
    const { manager, store, announce, recoveries } = workbench
    manager.fail('snapshot', refusal('NETWORK_TIMEOUT'))
    manager.fake.refuse('vrd:recover-connection', 'NETWORK_UNAVAILABLE', '网络不可用')
    await announce()
    const counts = []
    // Each pair stops 1 ms short of a retry and then reaches it: 999 + 1, 2999 + 1, 7999 + 1. The
    // last minute shows that no fourth one comes.
    for (const waitMs of [999, 1, 2999, 1, 7999, 1, 60_000]) counts.push(await pass(waitMs).then(recoveries))
    expect(counts).toEqual([0, 1, 1, 2, 2, 3, 3])
    expect(store.connection.state.failure?.message).toBe('网络不可用')

    manager.fake.answer('vrd:recover-connection', () => null)
    // Waking starts a recovery after 500 ms although the three retries are used up.
    manager.fake.push('vrd:connection-resume')
    await pass(500)
    expect(store.connection.state).toEqual({ failure: null, recovering: false })
  },

  async 'a failure that every change meets again uses up no retry before one is made'(workbench) {
    const { manager, announce, recoveries } = workbench
    manager.fake.refuse('vrd:recover-connection', 'NETWORK_UNAVAILABLE', '网络不可用')
    // Five changes 80 ms apart stay within the first delay of 1000 ms. Each puts the retry off,
    // and the full series of 1, 3 and 8 seconds must still be left.
    for (let change = 0; change < 5; change++) {
      manager.fail('snapshot', refusal('NETWORK_TIMEOUT'))
      await announce()
    }
    const counts = []
    for (const waitMs of [1000, 3000, 8000]) counts.push(await pass(waitMs).then(recoveries))
    expect(counts).toEqual([1, 2, 3])
  },

  // This code is no transient failure, so no timer is set; the window event is the whole reaction.
  async 'a changed account is told to the window, and not retried'({ manager, announce, raised, recoveries }) {
    manager.fail('snapshot', refusal('SESSION_CHANGED'))
    await announce()
    await pass(60_000)
    expect(raised('vrd:account-changed').length).toBe(1)
    expect(recoveries()).toBe(0)
  },
}

// The workbench is built inside the test, since `onTestFinished` needs a running one.
test.each(Object.entries(scenarios))('%s', async (_, scenario) => scenario(await aWorkbench()))
