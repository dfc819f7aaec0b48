import type { Bitmap } from '../../../shell/index.ts'

const red = { blue: 68, green: 68, red: 239, alpha: 255 }
const redPixel = [red.blue, red.green, red.red, red.alpha]

/** The disc that Windows lays over the task bar's icon, drawn large and with a soft edge so that it scales well. */
export function drawUnreadOverlay(): Bitmap {
  const size = 64
  const blank = { width: size, height: size, pixels: new Uint8Array(size * size * 4) }
  return paintRed(blank, (x, y) => Math.min(1, 22 - Math.hypot(x - 31.5, y - 31.5)))
}

/** The 24 px tray icon with a dot in its lower right corner. */
export function drawUnreadIcon(icon: Bitmap): Bitmap {
  return paintRed(icon, (x, y) => (Math.hypot(x + 0.5 - 19.5, y + 0.5 - 19.5) <= 4 ? 1 : 0))
}

function paintRed({ width, height, pixels: original }: Bitmap, coverageAt: (x: number, y: number) => number): Bitmap {
  const pixels = Uint8Array.from(original)
  for (let index = 0; index < width * height; index++) {
    const coverage = coverageAt(index % width, Math.floor(index / width))
    if (coverage <= 0) continue
    const pixel = redPixel.map(byte => Math.round(byte * coverage))
    pixels.set(pixel, index * 4)
  }
  return { width, height, pixels }
}
