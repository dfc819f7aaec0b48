/**
 * Builds a base64 data URL from just the bytes the view covers, not the whole buffer beneath it.
 */
export function dataUrlOf(mediaType: string, { buffer, byteOffset, byteLength }: Uint8Array): string {
  return `data:${mediaType};base64,${Buffer.from(buffer, byteOffset, byteLength).toString('base64')}`
}
