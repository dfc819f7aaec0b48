/*
 * Gives hosts their HTTP interface: they register, claim work, and report back on it. A claim
 * identifies the host, notes the instance and hands out what is due, after a short wait if the
 * host is a cloud computer. Reports go through one shared builder, which admits the claiming
 * instance and passes the parsed body to the relay part concerned. The routes that concern desktop
 * registration and phone tasks are added to those which every kind of host uses.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import type { Call, Caller } from '../http/call.ts'
import { json } from '../http/reply.ts'
import { kib } from '../http/request.ts'
import { type Route, route } from '../http/route.ts'
import { uuid } from '../http/schemas.ts'
import { type Host, requireInstance } from './hosts.ts'
import { RelayRefusal } from './refusal.ts'
import type { Relay } from './relay.ts'
import * as schemas from './schemas.ts'

type TellCaller = (token: string | undefined) => Caller
type HostCall<Body> = Call<Caller, { node: string; id: string }, unknown, Body>

const hostsPath = '/api/mobile-control/v1/hosts'
/**
 * `id` has a default because the claim, catalogue and content paths have no such segment, though
 * they share these parameters.
 */
const params = v.object({ node: v.string(), id: v.optional(v.string(), '') })
/**
 * Applies to reports, whose pages and snapshots can be large. Registering and claiming set no
 * limit of their own here.
 */
const limitBytes = 16 * 1024 * kib
/**
 * The longest a cloud computer's claim is held. After that it is answered even if there is nothing
 * to do.
 */
const holdClaimMs = 500

export function relayRoutes({ relay, sessions }: { relay: Relay; sessions: Sessions }): Route[] {
  const caller = sessions.required
  // No instance is asked for here: registering proves the token, and an instance first appears
  // with a claim.
  const expected = { caller, headers: v.object(schemas.tokenHeader), body: schemas.registration }
  const report = reportRoute(relay, caller)
  return [
    route(`POST ${hostsPath}/register`, expected, ({ caller, request, body }) => {
      const host = relay.hosts.register(caller.accountId, String(request.headers['x-vrd-host-token']), body)
      // What was asked before it was switched off must not run whenever it is switched on again.
      if (!host.enabled) {
        // Runs after `register` has stored the host as switched off. An operation that a claim has
        // already carried keeps its status.
        relay.operations.withdraw(host.id, 'REMOTE_DISABLED')
        relay.phoneTasks.abandonCommands(host.id)
      }
      return json({})
    }),
    ...workspaceRoutes(relay, caller),
    report('catalog', schemas.folderCatalogPage, (host, page) => relay.catalogs.receive(host, 'folder_sessions', page)),
    report('commands/:id', schemas.commandReceipt, (host, it, id) => relay.phoneTasks.receiveReceipt(host.id, id, it)),
    report('tasks/:id', schemas.taskSnapshot, (host, it, id) => relay.phoneTasks.receiveSnapshot(host.id, id, it)),
  ]
}

/** The routes that every kind of host calls. `caller` tells the account from the bearer token. */
export function workspaceRoutes(relay: Relay, caller: TellCaller): Route[] {
  const { operations, catalogs, reads } = relay
  const report = reportRoute(relay, caller)
  // The claim's body repeats the instance from the header, and `claim` compares the two.
  const expected = { caller, params, headers: schemas.hostHeaders, body: v.strictObject({ instance: uuid }) }
  return [
    route(`POST ${hostsPath}/:node/claim`, expected, async call => json(await claim(relay, call))),
    report('workspace/operations/:id', schemas.receipt, (host, it, id) => operations.receive(host.id, id, it)),
    report('workspace/catalog', schemas.catalogPage, (host, page) => catalogs.receive(host, page.kind, page)),
    report('workspace/content', schemas.content, (host, it) => reads.receive(host.id, it.read_id, it.snapshot)),
  ]
}

async function claim(relay: Relay, call: HostCall<{ instance: string }>) {
  const { operations, reads, phoneTasks } = relay
  const { host, instance } = identify(relay, call)
  // Comes before `noteClaim`, so that a contradictory request can't take the host over from
  // another instance.
  if (call.body.instance !== instance) throw new RelayRefusal(422, 'REQUEST_INVALID', 'The two instances differ')
  // Noted before the wait, so the instance holds the host while its request is open.
  relay.hosts.noteClaim(host, instance)
  if (host.kind === 'cloud_computer') {
    // Looks without delivering: `due` leaves `deliveredAt` alone, so reads found here are still
    // there for `deliver` below.
    const hasWork = () => operations.findNext(host.id) !== undefined || reads.due(host.id).length > 0
    await relay.wakeups.until(hasWork, { signal: call.request.signal, waitMs: holdClaimMs })
    // During the wait another instance may have claimed the host, or its token may have been
    // replaced. The host is therefore looked up afresh, and work isn't handed to an instance that
    // has lost it.
    requireInstance(identify(relay, call).host, instance)
  }
  // Delivering marks reads as handed out, so it comes after the checks. No `await` lies between
  // them, and no other request can change the host in between.
  return { ...phoneTasks.deliver(host.id), operation: operations.deliver(host.id), reads: reads.deliver(host.id) }
}

/** Makes routes by which the instance that claims a host's work tells something. */
function reportRoute(relay: Relay, caller: TellCaller) {
  // `Body` ties the schema to `take`, which thus receives the parsed value in the type the schema
  // yields.
  return <Body>(
    path: string,
    body: v.GenericSchema<unknown, Body>,
    take: (host: Host, body: Body, id: string) => void,
  ) =>
    route(
      `POST ${hostsPath}/:node/${path}`,
      { caller, params, headers: schemas.hostHeaders, body, limitBytes },
      call => {
        const { host, instance } = identify(relay, call)
        // An instance that has been replaced is refused before `take` runs, so its late report
        // changes nothing.
        requireInstance(host, instance)
        take(host, call.body, call.params.id)
        return json({})
      },
    )
}

/**
 * Account, node and host token have to fit together. The instance is merely read here, since a
 * claim may rightly bring a new one, and callers decide whether it must be the current one.
 */
function identify({ hosts }: Relay, { caller, params, request: { headers } }: HostCall<unknown>) {
  const host = hosts.authenticate(caller.accountId, params.node, String(headers['x-vrd-host-token']))
  return { host, instance: String(headers['x-vrd-host-instance']) }
}
