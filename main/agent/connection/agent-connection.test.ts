import { readdir } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { processesNaming } from '../../../tests/support/processes.ts'
import { steps } from '../../../tests/support/services.ts'
import { aWorkplace, untilTurnEnds } from './agent-connection.fixture.ts'

const message = (text: string, clientUserMessageId = text) => ({ text, attachments: [], clientUserMessageId })

test('a task leaves its files, and another connection reads it all again and goes on', async () => {
  const { services, project, connect } = await aWorkplace()
  const first = await connect()
  await first.start(message('请分析示例数据并生成报告'))
  await untilTurnEnds(first)
  await expect.poll(() => first.state.deliverablesPendingTurns).toEqual([])

  expect(first.state).toMatchObject({ status: 'completed', error: undefined, turnId: null })
  expect(first.state.items.map(({ type }) => type)).toEqual(expect.arrayContaining(['commandExecution', 'fileChange']))
  expect(await readdir(project)).not.toEqual([])

  const { threadId, items } = first.state
  await first.close()
  const second = await connect()
  await second.openKnownThread(threadId ?? '')
  while (second.historyCursor) await second.moreHistory()
  expect(second.state.items).toEqual(items)

  services.model.next([steps.say('还在。')])
  await second.start(message('还在吗'))
  await untilTurnEnds(second)
  expect(second.state).toMatchObject({ threadId, status: 'completed' })
  expect(second.state.items.at(-1)?.text).toBe('还在。')
})

test('a stop ends the turn and its runtime, and the next message starts a new one', async () => {
  const { services, userData, connect } = await aWorkplace()
  const connection = await connect()
  services.model.next([steps.say('我先想一想'), steps.silence()])
  await connection.start(message('慢慢来'))
  await expect.poll(() => connection.state.items.at(-1)?.text).toBe('我先想一想')
  await expect(connection.start(message('再来'))).rejects.toMatchObject({ code: 'BUSY' })

  await Promise.all([connection.stop(true), connection.stop(true)])
  expect(connection.state).toMatchObject({ status: 'interrupted', turnId: null, error: undefined })
  expect(await processesNaming(userData)).toEqual([])

  services.model.next([steps.say('好了。')])
  await connection.start(message('继续'))
  await untilTurnEnds(connection)
  expect(connection.state.status).toBe('completed')
})

test('a turn whose runtime was killed goes on under its id after a recovery', async () => {
  const { services, userData, connect } = await aWorkplace()
  const connection = await connect()
  const needed = vi.fn()
  connection.events.on('recovery-needed', needed)
  services.model.next([steps.say('一半'), steps.silence()])
  await connection.start(message('开始'))
  await expect.poll(() => connection.state.items.at(-1)?.text).toBe('一半')
  const { threadId, turnId } = connection.state

  for (const running of await processesNaming(userData)) running.kill()
  await expect.poll(() => needed.mock.calls).toEqual([[{ threadId, turnId }]])
  expect(connection.state).toMatchObject({ status: 'failed', error: '连接暂时中断，消息和执行记录已保留。' })

  services.model.next([steps.say('另一半')])
  expect(await connection.reconcileTask(turnId, 1, new AbortController().signal, true)).toEqual({ state: 'running' })
  await untilTurnEnds(connection)
  expect(connection.state).toMatchObject({ status: 'completed', error: undefined })
  expect(connection.state.items.at(-1)).toMatchObject({ text: '另一半', id: expect.stringContaining(`${turnId}:`) })
  expect(await connection.checkMessageReceipt('开始')).toMatchObject({ state: 'accepted' })
})

test('a turn that cannot reach the services does not block the session once they are back', async () => {
  const { services, connect } = await aWorkplace()
  const connection = await connect()
  const parked = vi.fn()
  connection.events.on('recovery-needed', parked)
  await connection.start(message('一'), { onMessageDispatch: () => services.stop() })
  await expect.poll(() => parked.mock.calls).not.toEqual([])
  await expect(connection.stop(true)).rejects.toMatchObject({ code: 'TASK_STOP_UNCONFIRMED' })

  await services.resume()
  services.model.next([steps.say('回来了。')])
  await connection.start(message('二'))
  await untilTurnEnds(connection)
  expect(connection.state.status).toBe('completed')
})
