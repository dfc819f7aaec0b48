/*
 * Checks the normalizing of a status together with its drawing. The first table goes from a
 * subject through `describeSessionStatus` to one string of label, icon, tone and motion. The tests
 * after it look at the normalized record itself, for what the drawing doesn't show: which stop
 * requests are kept and how they are matched to a turn.
 */
import { expect, test } from 'vitest'
import type { CancelRequest } from './execution-receipt.ts'
import { normalizeSessionStatusInfo, type StatusSubject, withStaleStatus } from './session-status.ts'
import { describeSessionStatus } from './session-status-display.ts'

/**
 * The session's turn is fixed at `t1`, and the argument is the turn that the stop was meant for.
 * Passing `t0` therefore makes it a stop of an earlier turn.
 */
const stop = (status: CancelRequest['status'], turnId = 't1') => ({
  turnId: 't1',
  cancelRequest: { id: 'stop', requestedAt: 0, status, turnId },
})

// The word `constructor` must not find an inherited property, and the kind `novel` isn't in the
// list, so the raw `active` decides. `cancelled` holds only with a confirmed stop of the same
// turn; otherwise it becomes `interrupted`. A `cancelling` whose stop belongs to `t0` falls back
// to the raw status, and as `stopping` would mean `cancelling` again, it ends as `unknown`.
test.each<[StatusSubject, string]>([
  [{ status: 'idle', draft: true }, '尚未开始 MessageCircle muted'],
  [{ status: 'idle' }, '就绪 MessageCircle muted'],
  [{ status: 'constructor' }, '状态待同步 Clock muted'],
  [{ status: 'active', statusInfo: { kind: 'novel' } }, '正在运行 LoaderCircle brand spinning'],
  [{ status: 'children_running' }, '子任务执行中 LoaderCircle brand spinning'],
  [{ status: 'completed', completionId: 'c' }, '已完成 CircleCheck success'],
  [{ status: 'completed', completionId: 'c', statusInfo: { unread: false } }, '已完成 MessageCircle muted'],
  [{ status: 'cancelled', attentionId: 'a' }, '已中断 Square muted'],
  [{ statusInfo: { kind: 'cancelled', unread: true, ...stop('confirmed') } }, '已取消 Ban muted'],
  [{ statusInfo: { kind: 'cancelled', unread: true, ...stop('confirmed', 't0') } }, '已中断 Square muted'],
  [{ statusInfo: { kind: 'cancelled', unread: true, ...stop('pending') } }, '已中断 Square muted'],
  [{ statusInfo: { kind: 'cancelling', ...stop('pending') } }, '取消中 LoaderCircle muted spinning'],
  [{ statusInfo: { kind: 'cancelling', ...stop('uncertain') } }, '停止结果待确认 Clock muted'],
  [{ status: 'stopping', statusInfo: { kind: 'cancelling', ...stop('pending', 't0') } }, '状态待同步 Clock muted'],
  [{ statusInfo: { kind: 'waiting', waitingReason: '等待登录' } }, '等待登录 CircleHelp warning'],
  [
    { statusInfo: { kind: 'waiting', waitingReason: 'approval', hasRunningChildren: true, hasFailedChildren: true } },
    '等待审批，其他任务仍在运行，部分子任务失败 CircleHelp warning',
  ],
  [withStaleStatus({ status: 'completed' }), '上次状态：已完成，当前待同步 Clock muted'],
  [withStaleStatus({ status: 'running' }), '上次状态：正在运行，当前待同步 Clock muted'],
  [withStaleStatus({ status: 'unavailable' }), '状态待同步 Clock muted'],
])('%j is drawn as %s', (subject, expected) => {
  const { label, icon, tone, spinning } = describeSessionStatus(subject)
  expect(`${label} ${icon} ${tone}${spinning ? ' spinning' : ''}`).toBe(expected)
})

// The two rows take different branches: `cancelling` gets its kind anew from the raw `running`,
// while a `running` session keeps its kind and loses only the uncertain request.
test.each([
  ['cancelling', 'pending'],
  ['running', 'uncertain'],
] as const)('a %s session drops the %s stop of an earlier turn', (kind, status) => {
  const info = normalizeSessionStatusInfo({
    status: 'running',
    statusInfo: { kind, version: 4, ...stop(status, 't0') },
  })

  // The other fields, such as `version`, must survive when the request is removed.
  expect(info).toMatchObject({ kind: 'running', version: 4 })
  expect(info).not.toHaveProperty('cancelRequest')
})

// The request ids are compared only because `turnId` is absent here; once there is one, it alone
// decides.
test('before the turn has an id, a stop is matched by its request', () => {
  const cancelRequest: CancelRequest = { id: 'stop', requestedAt: 0, status: 'confirmed', requestId: 'r1' }
  const kindWith = (requestId: string) =>
    normalizeSessionStatusInfo({ statusInfo: { kind: 'cancelled', requestId, cancelRequest } }).kind

  expect(kindWith('r1')).toBe('cancelled')
  expect(kindWith('r2')).toBe('interrupted')
})
