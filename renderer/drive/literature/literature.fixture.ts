/*
 * Sets up a literature service for tests: a real LiteratureApi over a fake desktop that answers
 * its requests from a table of routes. What it returns is live, so a test steers later answers by
 * changing `routes` or `account`, and reads from `sent` what was requested.
 */
import * as v from 'valibot'
import type { BusinessReply, BusinessRequest } from '../../../common/account/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { aPageOn, aReply } from '../../base/page.fixture.ts'
import { LiteratureApi } from './literature-api.ts'
import { type LiteratureRecord, recordSchema } from './records.ts'

type Responder = (request: BusinessRequest) => BusinessReply | Promise<BusinessReply>

/**
 * Parsing fills in what the schema has defaults for, so a test names just the fields it cares
 * about.
 */
export const aRecord = (more: Partial<LiteratureRecord> = {}) => v.parse(recordSchema, { id: 'r1', ...more })

export const aRefusal = (code: string, message = code) => aReply({ detail: { code, message } }, { status: 409 })

/** The service, by routes such as `GET /v1/literature`, which a test may change. Any other has no items. */
export function aLiteratureService(routes: Record<string, Responder> = {}) {
  const account = { status: 'signed-in', revision: 1 }
  const fake = new FakeDesktop()
    .answer('vrd:snapshot', () => ({ account }) as never)
    .answer('vrd:business-request', request => {
      // The route is looked up at the time of the request and without its query string, so a test
      // can swap an answer midway. The fallback suits the record list and the label lists alike.
      return routes[`${request.method} ${request.path.split('?')[0]}`]?.(request) ?? aReply({ items: [], total: 0 })
    })
  aPageOn(fake)
  const sent = (start: string) =>
    fake.asked('vrd:business-request').filter(({ method, path }) => `${method} ${path}`.startsWith(start))
  return { api: new LiteratureApi(), routes, account, sent }
}
