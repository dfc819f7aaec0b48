import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { developersPage, type PageFacts } from './page.ts'
import { pageReply } from './page-frame.ts'

const refreshSeconds = '5'

export function developerRoutes(facts: PageFacts, runId: string): Route[] {
  return [
    route('GET /developers', {}, () =>
      pageReply('Virelo local services', developersPage(facts), { refresh: refreshSeconds }),
    ),
    // By this `npm start` tells its own services from whatever else listens on the port.
    route('GET /developers/run-id', {}, () => json({ runId })),
  ]
}
