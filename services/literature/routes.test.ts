/*
 * Drives the literature routes of started services that are filled with the sample papers.
 * `aLibrary` starts a set for each test and adds helpers that send requests and unwrap answers.
 * The expected counts rest on the twelve samples, so changing those means changing the numbers
 * here.
 */
import { expect, test } from 'vitest'
import { startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'

async function aLibrary() {
  const services = await startServices({ samples: ['literature'] })
  const own = services.tokenFor()
  // Gives the raw reply, which the tests need for refusals and PDF bytes; `call` returns just the
  // parsed body.
  const send = (method: string, path: string, body?: unknown, token = own) =>
    services.request(`${method} /api/v1/literature${path}`, { token, body })
  const call = async (...sent: Parameters<typeof send>) => (await answerOf(send(...sent))).body
  // `query` starts with the value of `favorite_only` and may go on with more parameters, as in
  // 'false&keyword=PEROXIDE'.
  const list = (query = '') => call('GET', `?page=1&favorite_only=${query || 'false'}`)
  // The list is newest first, so this is the last sample added, which has a linked PDF that the
  // other tests use.
  return { services, send, call, list, paper: (await list()).items[0] }
}

test('papers are found by keyword, favourite and label, and outlast their label', async () => {
  const { call, list, paper } = await aLibrary()
  const tag = await call('POST', '/tags', { name: '新' })
  await call('PUT', `/${paper.id}/organization`, { collection_ids: [], tag_ids: [tag.id] })
  const queries = ['false', 'true', 'false&keyword=PEROXIDE', `false&tag_id=${tag.id}`]
  // Of the twelve papers two are favourites, two have 'peroxide' in the title whatever its case,
  // and one has the new tag. The paper on iron storage names peroxide only in its abstract, which
  // is not searched.
  expect(await Promise.all(queries.map(async query => (await list(query)).total))).toEqual([12, 2, 2, 1])
  await call('DELETE', `/tags/${tag.id}`)
  // The earlier PUT had already replaced the paper's sample collection with none.
  expect((await list()).items[0]).toMatchObject({ id: paper.id, collections: [], tags: [] })
})

test('annotations, the note and the page are kept, and a stale note is refused', async () => {
  const { send, call, list, paper } = await aLibrary()
  const annotation = await call('POST', `/${paper.id}/annotations`, {
    file_id: paper.files[0].id,
    page_idx: 1,
    quote_text: 'a',
    comment_text: '',
  })
  expect((await call('GET', `/${paper.id}/annotations`)).items).toEqual([annotation])
  const note = { ...(await call('GET', `/${paper.id}/note`)), content_text: '笔记' }
  expect(await call('PUT', `/${paper.id}/note`, note)).toEqual({ content_text: '笔记', version: 1 })
  // The same body still carries version 0 while the stored note is at 1, so the update matches no
  // row.
  expect(await outcomeOf(send('PUT', `/${paper.id}/note`, note))).toBe('409 LITERATURE_NOTE_CONFLICT')
  await call('PUT', `/${paper.id}/reading-state`, { reading_status: 'reading', page_idx: 2, zoom: 1 })
  expect((await list()).items[0].reading_state.page_idx).toBe(2)
  await call('DELETE', `/${paper.id}`)
  expect((await list()).total).toBe(11)
})

test('a PDF is read only by the owner of its paper, and only while the drive has it', async () => {
  const { services, send, paper } = await aLibrary()
  const { drive } = services.office
  const content = `/${paper.id}/files/${paper.files[0].id}/content`
  expect(await (await send('GET', content)).text()).toMatch(/^%PDF.*%%EOF\n$/s)
  expect(await outcomeOf(send('GET', content, undefined, services.tokenFor(services.addAccount())))).toBe(
    '404 LITERATURE_NOT_FOUND',
  )
  // Recycles the folder that holds the sample PDFs. The paper keeps its link, so the refusal below
  // comes from the drive and not from the literature code.
  drive.folders.recycle(
    services.trial.id,
    drive.nodes.findNamed({ parentId: null, ownerId: services.trial.id }, '文献')?.id ?? '',
  )
  expect(await outcomeOf(send('GET', content))).toBe('404 CLOUD_NODE_NOT_FOUND')
})
