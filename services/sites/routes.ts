import type { Route } from '../http/route.ts'
import { archiveRoutes } from './archive.ts'
import { journalRoutes } from './journal.ts'
import { archive, journal, siteOrigin } from './site.ts'

/** A journal and a data archive for the research browser to visit. They keep nothing. */
export function siteRoutes(servicesOrigin: string): Route[] {
  return [
    ...journalRoutes(siteOrigin(archive, servicesOrigin)).map(route => ({ ...route, hostName: journal.hostName })),
    ...archiveRoutes().map(route => ({ ...route, hostName: archive.hostName })),
  ]
}
