import { HttpRefusal } from '../http/http-refusal.ts'

export interface Picture {
  type: string
  bytes: Uint8Array
}

const signatures = new Map([
  ['image/png', /^\x89PNG\r\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8[79]a/],
  ['image/webp', /^RIFF.{4}WEBP/s],
])
const signatureBytes = 12

export const pictureTypes = [...signatures.keys()]

export function requireTrueType({ type, bytes }: Picture): void {
  const start = Buffer.from(bytes.subarray(0, signatureBytes)).toString('latin1')
  if (!signatures.get(type)?.test(start)) throw unreadable()
}

/** Draws a picture, or the file of one, as a square. */
export async function drawSquare(source: Uint8Array | string, edge: number): Promise<Picture> {
  // Loaded late: it would double the time that the services take to start.
  const { default: sharp } = await import('sharp')
  try {
    return { type: 'image/webp', bytes: await sharp(source).resize(edge, edge).webp().toBuffer() }
  } catch (error) {
    throw typeof source === 'string' ? error : unreadable()
  }
}

function unreadable(): HttpRefusal {
  return new HttpRefusal(422, 'AVATAR_FORMAT_INVALID', '图片无法识别，请换一张试试。')
}
