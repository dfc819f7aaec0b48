import { readFile } from 'node:fs/promises'

const pixelFormats = ['png', 'jpeg', 'webp', 'gif', 'tiff', 'heif']

/** The first frame or page, as a WebP that fits into a square. */
export async function drawPreview(file: string, edgePixels: number): Promise<Uint8Array> {
  // Loaded late: it would double the time that the services take to start.
  const { default: sharp } = await import('sharp')
  // Given a path, a drawing that is named like a picture could show the files beside it.
  const picture = sharp(await readFile(file), { failOn: 'error' })
  const { format, depth } = await picture.metadata()
  if (!pixelFormats.includes(format)) throw new Error(`It is ${format}, which is no picture of pixels`)
  // A microscope's camera often fills only 12 of 16 bits, which would come out nearly black.
  if (format === 'tiff' && depth !== 'uchar') picture.normalise({ lower: 0, upper: 100 })
  return picture
    .rotate()
    .resize(edgePixels, edgePixels, { fit: 'inside', withoutEnlargement: true })
    .webp({ quality: 90 })
    .toBuffer()
}
