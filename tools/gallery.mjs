// npm run gallery: every component of the kit in every state, in a browser, redrawn on save.

import { prepare } from './setup/prepare.mjs'

await prepare({ targets: [] })
const { createServer } = await import('vite')
const { pageConfig } = await import('./build/renderer.mjs')

const server = await createServer({ ...(await pageConfig('tests/gallery', 'out/gallery')), server: { open: true } })
await server.listen()
console.log(`The gallery is at ${server.resolvedUrls.local[0]}`)
