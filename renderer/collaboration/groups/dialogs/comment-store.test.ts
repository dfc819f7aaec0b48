/*
 * Runs the comment store against a made-up service holding one recent and one earlier comment,
 * with a third returned for each post. Methods listed in `service.down` answer with 503, and the
 * list can be changed in mid-test. `keys` collects the keys of the requests sent, leaving out
 * those without one.
 */
import { expect, onTestFinished, test } from 'vitest'
import { aReply, pass } from '../../../base/page.fixture.ts'
import { aMessengerPage } from '../../messenger-page.fixture.ts'
import { CommentStore } from './comment-store.ts'

const aComment = (id: string) => ({ comment_id: id, message_id: 'm', author_principal_id: 'anna', created_at: id })

async function aDiscussion() {
  const service = { down: [] as string[] }
  const { fake } = await aMessengerPage(({ method, path }) => {
    if (service.down.includes(method)) return aReply({}, { status: 503 })
    if (method === 'POST') return aReply(aComment('3'))
    const [id, next_cursor] = path.includes('cursor=') ? ['1', 'earliest'] : ['2', 'earlier']
    return aReply({ items: [aComment(id)], has_more: true, next_cursor })
  })
  const store = new CommentStore('m')
  onTestFinished(store.start())
  await pass()
  const keys = () => fake.asked('vrd:business-request').flatMap(({ key }) => key ?? [])
  return { store, service, keys }
}

test('a send keeps the earlier comments, their cursor, and what was typed meanwhile', async () => {
  const { store } = await aDiscussion()
  await store.loadEarlier()
  store.edit({ text: '好', mentions: ['anna'] })
  const sending = store.send()
  store.edit({ text: '好，还有' })
  await sending
  expect(store.state.comments.map(comment => comment.comment_id)).toEqual(['1', '2', '3'])
  // The reread first page brings the cursor `earlier`, yet `earliest` must survive. The text
  // changed during the send and stays, while the unchanged mentions are cleared.
  expect(store.state).toMatchObject({ cursor: 'earliest', text: '好，还有', mentions: [] })
})

test('a comment keeps its key until it is posted or changed', async () => {
  const { store, service, keys } = await aDiscussion()
  for (const [text, down] of [
    ['一', 'POST'],
    ['二', 'POST'],
    ['二', ''],
    ['二', ''],
  ] as const) {
    service.down = [down]
    store.edit({ text })
    await store.send()
  }
  // Each number is the place where that key first appeared. The second and third posts share a key
  // because the second failed with the same text. The fourth repeats the text after a success and
  // gets a new one.
  expect(keys().map(key => keys().indexOf(key))).toEqual([0, 1, 1, 3])
})

test('a posted comment leaves the field even when the list cannot be read again', async () => {
  const { store, service } = await aDiscussion()
  service.down = ['GET']
  store.edit({ text: '好' })
  await store.send()
  // The fallback names the reading of the list, not the sending.
  expect(store.state).toMatchObject({ text: '', failure: { fallback: 'group.commentsFailed' } })
})
