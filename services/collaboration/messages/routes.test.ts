/*
 * Exercises the message routes through requests by several accounts and checks answers, stored
 * state and the notices that others receive. The first block runs each test in a direct and in a
 * group conversation, with `kind` marking where the two differ; the last two tests use a group.
 * State that isn't under test is set up through the messenger helper, while `outcome` gives the
 * status and code of a call that may be refused.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { sampleFiles } from '../../../tests/support/services/messenger.ts'
import { faults } from '../../../tests/support/services.ts'
import { minuteMs } from '../../store/durations.ts'
import { aMessenger, featuresOf, fieldOf, formWith, pathOf, textFor } from '../messenger.fixture.ts'

const picture = sampleFiles.gelPicture('胶.png', 1, [40, 30])
const sticker = { kind: 'sticker', pack_id: 'vl.pimbud.daily', pack_version: 1, sticker_id: 'vl.pimbud.yes' }
/**
 * `more` is spread last, so a case can replace the empty reply as well as add a schema_version.
 */
const composed = (parts: object[], more = {}) => ({
  parts,
  reply_to_message_id: null,
  mentioned_principal_ids: [],
  ...more,
})

describe.each(['direct', 'group'] as const)('in a %s conversation', kind => {
  // Builds a new messenger for each test, so numbers and revisions start afresh.
  async function aConversation() {
    const made = await aMessenger()
    const conversation = made[kind]
    return { ...made, conversation, path: pathOf(conversation), features: featuresOf(conversation) }
  }

  test('pages lead back to the first message and on to the newest, numbered without gaps', async () => {
    const { messenger, ann, eve, conversation, path, features } = await aConversation()
    // Sent in another conversation first: if numbers were shared between conversations, the pages
    // below wouldn't start at 1.
    messenger.send(messenger.direct(ann, eve), eve, '别处的消息')
    const ids = messenger.fill(conversation, 25)
    const read = (query: string) => ann.call(`GET ${path}/messages?page_size=10&${query}`)
    // Includes both ends, so numbers(9, 18) has ten entries.
    const numbers = (first: number, last: number) =>
      Array.from({ length: last - first + 1 }, (_, index) => first + index)

    // With 25 messages and pages of 10, the three pages hold 16 to 25, 6 to 15 and 1 to 5. The
    // last one is short and has no older cursor.
    const newest = await read('')
    const older = await read(`cursor=${newest.older_cursor}`)
    const oldest = await read(`cursor=${older.older_cursor}`)
    expect([oldest, older, newest].flatMap(page => fieldOf('sequence_no', page))).toEqual(numbers(1, 25))
    expect(newest.next_since_sequence).toBe(25)
    expect(oldest.older_cursor).toBeNull()
    expect(oldest.has_more).toBe(false)

    // Reading forward starts after the given number. Its older cursor leads back to what lies
    // before the page, here 1 to 8.
    const forward = await read('since_sequence=8')
    expect(fieldOf('sequence_no', forward)).toEqual(numbers(9, 18))
    expect(forward.has_more).toBe(true)
    expect(fieldOf('sequence_no', await read(`cursor=${forward.older_cursor}`))).toEqual(numbers(1, 8))
    // At the newest message nothing follows, and the number to continue from stays 25 instead of
    // moving past the end.
    expect(await read('since_sequence=25')).toMatchObject({ items: [], has_more: false, next_since_sequence: 25 })
    // The third message has number 3: the context reaches ten messages past it and stops early at
    // the first.
    expect(fieldOf('sequence_no', await ann.call(`GET ${features}/messages/${ids[2]}/context`))).toEqual(numbers(1, 13))
    // A cursor made for messages is refused by another list.
    expect(await ann.outcome(`GET /friends?cursor=${newest.older_cursor}`)).toBe(
      '422 VIRCONNECT_PAGINATION_CURSOR_INVALID',
    )
  })

  test('a message whose answer was lost arrives once, also after a restart', async () => {
    const { services, messenger, ann, bob, conversation, path } = await aConversation()
    const changes = await bob.watch()
    const send = () => ann.call(`POST ${path}/files`, formWith(picture), 'unit-1')
    // The first attempt is carried out but the client never hears of it, so it has to try again
    // with the same key, 'unit-1'.
    services.faults.next(/files$/, faults.loseAnswer())
    await expect(send()).rejects.toThrow()
    // After the restart, the repeat can be recognised only by what was stored.
    await services.stop()
    await services.resume()
    const { message } = await send()
    expect(messenger.texts(conversation, bob)).toEqual(['胶.png'])
    // One notice for two attempts: the repeat tells nobody again.
    expect(await changes()).toEqual([`${kind} updated ${message.message_id}`])
    expect('object_refs' in message).toBe(kind === 'group')
  })

  test('a recall leaves nothing of the message: no text, file, quote, pin, hit or old reply', async () => {
    const { services, messenger, ann, bob, conversation, path, features } = await aConversation()
    const { binding_id } = await ann.call(`POST ${features}/composition-files`, formWith(picture))
    const body = composed([
      { kind: 'text', text: '秘密' },
      { kind: 'image', binding_id },
    ])
    // Kept as a function so that the same request, with the same key, can be repeated after the
    // recall.
    const send = () => ann.call(`POST ${features}/composed-messages`, body, 'unit-1')
    const { message_id: id, composition } = await send()
    // Index 1 is the picture; the text is at 0.
    const { content_path, preview_path } = composition.parts[1]
    const quoting = await bob.call(
      `POST ${path}/messages`,
      textFor(conversation, '什么？', { reply_to_message_id: id }),
    )
    // Asks for both messages, so items[1] is the one that quotes the recalled message.
    const metadata = `GET ${features}/metadata?message_ids=${id}&message_ids=${quoting.message_id}`
    messenger.pin(conversation, bob, id)
    // Shows that the preview and the quote work before the recall; without this, their absence
    // afterwards would prove nothing.
    expect((await bob.request(`GET ${preview_path}`)).status).toBe(200)
    expect((await bob.call(metadata)).items[1].reply).toMatchObject({ summary: '秘密 [图片]', image: { preview_path } })

    // Watching starts after the preparations, so the recall is the one notice expected below.
    const changes = await bob.watch()
    await ann.call(`POST ${features}/messages/${id}/recall`, {})
    const lists = [`${path}/messages`, `${features}/search?q=秘`, `${features}/files`, `${features}/message-pins`]
    // The repeated send is included because its answer was first given while the text still
    // existed.
    const seen = await Promise.all([send(), bob.call(metadata), ...lists.map(list => bob.call(`GET ${list}`))])
    expect(JSON.stringify(seen)).not.toMatch(/秘密|胶\.png|"pinned":true/)
    expect(await changes()).toEqual([`${kind} recalled ${id}`])
    expect(await bob.outcome(`GET ${content_path}`)).toBe('404 FILE_NOT_FOUND')
    // The file itself must be gone from the disk, not just its path.
    expect(readdirSync(join(services.dataFolder, 'attachments'))).toEqual([])
  })

  test('only the sender recalls, and only for ten minutes; a repeat stays a success', async () => {
    const { services, messenger, ann, bob, conversation, features } = await aConversation()
    // Both messages are sent before the clock moves, so they have the same age throughout.
    const first = `POST ${features}/messages/${messenger.send(conversation, bob, '一')}/recall`
    const second = `POST ${features}/messages/${messenger.send(conversation, bob, '二')}/recall`
    expect(await ann.outcome(first, {})).toBe('403 MESSAGE_NOT_OWN')
    services.advanceClock(9 * minuteMs)
    const recalled = await bob.call(first, {})
    // Nine minutes and one more make exactly ten, which is already too late for the second
    // message.
    services.advanceClock(minuteMs)
    expect(await bob.outcome(second, {})).toBe('409 VIRCONNECT_MESSAGE_RECALL_EXPIRED')
    // The first is past the limit as well, yet the repeat succeeds and returns the original time.
    expect(await bob.call(first, {})).toEqual(recalled)
  })

  test('unread are the messages of others that were neither read nor recalled, and the mark never moves back', async () => {
    const { messenger, ann, bob, conversation, path } = await aConversation()
    // Ann's own message is number 1, Bob's are 2 to 4, and 5 is recalled. That leaves three
    // unread.
    messenger.send(conversation, ann, '我的')
    const first = messenger.send(conversation, bob, '一')
    const second = messenger.send(conversation, bob, '二')
    messenger.send(conversation, bob, '三')
    messenger.recall(conversation, bob, messenger.send(conversation, bob, '错了'))
    expect(await ann.call('GET /unread-summary')).toEqual({ available: true, message_unread_total: 3 })
    // Reading up to number 3 leaves only 4 unread.
    const mark = { last_read_sequence: 3, unread_count: 1, message_unread_total: 1 }
    expect(await ann.call(`POST ${path}/read-cursor`, { message_id: second })).toEqual(mark)
    // Number 2 lies before the mark, so the answer is the same as before.
    expect(await ann.call(`POST ${path}/read-cursor`, { message_id: first })).toEqual(mark)
  })

  test('a pin needs the present revision, raises no notice, and comes off only by who may', async () => {
    const { messenger, ann, bob, conversation, features } = await aConversation()
    const pin = `PUT ${features}/message-pins/${messenger.send(conversation, ann, '要紧')}`
    const changes = await bob.watch()
    expect(await ann.call(pin, { pinned: true, expected_revision: 0 })).toEqual({
      pinned: true,
      revision: 1,
      can_unpin: true,
    })
    // The notice carries no message id, unlike that of a new message.
    expect(await changes()).toEqual([`${kind} updated`])
    expect((await bob.call(`GET ${features}/message-pins?q=&category=all`)).items).toMatchObject([
      { pinned_by: '安然' },
    ])
    // The pin moved the revision to 1, so 0 is out of date, even for Ann, who set the pin.
    expect(await ann.outcome(pin, { pinned: false, expected_revision: 0 })).toBe('409 REVISION_CONFLICT')
    // Here the revision is right and the refusal is about the person: Bob didn't set the pin and
    // doesn't own the group.
    expect(await bob.outcome(pin, { pinned: false, expected_revision: 1 })).toBe('403 PIN_NOT_OWN')
    await ann.call(pin, { pinned: false, expected_revision: 1 })
    // Taking the pin off made the revision 2, and Bob's new pin makes it 3.
    await bob.call(pin, { pinned: true, expected_revision: 2 })
    // Ann may remove Bob's pin as the group's owner. In a direct conversation there is no such
    // role for her.
    expect(await ann.outcome(pin, { pinned: false, expected_revision: 3 })).toBe(
      kind === 'group' ? '200' : '403 PIN_NOT_OWN',
    )
  })
})

test('a message is refused for what isn’t the sender’s to use, and takes no number', async () => {
  const { messenger, ann, bob, direct, group } = await aMessenger()
  const upload = async (who: typeof ann, where = group, file = picture) => {
    const { binding_id } = await who.call(`POST ${featuresOf(where)}/composition-files`, formWith(file))
    return { kind: 'image', binding_id }
  }
  const send = (body: object) => ann.outcome(`POST ${featuresOf(group)}/composed-messages`, body)
  const v2 = { schema_version: 'virconnect.composed-message/v2' }
  // One upload serves the first three cases: named twice it is refused without being used up, then
  // it is sent, and then it counts as already sent.
  const used = await upload(ann)
  // The reply case names a message that exists, but in another conversation. The sticker
  // 'constructor' is a property that plain objects inherit, so a careless lookup would find
  // something under that name.
  const cases: [object, string][] = [
    [composed([used, used]), '422 REQUEST_INVALID'],
    [composed([used]), '200'],
    [composed([used]), '422 BINDING_INVALID'],
    [composed([await upload(bob)]), '422 BINDING_INVALID'],
    [composed([await upload(ann, direct)]), '422 BINDING_INVALID'],
    [composed([await upload(ann, group, sampleFiles.pdf())]), '422 PART_NOT_IMAGE'],
    [composed([sticker], { ...v2, reply_to_message_id: messenger.send(direct, bob, '私聊') }), '404 MESSAGE_NOT_FOUND'],
    [composed([sticker]), '422 REQUEST_INVALID'],
    [composed([{ ...sticker, sticker_id: 'constructor' }], v2), '422 STICKER_UNAVAILABLE'],
    [composed([{ kind: 'text', text: '🧬'.repeat(4001) }]), '422 REQUEST_INVALID'],
    [composed([sticker], v2), '200'],
  ]
  // The cases run one after another, since some depend on what an earlier one sent.
  for (const [body, outcome] of cases) expect(await send(body), JSON.stringify(body)).toBe(outcome)
  const page = await bob.call(`GET ${pathOf(group)}/messages`)
  expect(fieldOf('body', page)).toEqual(['[图片]', '[VL 表情：好嘞]'])
  // Two messages were accepted, and the refused ones left no gap between them.
  expect(page.latest_sequence).toBe(2)
})

test('a discussion is read from its end, counted at its message, and tells who was mentioned', async () => {
  const { messenger, ann, bob, eve, group } = await aMessenger()
  const id = messenger.send(group, ann, '怎么做？')
  const comments = `/research-messages/${id}/comments`
  const parent_comment_id = messenger.comment(group, ann, id, '一')
  messenger.comment(group, ann, id, '二')
  // Starts after the first two comments, so only what Bob's comment causes is seen.
  const changes = await ann.watch()
  // Ann and Eve are both mentioned, but Eve is not in the group; the last check expects her to
  // hear nothing.
  const comment = { body: '三', parent_comment_id, mentioned_principal_ids: [ann.principalId, eve.principalId] }
  // The same key twice must give the same comment, and the count of 3 further down shows that it
  // was stored once.
  expect(await bob.call(`POST ${comments}`, comment, 'once')).toEqual(
    await bob.call(`POST ${comments}`, comment, 'once'),
  )

  // Two of three comments fit, so the first page holds the newest two and the cursor leads back to
  // the first comment.
  const latest = await ann.call(`GET ${comments}?page_size=2`)
  const earlier = await ann.call(`GET ${comments}?cursor=${latest.next_cursor}`)
  expect(fieldOf('body', earlier)).toEqual(['一'])
  expect(fieldOf('body', latest)).toEqual(['二', '三'])
  expect((await ann.call(`GET ${featuresOf(group)}/metadata?message_ids=${id}`)).items).toMatchObject([
    { discussion_count: 3, discussion_latest: { author: 'Bob', body: '三' } },
  ])
  // The mention comes before the change to the group, in the order in which post raises them.
  expect(await changes()).toEqual(['notification updated', 'group updated'])
  expect((await eve.call('GET /notifications')).items).toEqual([])
})
