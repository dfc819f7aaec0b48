/*
 * Checks which actions a plan offers for its status, type and schedule, and how old results are
 * paged, merged with a fresh read, and read back when the service is silent.
 */
import { expect, test } from 'vitest'
import { aPlanConfig, type ConfigFields } from '../../../common/plans/plans.fixture.ts'
import { noAnswer, started } from '../../account/scripted-service.fixture.ts'
import { offeredActions } from '../store/plan-actions.ts'
import { aPlansService, plan } from '../store/plans-page.fixture.ts'
import { ExtraRecordsStore } from './extra-records-store.ts'

const condition = { predicate: 'confirmed', source: null, session_id: null, path: null } as const

test.each<[ConfigFields, string]>([
  [{ status: 'draft' }, '启用 标记完成'],
  [{ status: 'done' }, '重新打开'],
  [{ status: 'archived' }, ''],
  [{ type: 'agent', status: 'paused', schedule: { condition } }, '启用'],
  [{ type: 'agent', status: 'active', schedule: { condition } }, '暂停 立即执行 确认条件已满足'],
])('%j offers "%s"', (fields, labels) => {
  const offered = offeredActions(aPlanConfig(fields)).map(({ label }) => label)
  expect(offered.join(' ')).toBe(labels)
})

test('old results are paged once for two clicks, and their first page can be read offline', async () => {
  const { connect, answers } = aPlansService({
    'GET /occurrences': { items: [] },
    'GET /legacy-results': { items: [{ id: 'new' }], next_cursor: '1' },
  })
  async function open() {
    // The `migration_id` is needed, or no old results are asked for. Each call makes a new store,
    // so what a later one knows without the service has come from storage.
    const records = started(new ExtraRecordsStore(connect(), { ...plan, migration_id: 'm' }))
    await records.read()
    return records
  }
  const online = await open()
  answers['GET /legacy-results'] = { items: [{ id: 'old' }] }
  // Both calls start from the cursor `1`. The first to finish sets `next` to null; the other sees
  // the change and drops its page, so `old` is added once.
  await Promise.all([online.loadOlder(), online.loadOlder()])
  answers['GET /legacy-results'] = { items: [{ id: 'new' }], next_cursor: '1' }
  // The fresh read brings one result and the cursor `1`, but the longer list on show stays, with
  // its own `next`.
  await online.read()
  expect(online.state).toMatchObject({ legacy: [{ id: 'new' }, { id: 'old' }], next: null })

  answers['GET /legacy-results'] = noAnswer
  // Only the first page was stored, so `old` is missing here and the cursor is `1` again.
  const offline = await open()
  await offline.loadOlder()
  expect(offline.state).toMatchObject({ legacy: [{ id: 'new' }], next: '1', olderFailed: true })
})
