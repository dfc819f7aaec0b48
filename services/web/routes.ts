import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { NoteEffect } from '../effects.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import { json } from '../http/reply.ts'
import { type Route, writingRoute } from '../http/route.ts'
import { integerIn, matching, textUpTo } from '../http/schemas.ts'
import type { Memberships } from '../membership/memberships.ts'
import type { Model } from '../model/model.ts'
import type { MethodNotes } from './method-notes.ts'

const demonstration = '本地服务的演示资料，不是真实的网页。'
const ofTurn = { thread_id: textUpTo(200), turn_id: textUpTo(200) }
const search = v.strictObject({ query: matching(/^[^\x00-\x1f]{1,128}$/u), count: integerIn(1, 5), ...ofTurn })
const fetch = v.strictObject({ url: v.pipe(textUpTo(8192), v.url()), ...ofTurn })

interface WebRouteDependencies {
  sessions: Sessions
  memberships: Memberships
  methodNotes: MethodNotes
  model: Model
  noteEffect: NoteEffect
}

export function webRoutes({ sessions, memberships, methodNotes, model, noteEffect }: WebRouteDependencies): Route[] {
  const toolCall = {
    caller: sessions.required,
    traced: true,
    headers: v.object({ 'idempotency-key': matching(/^[a-f0-9]{64}$/) }),
    invalidCode: 'WEB_INPUT_INVALID',
  }
  function admit(accountId: number): void {
    memberships.requireTier(accountId)
    // A real model would cite the shelf as if it were the web.
    if (!model.capabilities.web_search) throw new HttpRefusal(403, 'WEB_SEARCH_DISABLED', '联网搜索未开放。')
  }
  return [
    writingRoute('POST /api/model/v1/tools/search', { ...toolCall, body: search }, ({ caller, body, request }) => {
      admit(caller.accountId)
      const sources = methodNotes
        .search(body.query, body.count)
        .map(({ title, url, summary }) => ({ title, url, summary }))
      noteEffect({ name: 'web.searched', accountId: caller.accountId, detail: body.query })
      return json({ request_id: request.id, demonstration, sources })
    }),

    writingRoute('POST /api/model/v1/tools/fetch', { ...toolCall, body: fetch }, ({ caller, body, request }) => {
      admit(caller.accountId)
      const note = methodNotes.find(body.url)
      if (!note) throw new HttpRefusal(404, 'WEB_FETCH_UNAVAILABLE', '本地服务只能读取自己的演示资料。')
      noteEffect({ name: 'web.fetched', accountId: caller.accountId, detail: body.url })
      const { url, title, content } = note
      return json({ request_id: request.id, demonstration, url, title, content, truncated: false })
    }),
  ]
}
