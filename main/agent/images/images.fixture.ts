/**
 * Builds test pictures: the PNG signature with optional text after it, its data URL, and a
 * finished capture item carrying it.
 */
export const aPng = (content = '') => Buffer.from(`\x89PNG\r\n\x1a\n${content}`, 'latin1')

export const pngUrlOf = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`

export const aBrowserCapture = (id: string, bytes: Buffer) => ({
  id,
  type: 'dynamicToolCall',
  status: 'completed',
  tool: 'browser_capture',
  success: true,
  arguments: { show: true },
  contentItems: [{ type: 'inputImage', imageUrl: pngUrlOf(bytes) }],
})
