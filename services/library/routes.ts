/*
 * Turns HTTP requests into calls on `Assets` for listings, folders, records, content and uploads.
 * The routes require a session, and the account id comes from its caller, not from the request's
 * own values. The schemas turn ids and page numbers from text into numbers before a handler sees
 * them.
 */
import * as v from 'valibot'
import type { Sessions } from '../account/sessions.ts'
import { chunked, json } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route, writingRoute } from '../http/route.ts'
import { digitsIn, textUpTo } from '../http/schemas.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import type { Assets } from './assets.ts'

const inLibrary = { scope: v.literal('library') }
const active = { ...inLibrary, status: v.literal('active') }
const inFolder = { folder_id: v.optional(digitsIn(1)) }
const paging = { page_size: digitsIn(1, 200), page: digitsIn(1) }
const anyScope = v.picklist(['library', 'knowledge', 'database'])
/**
 * With `flat` set to '1' the listing spans all folders and takes any of the three scopes; without
 * it the scope must be 'library' and a folder may be given. The objects are strict, so `flat=1`
 * together with `folder_id=3` is refused. In the first one `scope` stands last to override the
 * literal that `active` brings.
 */
const listing = v.variant('flat', [
  v.strictObject({ ...active, ...paging, flat: v.literal('1'), scope: anyScope }),
  v.strictObject({ ...active, ...paging, ...inFolder, flat: v.optional(v.never()) }),
])
const folderListing = v.strictObject({ ...active, flat: v.literal('1') })

const upload = {
  query: v.strictObject({ ...inLibrary, ...inFolder }),
  form: v.strictObject({ file: v.object({ name: textUpTo(255), bytes: v.instance(Uint8Array) }) }),
  limitBytes: 128 * mib,
}

interface LibraryRouteDependencies {
  sessions: Sessions
  assets: Assets
  sandbox: Sandbox
}

export function libraryRoutes({ sessions, assets, sandbox }: LibraryRouteDependencies): Route[] {
  // Only an asset's record is always read as a business request; listings and transfers carry no trace headers.
  const signedIn = { caller: sessions.required }
  // `digitsIn(1)` refuses '0', '-1' and '007' before a query is made.
  const onAsset = { ...signedIn, params: v.object({ id: digitsIn(1) }) }
  return [
    route('GET /api/v1/assets', { ...signedIn, query: listing }, ({ caller, query }) => {
      // A missing folder id becomes null, which `page` takes as the assets outside any folder, not
      // as all folders.
      if (!query.flat) return json(assets.page(caller.accountId, query.folder_id ?? null, query.page, query.page_size))
      // The other two are filled on the web platform alone.
      if (query.scope !== 'library') return json({ items: [], total: 0 })
      const { items, total } = assets.flatPage(caller.accountId, query.page, query.page_size)
      // The bindings are looked up once for each item, so a full page of 200 makes 200 lookups.
      return json({
        items: items.map(item => ({ ...item, project_bindings: sandbox.projects.bindingsOf(item.id) })),
        total,
      })
    }),

    route('GET /api/v1/assets/folders', { ...signedIn, query: folderListing }, ({ caller }) =>
      json({ folders: assets.folders(caller.accountId) }),
    ),

    route('GET /api/v1/assets/:id', { ...onAsset, traced: true }, ({ caller, params }) =>
      json({ asset: assets.read(caller.accountId, params.id) }),
    ),

    route('GET /api/v1/assets/:id/content', onAsset, ({ caller, params }) => {
      // An asset that is not the caller's throws here, before the chunked reply is made.
      const { sizeBytes, chunks } = assets.content(caller.accountId, params.id)
      return chunked('application/octet-stream', sizeBytes, chunks)
    }),

    writingRoute('POST /api/v1/assets/upload', { ...signedIn, ...upload }, ({ caller, query, body }) =>
      json({ asset: assets.add(caller.accountId, body.file, query.folder_id) }),
    ),
  ]
}
