/*
 * Breaks a turn in two ways, by killing the application and by cutting the model's stream, and
 * checks what the conversation shows and does afterwards. Scripted answers and faults are queued
 * before the message that uses them is sent, so that the request finds them waiting.
 */
import { expect, test } from 'vitest'
import { aScientist, openSession, sendMessage, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { faults, steps } from '../support/services.ts'

test('a turn in which the application is killed shows as interrupted, and the queue waits for the user', async () => {
  const { journey, folder } = await aScientist()
  // Each list serves one turn: the first stops after 写到一半 without ending, and the second is kept
  // for the queued message.
  journey.services.model.next([steps.say('写到一半'), steps.silence()], [steps.say('图画好了。')])
  await startTask(journey, folder, '比较两组')
  await journey.page.getByText('写到一半').waitFor()
  // Sent while the first turn is still open, so it goes to the queue, where it must survive the
  // kill.
  await sendMessage(journey, '再画一张图')
  await journey.control('region', '待发送队列').waitFor()
  await expect.poll(() => journey.control('textbox', '会话输入').inputValue()).toBe('')

  await journey.kill()
  await journey.start()
  await openSession(journey, '比较两组')
  await journey.control('button', '比较两组 · 已中断').waitFor()
  await journey.page.getByText('写到一半').waitFor()
  await journey.page.getByText('队列自动发送已暂停').waitFor()
  await journey.picture('killed')
  await journey.page.getByTitle('发送此消息并继续队列').click()
  await journey.page.getByText('图画好了。').waitFor()
})

test('a cut stream is recovered by itself, and so is the next one after a restart', async () => {
  const { journey, folder } = await aScientist()
  function cutNextAnswer(text: string) {
    journey.services.faults.next('POST /api/model/v1/responses', faults.cutAfter(3))
    journey.services.model.next([steps.say(text)])
  }

  cutNextAnswer('给药组更重。')
  await startTask(journey, folder, '比较两组')
  await untilTurnsEnded(journey, 1)

  await journey.restart()
  await openSession(journey, '比较两组')
  await journey.control('button', '比较两组 · 已完成').waitFor()
  await journey.page.getByText('给药组更重。').waitFor()
  expect(await journey.page.getByRole('alert').allInnerTexts()).toEqual([])

  cutNextAnswer('平均重 7.5 克。')
  await sendMessage(journey, '重多少？')
  await journey.page.getByText('正在恢复连接…').waitFor()
  await journey.page.getByText('平均重 7.5 克。').waitFor()
})
