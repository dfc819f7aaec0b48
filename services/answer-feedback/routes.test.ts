/*
 * Checks, through the HTTP route and the data folder, that a lapsed screenshot loses its file when
 * another upload arrives.
 */
import { readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { dayMs } from '../store/durations.ts'

test('a screenshot that no ticket has taken within a day is gone with the next upload', async () => {
  const services = await startServices()
  async function upload(upload_id: string): Promise<string> {
    const body = new FormData()
    body.append('upload_id', upload_id)
    body.append('file', new Blob(['a picture'], { type: 'image/png' }), 'screen.png')
    const token = services.tokenFor()
    const answer = await services.request('POST /api/v1/answer-feedback/attachments', { token, body })
    return (await answer.json()).id
  }
  await upload('forgotten')
  // Exactly one day is enough, because a picture lapses once the clock reaches its `expires_at`.
  // The second upload then removes the first file before it writes its own.
  services.advanceClock(dayMs)
  const id = await upload('later')
  expect(await readdir(join(services.dataFolder, 'feedback-pictures'))).toEqual([id])
})
