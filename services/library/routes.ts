import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { chunked, json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, textUpTo } from '../http/schemas.ts'
import type { Assets } from './assets.ts'

const inLibrary = { scope: v.literal('library') }
const active = { ...inLibrary, status: v.literal('active') }
const inFolder = { folder_id: v.optional(digitsIn(1)) }
const listing = v.strictObject({ ...active, ...inFolder, page_size: digitsIn(1, 200), page: digitsIn(1) })
const folderListing = v.strictObject({ ...active, flat: v.literal('1') })

const upload = {
  query: v.strictObject({ ...inLibrary, ...inFolder }),
  form: v.strictObject({ file: v.object({ name: textUpTo(255), bytes: v.instance(Uint8Array) }) }),
  limitBytes: 128 * mib,
}

interface LibraryRouteDependencies {
  sessions: Sessions
  assets: Assets
}

export function libraryRoutes({ sessions, assets }: LibraryRouteDependencies): Route[] {
  // Only an asset's record is always read as a business request; listings and transfers carry no trace headers.
  const signedIn = { caller: sessions.required }
  const onAsset = { ...signedIn, params: v.object({ id: digitsIn(1) }) }
  return [
    route('GET /api/v1/assets', { ...signedIn, query: listing }, ({ caller, query }) =>
      json(assets.page(caller.accountId, query.folder_id ?? null, query.page, query.page_size)),
    ),

    route('GET /api/v1/assets/folders', { ...signedIn, query: folderListing }, ({ caller }) =>
      json({ folders: assets.folders(caller.accountId) }),
    ),

    route('GET /api/v1/assets/:id', { ...onAsset, traced: true }, ({ caller, params }) =>
      json({ asset: assets.read(caller.accountId, params.id) }),
    ),

    route('GET /api/v1/assets/:id/content', onAsset, ({ caller, params }) => {
      const { sizeBytes, chunks } = assets.content(caller.accountId, params.id)
      return chunked('application/octet-stream', sizeBytes, chunks)
    }),

    writingRoute('POST /api/v1/assets/upload', { ...signedIn, ...upload }, ({ caller, query, body }) =>
      json({ asset: assets.add(caller.accountId, body.file, query.folder_id) }),
    ),
  ]
}
