/*
 * Takes one file through the asset routes of started services: upload into a folder, listing and
 * download, with a second account refused on the way.
 */
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

test('an upload is listed in its folder and read back, by its account alone', async () => {
  const services = await startServices()
  const token = services.tokenFor()
  const stranger = services.tokenFor(services.addAccount())
  const folderId = services.office.assets.addFolder(services.trial.id, '图')
  const body = new FormData()
  body.append('file', new Blob(['内容']), '说明.txt')
  const upload = `POST /api/v1/assets/upload?scope=library&folder_id=${folderId}`
  expect(await outcomeOf(services.request(upload, { token: stranger, body }))).toBe('404 ASSET_FOLDER_NOT_FOUND')
  const { asset } = (await answerOf(services.request(upload, { token, body }))).body

  const list = async (more = '') =>
    (
      await answerOf(
        services.request(`GET /api/v1/assets?scope=library&status=active&page_size=200&page=1${more}`, { token }),
      )
    ).body
  // Without a folder id the listing covers only assets outside any folder, so the upload is not in
  // it.
  expect(await list()).toEqual({ items: [], total: 0, page: 1 })
  // The two Chinese characters take three bytes each in UTF-8, hence a size of 6.
  expect(await list(`&folder_id=${folderId}`)).toMatchObject({
    items: [{ file_name: '说明.txt', size_bytes: 6 }],
    total: 1,
  })
  const content = `GET /api/v1/assets/${asset.id}/content`
  expect(await (await services.request(content, { token })).text()).toBe('内容')
  // The answer is the same as for an id that does not exist.
  expect(await outcomeOf(services.request(content, { token: stranger }))).toBe('404 ASSET_NOT_FOUND')
})
