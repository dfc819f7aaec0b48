/*
 * Makes and takes the small forms of the services' own pages. A button posts an empty form to a
 * path, a route made by `formRoute` checks where the post came from before it answers, and the
 * answer can be a redirect.
 */
import type { Call, Expectation } from '../http/call.ts'
import { HttpRefusal } from '../http/http-refusal.ts'
import type { WholeReply } from '../http/reply.ts'
import { type Route, writingRoute } from '../http/route.ts'
import { type Html, html } from './html.ts'

export function formButton(path: string, label: string): Html {
  return html`<form method="post" action="${path}"><button>${label}</button></form>`
}

/** Takes a form of the services' own pages. Nobody signs in to those, so no other site may post it. */
export function formRoute<Params, Body>(
  path: `/${string}`,
  expected: Pick<Expectation<undefined, Params, unknown, Body>, 'params' | 'form'>,
  answer: (call: Call<undefined, Params, unknown, Body>) => WholeReply,
): Route {
  return writingRoute<undefined, Params, unknown, Body>(`POST ${path}`, expected, call => {
    const { origin, host } = call.request.headers
    // A request without an Origin header is refused too, as undefined never equals the string. The
    // port counts, being part of Host.
    if (origin !== `http://${host}`) {
      throw new HttpRefusal(403, 'ORIGIN_FOREIGN', "This form is taken only from the services' own pages")
    }
    return answer(call)
  })
}

/**
 * After a 303 the browser fetches the location with GET, so a reload doesn't post the form again.
 */
export function seeOther(location: string): WholeReply {
  return { status: 303, headers: { location }, body: Buffer.alloc(0) }
}
