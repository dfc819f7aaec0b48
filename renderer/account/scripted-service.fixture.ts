import { onTestFinished } from 'vitest'
import { DesktopError } from '../../common/errors/index.ts'
import type { Store } from '../base/index.ts'
import { aPageOn, aReply } from '../base/page.fixture.ts'
import { StandingDesktop } from '../shell/desktop.fixture.ts'

class Refusal {
  constructor(
    readonly status: number,
    readonly code?: string,
  ) {}
}

export const refusal = (status: number, code?: string) => new Refusal(status, code)
export const noAnswer = new DesktopError('NETWORK_ERROR', '网络连接失败。')

/**
 * A signed-in page whose service gives `answers`, by method and end of path, as in `'GET /plans'`. An answer is a
 * body, a `refusal`, `noAnswer`, or a function that returns one of them. Whatever has none is a 404.
 */
export function aPageWithService(answers: Record<string, unknown>) {
  const fake = new StandingDesktop()
  const fits = (address: string, { method, path }: { method: string; path: string }) =>
    address.startsWith(`${method} `) && path.split('?')[0]?.endsWith(address.slice(method.length + 1))

  fake.answer('vrd:business-request', async request => {
    const given = Object.entries(answers).find(([address]) => fits(address, request))?.[1] ?? refusal(404)
    const answer = typeof given === 'function' ? await given(request.body) : given
    if (answer instanceof DesktopError) throw answer
    if (!(answer instanceof Refusal)) return aReply(answer, { contentType: 'application/json' })
    return aReply({ detail: { code: answer.code, message: '服务拒绝了请求。' } }, { status: answer.status })
  })
  const sent = (address: string) =>
    fake.asked('vrd:business-request').flatMap(request => (fits(address, request) ? [request.body] : []))
  return { ...aPageOn(fake), fake, answers, sent }
}

export function started<Started extends Store<object>>(store: Started): Started {
  onTestFinished(store.start())
  return store
}
