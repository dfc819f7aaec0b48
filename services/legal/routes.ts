/*
 * Serves the legal documents: one route lists them without their text, the other returns a whole
 * document by its key.
 */
import * as v from 'valibot'
import { json } from '../http/reply.ts'
import { type Route, route } from '../http/route.ts'
import { legalDocuments } from './documents.ts'

export function legalRoutes(): Route[] {
  // The handler indexes `legalDocuments` with this value, so the picklist must hold its keys. A
  // new document has to be added here too.
  const params = v.object({ key: v.picklist(['user-service', 'privacy']) })
  const documents = Object.entries(legalDocuments).map(([key, { title, version }]) => ({
    key,
    title,
    version,
    status: 'effective',
  }))
  return [
    route('GET /api/v1/legal/documents', { traced: true }, () => json({ documents })),
    route('GET /api/v1/legal/documents/:key', { traced: true, params }, call => json(legalDocuments[call.params.key])),
  ]
}
