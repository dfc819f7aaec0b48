/*
 * Puts together what one computer may call: the model's routes, the workspace's, and the content
 * of an attachment. One check of the caller, bound to that computer's account and id, goes with
 * all of them, so the list has to be built for each computer.
 */
import * as v from 'valibot'
import { type Route, route } from '../../http/route.ts'
import { hexId } from '../../http/schemas.ts'
import type { Memberships } from '../../membership/memberships.ts'
import type { Gateway } from '../../model/gateway.ts'
import { modelRoutes } from '../../model/routes.ts'
import type { Relay } from '../../relay/relay.ts'
import { workspaceRoutes } from '../../relay/routes.ts'
import type { Computers } from '../computers.ts'
import type { Computer } from '../registry.ts'

export interface MachineRouteDependencies {
  relay: Relay
  computers: Computers
  memberships: Memberships
  gateway: Gateway
}

/** All that one computer can reach. Its token opens nothing else, and no other token opens these. */
export function machineRoutes(dependencies: MachineRouteDependencies, { id, accountId }: Computer): Route[] {
  const { relay, computers } = dependencies
  const caller = (token = '') => relay.hosts.authenticate(accountId, id, token)
  // The attachment is looked up with the computer's own id, which the request has no say in.
  return [
    ...modelRoutes({ ...dependencies, sessions: { required: caller } }),
    ...workspaceRoutes(relay, caller),
    route('GET /api/cloud-computers/v1/attachments/:id', { caller, params: v.object({ id: hexId }) }, ({ params }) =>
      computers.attachments.content(id, params.id),
    ),
  ]
}
