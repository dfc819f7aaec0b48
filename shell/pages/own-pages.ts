import { readFile } from 'node:fs/promises'
import type { PageResponse } from '../interface/pages.ts'
import type { ShellOptions } from '../interface/shell.ts'
import { manifest } from './manifest.ts'
import type { PageServer } from './page-server.ts'

const iconPath = '/.shell/icon'
/** An empty page, which the shell's script fills. */
export const dialogPath = '/.shell/dialog'

/** What Chromium and the shell's own windows need, whatever the application serves. */
export function serveOwnPages(server: PageServer, options: ShellOptions): void {
  const iconType = options.icon.endsWith('.svg') ? 'image/svg+xml' : 'image/png'
  const found = (type: string, body: PageResponse['body']) => ({ status: 200, type, body })

  server.serveOwn('/.well-known/manifest.webmanifest', () =>
    found('application/manifest+json', JSON.stringify(manifest(options, { src: iconPath, type: iconType }))),
  )
  server.serveOwn(iconPath, async () => found(iconType, await readFile(options.icon)))
  server.serveOwn(dialogPath, () => found('text/html; charset=utf-8', '<!doctype html><html lang="zh-CN"><body>'))
}
