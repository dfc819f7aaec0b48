/*
 * Sets up running services with three people, a direct conversation and a group for tests, and
 * offers helpers for addresses and bodies. A client is its account along with a token and ways to
 * send: `request` gives the bare response, while `call` and `outcome` build on it, and `watch`
 * builds on `call`.
 */
import { randomUUID } from 'node:crypto'
import { type Conversation, TestMessenger } from '../../tests/support/services/messenger.ts'
import { type ServiceOptions, startServices } from '../../tests/support/services.ts'
import { answerOf, outcomeOf } from '../answers.fixture.ts'
import type { UploadedFile } from '../http/body.ts'
import { base } from './addresses.ts'

/** Ann owns a group with Bob and is his friend; Eve knows neither. Each has a client. */
export async function aMessenger(options?: ServiceOptions) {
  const services = await startServices(options)
  const messenger = new TestMessenger(services)

  function clientOf<Account extends { id: number }>(account: Account) {
    const token = services.tokenFor(account)
    /** The address may leave out the routes' common beginning. */
    function request(address: string, body?: unknown, key: string = randomUUID()) {
      const [method, path = ''] = address.split(' ')
      // A GET carries no key. Other methods get a new one per request, unless the test passes its
      // own to send the same request twice.
      const headers = method === 'GET' ? undefined : { 'idempotency-key': key }
      return services.request(`${method} ${path.startsWith(base) ? '' : base}${path}`, { token, body, headers })
    }
    // For requests that should succeed: a status other than 200 throws, with the latest refusal as
    // the message, so the test shows the reason.
    async function call(...args: Parameters<typeof request>) {
      const { status, body } = await answerOf(request(...args))
      if (status !== 200) throw new Error(services.refusals.at(-1))
      return body
    }
    /** From now on: each call of the result gives the changes since the last, as `<entity> <kind> <message>`. */
    async function watch() {
      // Asks without a cursor and without waiting, just to learn where the log now ends.
      let { next_cursor } = await call('GET /changes?wait_seconds=0')
      return async (): Promise<string[]> => {
        const page = await call(`GET /changes?wait_seconds=0&cursor=${next_cursor}`)
        // The cursor lives on between calls, so await one call before making the next; two at once
        // would start from the same place.
        next_cursor = page.next_cursor
        // An item without a message gives `<entity> <kind>`, the trailing space being trimmed.
        return page.items.map(({ entity_type, change_kind, message_id = '' }: Record<string, string>) =>
          `${entity_type} ${change_kind} ${message_id}`.trim(),
        )
      }
    }
    const outcome = (...args: Parameters<typeof request>) => outcomeOf(request(...args))
    return { ...account, token, request, call, outcome, watch }
  }

  const person = (nickname: string) => clientOf(services.addAccount({ nickname }))
  const ann = person('安然')
  const bob = person('Bob')
  const eve = person('伊芙')
  const direct = messenger.direct(ann, bob)
  const group = messenger.group('课题组', ann, bob)
  return { services, messenger, clientOf, person, ann, bob, eve, direct, group }
}

/**
 * The address of a conversation's own routes, for instance `/direct-conversations/<id>`; `request`
 * adds the beginning.
 */
export const pathOf = ({ kind, id }: Conversation) =>
  `/${kind === 'direct' ? 'direct-conversations' : 'research-groups'}/${id}`

export const featuresOf = ({ kind, id }: Conversation) => `/conversation-features/${kind}/${id}`

export function textFor({ kind }: Conversation, body: string, more: object = {}) {
  const ofGroup = { message_type: 'text', object_refs: [], mentioned_principal_ids: [] }
  // The group's fields are added for a group alone, as the strict direct schema would refuse them;
  // spreading `false` adds nothing. `more` comes last and can replace any field.
  return { ...(kind === 'group' && ofGroup), body, ...more }
}

/**
 * The field must be called `file`, the name that the upload schemas expect.
 */
export function formWith({ name, type, bytes }: UploadedFile): FormData {
  const form = new FormData()
  form.append('file', new Blob([Buffer.from(bytes)], { type }), name)
  return form
}

export function fieldOf(name: string, page: { items: Record<string, unknown>[] }): unknown[] {
  return page.items.map(item => item[name])
}
