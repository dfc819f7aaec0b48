import { observationCatalogue } from '../../../common/observation-catalogue.ts'
import { withoutQuery } from '../allow-list/path-patterns.ts'

/** A path as diagnostics may show it: without its query and its ids. */
export function normalizeEndpoint(path: string): string {
  return withoutQuery(path)
    .split('/')
    .map(segment => (segment === '' || observationCatalogue.route_words.has(segment) ? segment : ':id'))
    .join('/')
}
