/*
 * Follows one piece of feedback on an answer from the dislike button to the ticket at the
 * services. The answer to the submission is lost on purpose and the application restarted, so the
 * unfinished submission has to be found again and confirmed from the answer's menu. In the end
 * there must be one ticket, and the dislike can be withdrawn.
 */
import { expect, test } from 'vitest'
import { lookAt } from '../support/journeys/journey.ts'
import { aScientist, openSession, startTask, untilTurnsEnded } from '../support/journeys/task-journey.ts'
import { pastePicture } from '../support/person.ts'
import { sampleFiles } from '../support/services/messenger.ts'
import { faults } from '../support/services.ts'

test('a disliked answer is reported with a screenshot, and a lost receipt and a restart make one ticket', async () => {
  const { journey, folder } = await aScientist()
  const { services } = journey
  const press = (name: string) => journey.control('button', name).click()
  await startTask(journey, folder, '这个文件夹里有什么？')
  await untilTurnsEnded(journey, 1)

  await press('点踩回答')
  await journey.control('textbox', '反馈内容').fill('漏掉了一个文件。')
  await pastePicture(journey.page, Buffer.from(sampleFiles.gelPicture().bytes))
  await journey.control('combobox', '问题类型').selectOption('回答不准确')
  await journey.page.getByText('已上传').waitFor()
  await press('查看内容')
  await lookAt(journey, 'dialog')
  await journey.page.locator('.vrd-feedback-image img').click()
  await journey.control('img', '反馈图片').waitFor()
  await lookAt(journey, 'screenshot')
  await press('关闭图片预览')
  // The composer takes pictures too, so this makes sure that the paste went to the dialog alone.
  expect(await journey.page.locator('.vrd-agent-composer img').count()).toBe(0)

  // With the answer lost, the window cannot know whether the ticket exists, so it has to offer a
  // confirmation in place of success or failure.
  services.faults.next(/answer-feedback\/submissions/, faults.loseAnswer())
  await press('提交')
  await journey.control('button', '确认提交结果').waitFor()
  await lookAt(journey, 'unconfirmed')

  await journey.restart()
  await openSession(journey, '这个文件夹里有什么？')
  await journey.page.getByTitle('取消点踩').waitFor()
  await press('更多回答操作')
  await lookAt(journey, 'bar')
  await journey.control('menuitem', '提交反馈').click()
  await press('确认提交结果')
  await journey.page.getByText('反馈已提交：AF-000001').waitFor()
  // `toMatchObject` compares the length of arrays as well, so a second ticket or a second
  // attachment would fail here.
  expect(services.office.answerFeedback.tickets.latest()).toMatchObject([
    {
      description: '漏掉了一个文件。',
      category: 'inaccurate',
      attachment_ids: [expect.any(String)],
      snapshot: { question: '这个文件夹里有什么？' },
    },
  ])

  await press('更多回答操作')
  await journey.control('menuitem', '复制请求 ID').click()
  await journey.page.getByText('请求 ID 已复制').waitFor()
  // The second press takes the dislike back: the title returns to 点踩 and no dialog opens.
  await press('点踩回答')
  await journey.page.getByTitle('点踩', { exact: true }).waitFor()
  expect(await journey.page.getByRole('dialog').count()).toBe(0)
})
