/**
 * Copies the topmost image under the point, even one that other elements cover, as a PNG; one
 * without a natural width yields false.
 */
export async function copyImageAt(x: number, y: number): Promise<boolean> {
  const image = document.elementsFromPoint(x, y).find(element => element instanceof HTMLImageElement)
  if (!image?.naturalWidth) return false
  const canvas = new OffscreenCanvas(image.naturalWidth, image.naturalHeight)
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height)
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': await canvas.convertToBlob() })])
  return true
}
