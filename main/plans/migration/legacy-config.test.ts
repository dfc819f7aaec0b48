/*
 * Sends a table of local plans through both conversion steps and compares the cloud config that
 * comes out. Each row holds the fields laid over the fixture plan and the part of the config that
 * matters for them; toMatchObject ignores the rest.
 */
import { expect, test } from 'vitest'
import type { LocalPlan } from '../../../common/plans/index.ts'
import { aLocalPlan, aPlanTarget } from '../../../common/plans/plans.fixture.ts'
import { legacyPlanToCloudConfig, withoutLostPlaces } from './legacy-config.ts'

/**
 * One session with a current and a former id. The id 'gone' in the rows below matches neither.
 */
const computer = aPlanTarget({ sessions: [{ id: 'kept', former_ids: ['draft:1'], project_id: 'project' }] })
/**
 * The remark has to start on the line right after the note's own text.
 */
const noteWith = (remark: string) => expect.stringContaining(`汇总昨天的日志\n${remark}`)
const file = { id: 'a', kind: 'local-file', role: 'input', label: '表', ref: 'a.csv' } as const

// A former session id is kept as it is, not replaced by the current one. A window without an end
// becomes a point in time with the plan's own repeat.
test.each<[Partial<LocalPlan>, object]>([
  [
    { sessionTarget: 'existing', sessionId: 'kept' },
    { status: 'paused', session_policy: { session_id: 'kept' } },
  ],
  [{ sessionTarget: 'existing', sessionId: 'draft:1' }, { session_policy: { session_id: 'draft:1' } }],
  [
    { sessionTarget: 'existing', sessionId: 'gone' },
    { note: noteWith('[执行会话待补齐]'), session_policy: { session_id: null } },
  ],
  [{ projectId: 'gone' }, { note: noteWith('[执行位置待补齐]'), execution_target: null }],
  [{ scheduleMode: 'window' }, { note: noteWith('[迁移待核对] 原时间'), schedule: { mode: 'point', repeat: 'daily' } }],
  [
    { scheduleMode: 'window', endDate: '2025-03-04', endTime: '09:00' },
    { schedule: { mode: 'window', repeat: 'once' }, session_policy: { mode: 'new_per_window' } },
  ],
  [
    { trigger: 'event', predicate: 'turn' },
    { note: noteWith('[迁移待核对] 原条件'), schedule: { condition: { predicate: 'confirmed' } } },
  ],
  [
    { associations: [{ ...file, contentDigest: 'md5' }] },
    { associations: [expect.not.objectContaining({ content_digest: 'md5' })] },
  ],
])('the cloud’s config of a plan with %o', (fields, expected) => {
  // The second step runs on the first one's output, since it is the one that adds the remarks
  // about lost places.
  expect(withoutLostPlaces(legacyPlanToCloudConfig(aLocalPlan(fields), 'node'), computer)).toMatchObject(expected)
})
