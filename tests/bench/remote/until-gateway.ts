import { setTimeout as sleep } from 'node:timers/promises'
import { steps, type TestServices } from '../../support/services.ts'
import { durationMs } from '../measuring/figure.ts'

/** From the sending of a message until the model gateway has its request. */
export function msUntilGateway(services: TestServices, send: () => unknown): Promise<number> {
  services.model.next([steps.say('好')])
  const asked = () => services.requests('POST /api/model/v1/responses').length
  const before = asked()
  return durationMs(async () => {
    void send()
    while (asked() === before) await sleep(2)
  })
}
