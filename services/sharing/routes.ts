/*
 * Joins the snapshot, delivery and forwarding routes into one list, in that order, and hands the
 * same dependencies to all three builders.
 */
import type { Route } from '../http/route.ts'
import { deliveryRoutes } from './deliveries/routes.ts'
import { forwardingRoutes } from './forwarding/routes.ts'
import type { SharingRouteDependencies } from './sharing.ts'
import { snapshotRoutes } from './snapshots/routes.ts'

export function sharingRoutes(dependencies: SharingRouteDependencies): Route[] {
  return [...snapshotRoutes(dependencies), ...deliveryRoutes(dependencies), ...forwardingRoutes(dependencies)]
}
