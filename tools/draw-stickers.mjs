// Draws the stickers from their sources. The results are committed: messages name a sticker by the digest of its
// picture, and another version of the image library may write other bytes.

import { createHash } from 'node:crypto'
import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import sharp from 'sharp'

const sources = 'renderer/art/stickers'
const folder = 'renderer/collaboration/stickers'
const edgePixels = 512

const digests = {}
for (const source of readdirSync(sources).sort()) {
  const file = `${source.split('.').at(-2)}.webp`
  const bytes = await sharp(join(sources, source)).resize(edgePixels, edgePixels).webp({ lossless: true }).toBuffer()
  writeFileSync(join(folder, 'pictures', file), bytes)
  digests[file] = { sha256: createHash('sha256').update(bytes).digest('hex'), size_bytes: bytes.length }
}
writeFileSync(join(folder, 'digests.json'), `${JSON.stringify(digests, null, 2)}\n`)
