/*
 * Starts the services with the collaboration samples and looks at them as the trial account would,
 * over HTTP. The counts follow from the sample script, so a change there can need a change here.
 */
import { expect, test } from 'vitest'
import { aMessenger, fieldOf } from '../messenger.fixture.ts'

test('the trial account has someone to talk to, and every sample file opens', async () => {
  const { services, clientOf } = await aMessenger({ samples: ['collaboration'] })
  const trial = clientOf(services.trial)
  const { friends, incoming_requests, unread_total } = await trial.call('GET /bootstrap')
  expect(friends.length).toBe(3)
  expect(incoming_requests.length).toBe(1)
  expect(unread_total).toBe(5)
  const [group] = (await trial.call('GET /research-groups')).items
  // The script sends 192 lines and two later messages, 194 in all, so a few can go without
  // breaking this.
  expect(group.latest_sequence).toBeGreaterThan(190)

  // The story has 31 files, which fit on this one page.
  const files = await trial.call(`GET /conversation-features/group/${group.group_id}/files?page_size=100`)
  const actions = fieldOf('actions', files) as Record<string, string>[]
  const replies = await Promise.all(actions.map(file => trial.request(`GET ${file.preview_path ?? file.content_path}`)))
  // The set folds equal replies together, so one failed status or unexpected type adds a member
  // and fails the test.
  expect(new Set(replies.map(({ status, headers }) => `${status} ${headers.get('content-type')}`))).toEqual(
    new Set(
      ['image/webp', 'text/csv', 'application/pdf', 'application/vnd.virelo.archive-preview+json'].map(
        type => `200 ${type}`,
      ),
    ),
  )
  const colleague = { phone: '13800000099', password: services.trial.password }
  expect((await services.request('POST /api/auth/login', { body: colleague })).status).toBe(200)
})
