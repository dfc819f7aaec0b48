import { content, json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { developersPage, type PageFacts } from './page.ts'

const headers = {
  'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; img-src data:; frame-ancestors 'none'",
}

export function developerRoutes(facts: PageFacts, runId: string): Route[] {
  return [
    route('GET /developers', {}, () => content('text/html; charset=utf-8', developersPage(facts), headers)),
    // By this `npm start` tells its own services from whatever else listens on the port.
    route('GET /developers/run-id', {}, () => json({ runId })),
  ]
}
