import { readFile } from 'node:fs/promises'
import * as v from 'valibot'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { content, json, type WholeReply } from '../../http/reply.ts'
import { type Route, route, writingRoute } from '../../http/route.ts'
import { textUpTo } from '../../http/schemas.ts'
import { base } from '../addresses.ts'
import { type MessengerRouteDependencies, signedIn } from '../route-dependencies.ts'
import type { Attachment } from './attachments.ts'
import { fileGone, filePlaces, requireFileAt } from './file-paths.ts'

const leaseSeconds = 30

const saveRequest = v.strictObject({ target_folder_id: v.null() })
const leaseRequest = v.strictObject({ paths: v.pipe(v.array(textUpTo(2048)), v.minLength(1), v.maxLength(12)) })

export function fileRoutes(dependencies: MessengerRouteDependencies): Route[] {
  const reading = {
    ...signedIn(dependencies),
    // A download for a drag is streamed past the business requests, which add the trace headers.
    traced: false,
    params: v.object({ use: v.picklist(['content', 'preview', 'download']) }),
  }
  const leasing = { ...signedIn(dependencies, 'media_leases'), body: leaseRequest }
  return [
    ...filePlaces.map(place =>
      route(`GET ${place}/:use`, reading, async ({ caller, params, request }) => {
        const permitted = () => requireFileAt(dependencies, request.path, caller.accountId)
        const attachment = permitted()
        const reply =
          params.use === 'preview' ? preview(dependencies, attachment) : original(dependencies, attachment, params.use)
        // A preview can take seconds, in which the message may be recalled or the reader removed.
        return reply.finally(permitted)
      }),
    ),

    ...filePlaces.map(place =>
      writingRoute(`POST ${place}/save-to-drive`, { ...signedIn(dependencies), body: saveRequest }, call => {
        const { accountId } = call.caller
        const attachment = requireFileAt(dependencies, call.request.path, accountId)
        const { id, name } = dependencies.drive.uploads.saveFile(accountId, dependencies.attachments.read(attachment))
        return json({ node_id: id, file_name: name })
      }),
    ),

    route(`POST ${base}/media-leases`, leasing, ({ caller, body }) =>
      json({ items: body.paths.map(path => lease(dependencies, path, caller.accountId)) }),
    ),
  ]
}

async function original(
  { attachments }: MessengerRouteDependencies,
  attachment: Attachment,
  use: 'content' | 'download',
): Promise<WholeReply> {
  const name = encodeURIComponent(attachment.name).replaceAll(/['()*]/g, sign => `%${sign.charCodeAt(0).toString(16)}`)
  const headers = { 'content-disposition': `attachment; filename*=UTF-8''${name}`, 'x-content-type-options': 'nosniff' }
  // Clients read no more than 8 MiB of a reply that is typed as JSON.
  const type = use === 'download' ? 'application/octet-stream' : attachment.mediaType
  return content(type, await readFile(attachments.pathOf(attachment)), headers)
}

async function preview({ previews }: MessengerRouteDependencies, attachment: Attachment): Promise<WholeReply> {
  const made = await previews.find(attachment)
  if (!made) throw fileGone()
  return content(made.type, made.bytes)
}

function lease(dependencies: MessengerRouteDependencies, path: string, accountId: number) {
  try {
    const { sha256 } = requireFileAt(dependencies, path, accountId)
    return { path, allowed: true, lease_seconds: leaseSeconds, content_version: sha256 }
  } catch (error) {
    if (!(error instanceof HttpRefusal)) throw error
    return { path, allowed: false, lease_seconds: 0, content_version: null }
  }
}
