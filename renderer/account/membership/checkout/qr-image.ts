import { renderSVG } from 'uqr'

const widthPx = 240
const quietModules = 2

/** A data URL. Throws for a text that is too long for a QR code. */
export function qrImageOf(text: string): string {
  const svg = renderSVG(text, { border: quietModules, ecc: 'M' })
  const sized = svg.replace('<svg', `<svg width="${widthPx}" height="${widthPx}" shape-rendering="crispEdges"`)
  return `data:image/svg+xml,${encodeURIComponent(sized)}`
}
