/*
 * Checks a request to the share service and turns its path into the one to send. The binary part
 * is judged first, then route, form, key and body size together; a failure of either step throws,
 * so a returned path has passed both. The patterns have no place for a question mark, so a path
 * with a query is refused.
 */
import type { BusinessRequest } from '../../../common/account/index.ts'
import { invalidInput } from '../../../common/errors/index.ts'
import { matches } from '../../../lib/pure/records.ts'
import { MiB } from '../../../lib/pure/sizes.ts'
import { hasRoute, type Routes, under } from './path-patterns.ts'

const root = '/v1/collaboration/'
const snapshot = 'snapshots/snapshot_{hex32}'
const share = 'shares/delivery_{hex32}'
const forwardBatch = 'direct-forward-batches/forward_batch_{hex32}'
const libraryCopy = 'library-copies/library_copy_{hex32}'

/**
 * `{nest}` is optional and goes up to five numbers deep, each from 0 to 99:
 * `nested/3_0_12/content` fits after a share, `nested/03/content` doesn't.
 */
const shareRoutes: Routes = {
  GET: under(
    root,
    `${snapshot}(/direct-record|/library-objects)?`,
    `${share}/{nest}(publication|attachment-publication|content|files/artifact_{hex32})`,
    forwardBatch,
    libraryCopy,
  ),
  POST: under(
    root,
    'snapshots/(agent-text|agent-record|local-files|library-source|library-objects)',
    `${snapshot}/(revoke|direct-record/next|library-objects/next|local-files/(entry_{hex32}|finalize))`,
    'shares',
    `${share}/(publish|publish-attachment|revoke|library-copy)`,
    'research-groups/group_{hex32}/(forward-source|forward-batches)',
    'direct-conversations/direct_thread_{hex32}/(forward-source|forward-batches|snapshot)',
    `(${forwardBatch}|${libraryCopy})/(next|cancel)`,
  ),
}

const fileEntry = under(root, `${snapshot}/local-files/entry_{hex32}`)
const shareKey = /^vrd-share-[a-f0-9-]{36}(?:-[a-z]+-[0-9]+)?$/

/** The allow-list of the share service, which the window's own requests can't reach. Returns the path to send. */
export function sharingRequestPath({ method, path, key, binary, form, body }: BusinessRequest): string {
  // Bytes are required for a file entry and forbidden elsewhere. An empty file passes.
  const uploadFits =
    method === 'POST' && fileEntry.test(path)
      ? binary instanceof Uint8Array && binary.length <= 100 * MiB && body === undefined
      : binary === undefined
  if (!uploadFits) throw invalidInput('无效的分享文件上传。')
  // Counted in UTF-8 bytes of the JSON text, not characters: a Chinese character takes three.
  const bodyLimitBytes = path === `${root}snapshots/agent-record` ? 14 * MiB : 2 * MiB
  // Whatever isn't a GET needs a key of the share form; a GET needs to have no body.
  const isAllowed =
    hasRoute(shareRoutes, method, path) &&
    form === undefined &&
    (method === 'GET' ? body === undefined : matches(key, shareKey)) &&
    Buffer.byteLength(JSON.stringify(body) ?? '') <= bodyLimitBytes
  if (!isAllowed) throw invalidInput('无效的分享操作。')
  return `/api${path}`
}
