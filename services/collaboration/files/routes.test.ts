import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { sampleFiles } from '../../../tests/support/services/messenger.ts'
import { aMessenger, fieldOf, formWith, pathOf } from '../messenger.fixture.ts'

test('a file comes back as it was sent, under a name that is no path, and can be saved to the reader’s drive', async () => {
  const { services, ann, bob, direct } = await aMessenger()
  const file = sampleFiles.textFile("../结果 (1)'.csv", 'a,b', 'text/csv')
  const { message } = await ann.call(`POST ${pathOf(direct)}/files`, formWith(file))
  const download = await bob.request(`GET ${message.download_path}`)
  expect(await download.text()).toBe('a,b')
  expect(download.headers.get('content-disposition')).toBe(
    "attachment; filename*=UTF-8''.._%E7%BB%93%E6%9E%9C%20%281%29%27.csv",
  )
  expect(message.content_sha256).toBe(createHash('sha256').update('a,b').digest('hex'))

  const { node_id, file_name } = await bob.call(`POST ${message.save_path}`, { target_folder_id: null })
  expect(file_name).toBe(".._结果 (1)'.csv")
  const inDrive = (token: string) => services.request(`GET /api/v1/drive/nodes/${node_id}`, { token })
  expect((await inDrive(bob.token)).ok).toBe(true)
  expect((await inDrive(ann.token)).ok).toBe(false)
})

test('a name can’t hide its extension by turning the writing direction', async () => {
  const { ann, direct } = await aMessenger()
  const file = sampleFiles.textFile('凝胶\u202egnp.exe', 'MZ')
  const { message } = await ann.call(`POST ${pathOf(direct)}/files`, formWith(file))
  expect(message.file_name).toBe('凝胶_gnp.exe')
})

test('a file has one place: no other path leads to it, nor does anything to one that wasn’t sent yet', async () => {
  const { messenger, ann, bob, eve, direct, group } = await aMessenger()
  const id = messenger.send(group, ann, ['看', sampleFiles.pdf()])
  const { binding_id } = await ann.call(
    `POST /conversation-features/direct/${direct.id}/composition-files`,
    formWith(sampleFiles.pdf()),
  )
  const part = (where: string, index: number) => `/conversation-features/${where}/messages/${id}/composition/${index}`
  const places = [
    part(`group/${group.id}`, 1),
    part(`group/${group.id}`, 0),
    part(`direct/${direct.id}`, 1),
    `/research-messages/${id}/object-refs/1`,
    `/direct-file-grants/${binding_id.replace('collab_file', 'direct_grant')}`,
  ]
  const paths = places.map(place => `/api/v1/collaboration${place}/content`)
  expect(fieldOf('allowed', await bob.call('POST /media-leases', { paths }))).toEqual([
    true,
    false,
    false,
    false,
    false,
  ])
  expect(await eve.outcome(`POST ${places[0]}/save-to-drive`, { target_folder_id: null })).toBe(
    '403 CONVERSATION_FORBIDDEN',
  )
})
