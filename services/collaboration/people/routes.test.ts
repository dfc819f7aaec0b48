/*
 * Runs the people routes through a messenger fixture in which Ann and Bob start as friends and Eve
 * is a friend of neither. The tests follow a request from sending to conversation, then check name
 * changes, refused numbers, the support contact and capabilities that are off. `call` yields the
 * reply's body, while `outcome` yields a status with its code, so that refusals can be compared as
 * text.
 */
import { expect, test } from 'vitest'
import { aMessenger, fieldOf } from '../messenger.fixture.ts'

/**
 * `as const` keeps this a two-part tuple, which lets the tests spread it into `call` and
 * `outcome`.
 */
const to = (contact_value: string) => ['POST /friend-requests', { contact_type: 'phone', contact_value }] as const

test('a request waits once, only its recipient answers it, and then the two can write', async () => {
  const { ann, bob, eve } = await aMessenger()
  // Watching starts before the first request, so its changes are among those compared below.
  const changes = await ann.watch()
  await eve.call(...to(ann.phone))
  // The second ask returns the request that already waits and publishes nothing, hence one pair of
  // changes for two calls.
  const request = `POST /friend-requests/${(await eve.call(...to(ann.phone))).friend_request_id}`
  expect(await changes()).toEqual(['notification updated', 'friend_request updated'])
  expect((await ann.call('GET /bootstrap')).incoming_requests).toMatchObject([
    { peer_display_name: '伊芙', status: 'pending' },
  ])
  expect(await ann.outcome(...to(eve.phone))).toBe('409 FRIEND_REQUEST_WAITING')
  // Bob has no part in the request and Eve sent it; neither is the recipient, so both get the 404.
  for (const other of [bob, eve])
    expect(await other.outcome(`${request}/accept`, {})).toBe('404 FRIEND_REQUEST_NOT_FOUND')

  await ann.call(`${request}/accept`, {})
  // The repeated accept finds its status already set and returns early. The reject after it meets
  // an answered request and gets the 409.
  await ann.call(`${request}/accept`, {})
  expect(await ann.outcome(`${request}/reject`, {})).toBe('409 FRIEND_REQUEST_ANSWERED')
  expect(fieldOf('status', await eve.call('GET /friend-requests?direction=outgoing'))).toEqual(['accepted'])
  // Both sides of a friendship share one id, so the id read by Eve also opens the thread for Ann.
  // Bob has no row under it and is refused.
  const [friendship_id] = fieldOf('friendship_id', await eve.call('GET /friends'))
  const { thread_id } = await eve.call('POST /direct-conversations', { friendship_id })
  expect(await ann.call('POST /direct-conversations', { friendship_id })).toMatchObject({
    thread_id,
    peer_display_name: '伊芙',
  })
  expect(await bob.outcome('POST /direct-conversations', { friendship_id })).toBe('403 FRIENDSHIP_REQUIRED')
})

test('friends, and nobody else, hear of a new name, and so read their lists anew', async () => {
  const { services, ann, bob, eve } = await aMessenger()
  const friendsChanges = await bob.watch()
  const strangersChanges = await eve.watch()
  await services.request('POST /api/auth/update-profile', { token: ann.token, body: { nickname: '安然博士' } })
  expect(await friendsChanges()).toEqual(['friendship updated'])
  expect(await strangersChanges()).toEqual([])
  expect((await bob.call('GET /friends')).items).toMatchObject([{ display_name: '安然博士' }])
})

test('a number that can’t be asked is refused with its reason', async () => {
  const { ann, bob } = await aMessenger()
  // Each value stops at a different check. Ann's own number and Bob's are found and then refused
  // by the request service, the third is well formed but unregistered, and `support` fails the
  // number pattern although a contact is stored under it.
  const outcomes = await Promise.all(
    [ann.phone, bob.phone, '13700000000', 'support'].map(phone => ann.outcome(...to(phone))),
  )
  expect(outcomes).toEqual(['422 FRIEND_IS_SELF', '409 ALREADY_FRIENDS', '404 CONTACT_NOT_FOUND', '422 PHONE_INVALID'])
})

test('the support contact is in no list of friends, and answers each message once', async () => {
  const { messenger, eve } = await aMessenger()
  const { friends, feedback_contact } = await eve.call('GET /bootstrap')
  // The support friendship has the origin `feedback`, which the friends list leaves out.
  expect(friends).toEqual([])
  expect(feedback_contact.status).toBe('ready')
  const { thread_id } = await eve.call('POST /direct-conversations', {
    friendship_id: feedback_contact.friend.friendship_id,
  })
  // The same last argument on both sends marks the second as a repeat, so one text and one
  // automatic answer remain.
  const send = () => eve.call(`POST /direct-conversations/${thread_id}/messages`, { body: '打不开' }, 'once')
  await send()
  await send()
  expect(messenger.texts({ kind: 'direct', id: thread_id }, eve)).toEqual(['打不开', expect.stringContaining('已收到')])
  // The one unread message is the contact's answer; Eve's own text does not count.
  expect((await eve.call('GET /bootstrap')).feedback_contact.conversation).toMatchObject({ thread_id, unread_count: 1 })
})

test('a capability that is off is neither offered nor served', async () => {
  const { messenger, ann } = await aMessenger()
  // Pagination and pins are not named here, and the reply must still show them as on.
  messenger.turnOff('groups_enabled', 'message_recall', 'media_leases', 'feedback_contact')
  expect(await ann.call('GET /bootstrap')).toMatchObject({
    groups_enabled: false,
    message_pagination: true,
    conversation_tools: { message_recall: false, message_pins: true },
    feedback_contact: { status: 'unavailable', retryable: false },
  })
  expect(await ann.outcome('GET /research-groups')).toBe('404 CAPABILITY_OFF')
  expect(await ann.outcome('POST /media-leases', { paths: ['/any'] })).toBe('404 CAPABILITY_OFF')
})
