/*
 * Serves the sticker catalogue with a tag made from its content, so that a client holding the same
 * one gets an empty 304.
 */
import { json } from '../../http/reply.ts'
import { type Route, route } from '../../http/route.ts'
import { sha256 } from '../../store/tokens.ts'
import { base } from '../addresses.ts'
import { type MessengerRouteDependencies, signedIn } from '../route-dependencies.ts'

export function stickerRoutes(dependencies: MessengerRouteDependencies): Route[] {
  return [
    route(`GET ${base}/sticker-packs`, signedIn(dependencies, 'official_stickers'), ({ request }) => {
      const catalogue = dependencies.stickerPack.catalogue()
      // Any change to a label, a digest or the order gives another tag. HTTP wants the quotes as
      // part of it.
      const headers = { etag: `"${sha256(JSON.stringify(catalogue))}"` }
      const isKnown = request.headers['if-none-match'] === headers.etag
      return isKnown ? { status: 304, headers, body: Buffer.alloc(0) } : json(catalogue, 200, headers)
    }),
  ]
}
