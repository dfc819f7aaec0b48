import { createReadStream } from 'node:fs'
import { realpath, stat } from 'node:fs/promises'
import { extname, resolve } from 'node:path'
import { isInside } from '../../../lib/files/walk-inside.ts'
import type { PageRequest, PageResponse, Pages } from '../../../shell/index.ts'
import { appHost } from './app-address.ts'

const contentTypes = new Map([
  ['.html', 'text/html; charset=utf-8'],
  ['.js', 'text/javascript; charset=utf-8'],
  ['.mjs', 'text/javascript; charset=utf-8'],
  ['.css', 'text/css; charset=utf-8'],
  ['.json', 'application/json'],
  ['.wasm', 'application/wasm'],
  ['.svg', 'image/svg+xml'],
  ['.png', 'image/png'],
  ['.webp', 'image/webp'],
  ['.woff2', 'font/woff2'],
])

const forbidden: PageResponse = { status: 403, body: 'Forbidden' }
const notFound: PageResponse = { status: 404, body: 'Not found' }

/** Serves the window the files of one folder, and none outside it, wherever a link in it points. */
export async function registerAppProtocol(pages: Pages, folder: string): Promise<void> {
  const root = await realpath(folder)
  pages.serve(request => findPage(root, request).catch(() => notFound))
}

async function findPage(root: string, request: PageRequest): Promise<PageResponse> {
  const url = new URL(request.url)
  if (request.method !== 'GET' || url.host !== appHost) return forbidden
  const path = await realpath(resolve(root, `.${decodeURIComponent(url.pathname)}`))
  if (!isInside(root, path)) return forbidden
  if (!(await stat(path)).isFile()) return notFound
  return {
    status: 200,
    type: contentTypes.get(extname(path)) ?? 'application/octet-stream',
    body: createReadStream(path),
  }
}
