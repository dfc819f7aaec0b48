/*
 * Tests the plans page as a whole: its store, editor and selected plan together, against the fake
 * service from the fixture. Most tests open a page, change entries of `answers`, let time pass and
 * look at the state. Polls come every 5 seconds of the faked clock, so `pass(15_000)` covers three
 * of them. The last test checks the plan filter by itself.
 */
import { describe, expect, test, vi } from 'vitest'
import { plansContract } from '../../../common/plans/index.ts'
import { aCloudPlan, aPlanRun } from '../../../common/plans/plans.fixture.ts'
import { deferred } from '../../../lib/pure/waiting/deferred.ts'
import { noAnswer, refusal } from '../../account/scripted-service.fixture.ts'
import { raiseWindowEvent } from '../../base/index.ts'
import { pass } from '../../base/page.fixture.ts'
import { filterPlans, noPlanFilter } from './plan-filter.ts'
import { aPlansPage, aPlansService, applied, plan } from './plans-page.fixture.ts'
import { selectLocked } from './plans-store.ts'

describe('following the service', () => {
  test('a poll without changes tells and writes nothing, one with changes refreshes, and a page left asks no more', async () => {
    const { open, answers, fake, sent } = aPlansService()
    const page = await open()
    // Kept to compare by identity: a poll that sets equal values would still make a new state
    // object and fail the test.
    const state = page.state
    const draftCalls = fake.asked('vrd:business-draft').length
    await pass(15_000)
    expect(page.state).toBe(state)
    expect(fake.asked('vrd:business-draft')).toHaveLength(draftCalls)

    // A change of any content is enough for the poll to read the plans again; the entry itself is
    // empty here.
    Object.assign(answers, { 'GET /changes': { items: [{}] }, 'GET /v1/plans': aPlansPage([], 2) })
    await pass(5000)
    expect(page.state.snapshot).toMatchObject({ items: [], revision: 2 })
    page.leave()
    await pass(15_000)
    // Three polls in the first 15 seconds and one in the next 5. The 15 seconds after leaving add
    // none.
    expect(sent('GET /changes')).toHaveLength(4)
  })

  test('a poll on a dead line is the only one, and its late failure says nothing once the line is back', async () => {
    const line = deferred()
    // The request stays open until the test resolves the line, and then fails. Until then it looks
    // like a connection that gives no sign.
    const { open, sent } = aPlansService({ 'GET /changes': () => line.promise.then(() => noAnswer) })
    const page = await open()
    await pass(15_000)
    // Three poll times have passed, but the first poll is still open, so no other may start beside
    // it.
    expect(sent('GET /changes')).toHaveLength(1)
    // The page is connected again before the old request fails. That failure belongs to the time
    // before and must not set `connected` to false.
    raiseWindowEvent('online')
    await pass()
    line.resolve()
    await pass()
    expect(page.state.connected).toBe(true)
  })

  test('the calendar goes on to the next day, unless the user has chosen one', async () => {
    const { open } = aPlansService()
    vi.setSystemTime('2027-01-31T12:00')
    const page = await open()
    // Setting the clock runs no timers, so the page notices the new date with the poll that
    // follows.
    vi.setSystemTime('2027-02-01T00:01')
    await pass(5000)
    expect(page.state).toMatchObject({ day: '2027-02-01', today: '2027-02-01' })
    // The chosen day now differs from today. When the date moves on to 2 February, `today` follows
    // and `day` stays.
    page.show({ day: '2027-01-31' })
    vi.setSystemTime('2027-02-02T00:01')
    await pass(5000)
    expect(page.state).toMatchObject({ day: '2027-01-31', today: '2027-02-02' })
  })

  test('neither the details of a plan nor the editor open with an earlier failure', async () => {
    const { open } = aPlansService({ 'GET /runs': { items: [] }, 'POST /actions': refusal(404, 'PLAN_NOT_FOUND') })
    const page = await open()
    for (const view of [() => page.select(plan.id), () => page.edit(plan), () => page.create()]) {
      // The failure is made anew for each view, since the view before has cleared the message. It
      // concerns another plan than the one that is opened.
      await page.act({ ...plan, id: 'f'.repeat(32) }, 'pause')
      expect(page.state.message).not.toBe('')
      view()
      await pass(0)
      expect(page.state.message).toBe('')
    }
  })

  test('what was refused in the editor is forgotten when it is closed', async () => {
    const { open } = aPlansService({ [`PATCH /${plan.id}`]: refusal(409, 'PLAN_PAUSE_BEFORE_REBIND') })
    const page = await open()
    page.editor.open(plan, [])
    page.editor.changeConfig({ permission: 'read_only' })
    // The save is refused, but `saveEdit` doesn't reject: the refusal arrives as a message, and
    // the edit stays open until it is closed below.
    await page.saveEdit()
    expect(page.state.message).toContain('请先暂停计划')
    page.closeEditor()
    expect(page.editor.state.edit).toBeNull()
    expect(page.state.message).toBe('')
  })

  test('a page that began offline shows the stored plans and runs, and is unlocked by its poll', async () => {
    const { open, answers } = aPlansService({ 'GET /runs': { items: [aPlanRun()] } })
    // This first page is there to fill the drafts with the plans and with the runs of the selected
    // plan.
    const earlier = await open()
    await earlier.selected.select(plan.id)
    earlier.leave()
    // A copy, because the loop below overwrites the answers in place; it is put back later to
    // bring the service online.
    const online = { ...answers }
    for (const address of Object.keys(answers)) answers[address] = noAnswer
    const page = await open()
    await page.selected.select(plan.id)
    expect(page.state).toMatchObject({ snapshot: { items: [plan] }, message: '网络连接失败。' })
    expect(page.selected.state.runs).toEqual([aPlanRun()])
    // Stored plans can be read, but nothing tells whether they are still current, so the page
    // stays locked until a poll succeeds.
    expect(selectLocked(page.state)).toBe(true)
    Object.assign(answers, online)
    await pass(5000)
    expect(selectLocked(page.state)).toBe(false)
    expect(page.state.message).toBe('')
  })

  // One row for each way an answer can be unusable: the service is switched off, speaks another
  // contract, sends a broken item, sends something other than a list, or sends no JSON at all.
  test.each([
    ['GET /capabilities', { contract: plansContract, enabled: false }, '云端计划正在准备中。'],
    ['GET /v1/plans', { ...aPlansPage([]), contract: 'virelo.plans/v2' }, '计划服务版本不兼容。'],
    ['GET /v1/plans', { ...aPlansPage([]), items: [{ id: 'a', config: null }] }, '无法识别'],
    ['GET /targets', { items: {} }, '无法识别'],
    ['GET /proposals', '<html>', '无法识别'],
  ])('%s answering %j gives a sentence, and leaves the plans readable', async (address, answer, sentence) => {
    const { open, answers } = aPlansService()
    const page = await open()
    // Spoiled only after the page has opened well, so there are plans in the snapshot that the
    // failed refresh could wrongly clear.
    answers[address] = answer
    await page.refresh()
    expect(page.state).toMatchObject({ message: expect.stringContaining(sentence), snapshot: { items: [plan] } })
    expect(selectLocked(page.state)).toBe(true)
  })

  // The second value is the title expected in the editor: a damaged cache leaves the typed text
  // alone, while a damaged editor record leaves no edit and so no title.
  test.each([
    ['plans-cloud-cache-v1', '换液'],
    ['plans-cloud-editor-v1', undefined],
  ])('a damaged %s gives a sentence and costs nothing else', async (key, title) => {
    const { open, drafts } = aPlansService()
    // A good edit is written first, and then one of the two records is damaged. In the second row
    // that is this same record.
    drafts.write('plans-cloud-editor-v1', { revision: 0, config: { ...plan.config, title: '换液' } })
    drafts.write(key, { items: [null], config: 7 })
    const page = await open()
    expect(page.state).toMatchObject({ message: '本机保存的计划记录已损坏，无法读取。', snapshot: { items: [plan] } })
    expect(page.editor.state.edit?.config.title).toEqual(title)
    // The plans come fresh from the service, so the damaged record gives a message but no lock.
    expect(selectLocked(page.state)).toBe(false)
  })

  test('a refresh that began before a change is followed by one that shows it', async () => {
    const { open, answers } = aPlansService({ 'POST /actions': applied() })
    const page = await open()
    const slow = deferred<unknown>()
    // Holds the first refresh open while the plan is deleted and the service's list becomes empty.
    answers['GET /proposals'] = () => slow.promise
    void page.refresh()
    await pass()
    answers['GET /v1/plans'] = aPlansPage([], 2)
    void page.act(plan, 'delete')
    await pass()
    // Releasing the old refresh must not leave the page with the list from before the deletion: it
    // has to end with the empty one, and no longer saving.
    slow.resolve({ items: [] })
    await pass()
    expect(page.state).toMatchObject({ saving: false, snapshot: { items: [] } })
  })
})

describe('runs', () => {
  test('older pages add only what is new, and those of a plan that was left are dropped', async () => {
    const first = aPlanRun({ id: '1' })
    const second = aPlanRun({ id: '2' })
    const { open, answers } = aPlansService({ 'GET /runs': { items: [first], next_cursor: 'a' } })
    const { selected } = await open()
    await selected.select(plan.id)
    // The older page overlaps the first by one run, as happens when runs shift between two
    // requests. Run 1 must appear once, and the cursor moves on to `b`.
    answers['GET /runs'] = { items: [first, second], next_cursor: 'b' }
    await selected.loadOlder()
    expect(selected.state).toMatchObject({ runs: [first, second], cursor: 'b' })
    // Both requests are under way when the selection is cleared. Their answers must not bring the
    // runs back, nor leave `loadingOlder` set.
    const late = [selected.loadOlder(), selected.read()]
    selected.clear()
    await Promise.all(late)
    expect(selected.state).toMatchObject({ runs: [], loadingOlder: false })
  })

  test('a change of the plans doesn’t take away the older ones', async () => {
    const first = aPlanRun({ id: '1' })
    const second = aPlanRun({ id: '2' })
    const pages = [{ items: [first], next_cursor: 'a' }, { items: [second] }]
    let asked = 0
    // Answers in turn with the first and the second page, so the order of the requests matters.
    const { open } = aPlansService({ 'GET /runs': () => pages[asked++ % 2] })
    const { selected } = await open()
    await selected.select(plan.id)
    await selected.loadOlder()
    await selected.readQuietly()
    // One request for the selection, one for the older page, and two for the quiet read, which
    // goes through both pages again. Reading just the first would have lost run 2.
    expect(asked).toBe(4)
    expect(selected.state.runs).toEqual([first, second])
  })

  test('a result that was changed elsewhere keeps what is typed, beside the newer run', async () => {
    const run = aPlanRun()
    const newer = aPlanRun({ result_revision: 2 })
    const conflict = refusal(409, 'PLAN_RESULT_CONFLICT')
    const { open, answers } = aPlansService({ 'GET /runs': { items: [run] }, 'POST /results': conflict })
    const page = await open()
    page.editor.open(plan, [])
    // The edit was opened without runs. They are read and taken in meanwhile; without them
    // `changeResult` would find no entry and change nothing.
    await pass()
    page.editor.changeResult(run.id, { summary: '污染' })
    Object.assign(answers, { 'GET /runs': { items: [newer] }, 'GET /v1/plans': aPlansPage([plan], 2) })
    await page.saveEdit()
    await pass()
    expect(page.state).toMatchObject({ pending: false, message: expect.stringContaining('执行结果已在其他设备更新') })
    // The edit still holds the run it began with, beside the typed summary, while the list already
    // shows revision 2. Both are needed to compare them.
    expect(page.editor.state.edit?.results).toMatchObject({ [run.id]: { run, summary: '污染' } })
    expect(page.selected.state.runs).toEqual([newer])
  })
})

test('a file that is added to a plan opens a new one, and a second joins it', async () => {
  const { open } = aPlansService()
  const leaveBehind = (value: unknown) => sessionStorage.setItem('vrd-plan-pending-association', JSON.stringify(value))
  // `owner` is no known role and becomes `context`, and without a label the `ref` is shown.
  leaveBehind({ kind: 'local-file', ref: 'a.csv', role: 'owner' })
  const page = await open()
  // Only the first of these joins the open edit. The kind `url` isn't known and 5 isn't a record,
  // so both are dropped without a trace.
  for (const value of [{ kind: 'cloud-file', ref: '7', label: '图', versionId: 'v2' }, { kind: 'url', ref: 'x' }, 5]) {
    leaveBehind(value)
    page.activate()
  }
  expect(page.editor.state.edit?.config.associations).toEqual([
    { id: expect.any(String), kind: 'local-file', role: 'context', label: 'a.csv', ref: 'a.csv' },
    { id: expect.any(String), kind: 'cloud-file', role: 'context', label: '图', ref: '7', version_id: 'v2' },
  ])
})

test('it waits for the outcome of an earlier plan’s save, which it would else write over', async () => {
  // A 503 leaves it open whether the plan was created, so the operation stays pending even after
  // the editor is closed.
  const { open, answers } = aPlansService({ 'POST /v1/plans': refusal(503) })
  const page = await open()
  page.editor.openNew()
  page.editor.changeConfig({ title: '旧' })
  await page.saveEdit()
  page.closeEditor()
  sessionStorage.setItem('vrd-plan-pending-association', '{"kind":"local-file","ref":"a.csv"}')
  page.activate()
  expect(page.state.pending).toBe(true)
  // The association must wait: an edit opened now could be changed by the answer to the earlier
  // save.
  expect(page.editor.state.edit).toBeNull()

  answers['POST /v1/plans'] = applied(plan)
  await page.verifyEarlierOperation()
  const { id, config } = page.editor.state.edit ?? {}
  // The new edit has no id, so it didn't inherit that of the plan just saved, and it holds the
  // association that was waiting.
  expect(id).toBeUndefined()
  expect(config?.associations.length).toBe(1)
})

// `CR 引物` matches across title and note, which are searched as `qpcr 引物`. The last row has the
// right target id but another kind of computer, so it finds nothing.
test.each([
  [{}, ['qPCR', '汇总']],
  [{ status: 'archived' }, ['旧']],
  [{ type: 'human' }, ['qPCR']],
  [{ search: 'CR 引物' }, ['qPCR']],
  [{ computer: 'desktop:node', project: 'lab' }, ['汇总']],
  [{ computer: 'cloud_computer:node' }, []],
])('the filter %j leaves %j', (filter, titles) => {
  const execution_target = { kind: 'desktop', target_id: 'node', project_id: 'lab' } as const
  const plans = [
    aCloudPlan({ title: 'qPCR', note: '引物' }),
    aCloudPlan({ title: '汇总', type: 'agent', execution_target }),
    aCloudPlan({ title: '旧', status: 'archived' }),
  ]
  expect(filterPlans(plans, { ...noPlanFilter, ...filter }).map(({ config }) => config.title)).toEqual(titles)
})
