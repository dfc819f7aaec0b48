import { readdir } from 'node:fs/promises'
import { expect, test } from 'vitest'
import { TestComputer } from '../support/cloud-computer.ts'
import { startServices } from '../support/services.ts'

test('a computer analyses an attached table, and shows the answer and keeps the files while it is stopped', async () => {
  const services = await startServices()
  const computer = await TestComputer.start(services)
  const form = new FormData()
  form.append('file', new File(['group,value\na,1\na,2\nb,4\nb,5\n'], '数据.csv', { type: 'text/csv' }))
  form.append('project_id', computer.projectId)
  form.append('upload_id', 'upload-0000001')
  const { id } = await computer.call(`POST ${computer.path}/task-inputs`, form)

  const receipt = await computer.outcomeOf(await computer.submit('分析这个表格', { attachment_ids: [id] }))
  computer.sessionId = receipt.session_id
  await expect.poll(async () => (await computer.workspace()).sessions[0]?.status, { timeout: 50_000 }).toBe('completed')
  await computer.power('stop')

  const { status, items } = await computer.page()
  expect(status).toBe('completed')
  expect(items[0]).toMatchObject({ clientId: receipt.client_message_id, cloudAttachments: [{ id, name: '数据.csv' }] })
  expect(items.at(-1)?.text).toContain('共有 4 行数据')
  expect(await readdir(computer.folder, { recursive: true })).toContainEqual(expect.stringMatching(/report\.md$/))
  expect(await computer.submit('再来', { attachment_ids: [id] })).toEqual({ refused: 'CLOUD_ATTACHMENT_EXPIRED' })
})
