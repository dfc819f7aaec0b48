/*
 * Decides whether a request is one for plans: its method needs a pattern here, its path without
 * the query must match that pattern as a whole, and it may carry no form.
 */
import { hasRoute, type Routes, under } from './path-patterns.ts'
import type { RequestParts } from './request-parts.ts'

const planRoutes: Routes = {
  GET: under(
    '/plans/v1/',
    'capabilities|targets|changes',
    'operations/{op}',
    'plans(/{hex32}(/runs|/occurrences|/legacy-results)?)?',
    'runs/{hex32}',
    'proposals(/{hex32})?',
    'migrations(/{hex32}/source)?',
  ),
  PATCH: under('/plans/v1/', 'plans/{hex32}'),
  POST: under(
    '/plans/v1/',
    'plans(/{hex32}/(actions|runs))?',
    'runs/{hex32}/(cancel|results)',
    'proposals(/{hex32}/decision)?',
    'migrations',
  ),
}

export function isPlanRequest({ method, bare, form }: RequestParts): boolean {
  // Neither the query nor the body is looked at, so a true answer says nothing about them.
  return form === undefined && hasRoute(planRoutes, method, bare)
}
