/*
 * Checks when a failed submission counts as `failed` and when as `uncertain`, together with the
 * text that the user sees.
 */
import { expect, test } from 'vitest'
import { DesktopError } from '../../common/errors/index.ts'
import { RuntimeRpcError, RuntimeTransportError } from './runtime-errors.ts'
import { classifySubmissionFailure } from './submission-failure.ts'

/**
 * The request was written before the connection broke. For `thread/resume` the message itself
 * still hadn't left, whereas a `turn/steer` carries it, so its fate is unknown.
 */
const broken = (method: string) =>
  new RuntimeTransportError('RUNTIME_DISCONNECTED', 'log', { method, stage: 'written' })

test.each([
  [new DesktopError('BUSY', '任务正在执行。'), 'dispatching', 'failed', '任务正在执行。'],
  [new RuntimeRpcError(-32602), 'dispatching', 'failed', '运行时明确拒绝了请求'],
  [new RuntimeRpcError(-32080), 'dispatching', 'uncertain', '暂未确认'],
  [broken('thread/resume'), 'dispatching', 'failed', '尚未发送'],
  [broken('turn/steer'), 'dispatching', 'uncertain', '暂未确认'],
  [new Error('ENOSPC'), 'dispatching', 'uncertain', '暂未确认'],
  [new Error('ENOSPC'), 'preparing', 'failed', '尚未发送'],
] as const)('%s while %s leaves the message %s', (error, phase, status, text) => {
  expect(classifySubmissionFailure(error, phase)).toEqual({ status, error: expect.stringContaining(text) })
})
