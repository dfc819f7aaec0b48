import type { TestServices } from '../tests/support/services.ts'
import { answerOf, outcomeOf } from './answers.fixture.ts'

export type Client = ReturnType<typeof aClient>

/** Calls routes under `/api/v1` as one account, as in `call('GET usage/limits')`. */
export function aClient(services: Pick<TestServices, 'request' | 'tokenFor' | 'trial'>, account = services.trial) {
  const token = services.tokenFor(account)
  const send = (address: string, body?: unknown, key?: string) =>
    services.request(address.replace(' ', ' /api/v1/'), { token, body, headers: key ? { 'idempotency-key': key } : {} })
  return {
    id: account.id,
    send,
    /** The body of the answer. */
    call: async (...request: Parameters<typeof send>) => (await answerOf(send(...request))).body,
    outcome: (...request: Parameters<typeof send>) => outcomeOf(send(...request)),
  }
}
