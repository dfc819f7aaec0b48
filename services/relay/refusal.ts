import { HttpRefusal } from '../http/http-refusal.ts'
import { json, type WholeReply } from '../http/reply.ts'

/** Hosts show the `detail` of an answer as it stands, so here it is a sentence. */
export class RelayRefusal extends HttpRefusal {
  override toReply(): WholeReply {
    return json({ detail: this.message }, this.status)
  }
}
