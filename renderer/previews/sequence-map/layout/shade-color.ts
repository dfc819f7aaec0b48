/**
 * Reads a hexadecimal or rgb colour into channels from 0 to 255 and an optional alpha from 0 to 1,
 * blends it with another, and writes the result as text. Both forms meet in this one shape, so the
 * blending doesn't depend on how either colour was written.
 */
interface Color {
  channels: number[]
  alpha?: number
}

const black: Color = { channels: [0, 0, 0] }
const white: Color = { channels: [255, 255, 255] }

/**
 * The longest hexadecimal form, #rrggbbaa, has 9 characters, and the shortest rgb form,
 * rgb(0,0,0), has 10.
 */
const isRgbForm = (text: string) => text.length > 9
const toThreeDecimals = (value: number) => Math.round(value * 1000) / 1000

/**
 * Blends a colour toward `target`, or without one toward black (a negative amount) or white. The target "c" is none
 * either, but turns the hexadecimal form into the rgb form and back. Returns nothing for what it can't read.
 */
export function shadeColor(amount: number, color: string, target?: string, linear = false): string | undefined {
  // Written as a negation so that NaN is turned away too.
  if (!(Math.abs(amount) <= 1)) return undefined
  const from = readColor(color)
  const to = target && target !== 'c' ? readColor(target) : amount < 0 ? black : white
  if (!from || !to) return undefined

  const blended = blend(from, to, Math.abs(amount), linear)
  const inRgbForm = target === 'c' ? !isRgbForm(color) : isRgbForm(target || color)
  return inRgbForm ? writeRgb(blended) : writeHex(blended)
}

function blend(from: Color, to: Color, share: number, linear: boolean): Color {
  const mix = (a: number, b: number) => (1 - share) * a + share * b
  const channels = from.channels.map((a, index) => {
    const b = to.channels[index] ?? a
    // By default the squares are mixed: 255 halfway to black gives 180, where the linear mix gives
    // 128.
    return Math.round(linear ? mix(a, b) : Math.sqrt(mix(a ** 2, b ** 2)))
  })
  // If only one colour has an alpha, the result takes it unchanged, whatever the share.
  const alpha = from.alpha === undefined ? to.alpha : mix(from.alpha, to.alpha ?? from.alpha)
  return { channels, alpha }
}

function readColor(text: string): Color | undefined {
  return isRgbForm(text) ? readRgb(text) : readHex(text)
}

function readRgb(text: string): Color | undefined {
  const parts = /^rgba?\((.*)\)$/.exec(text)?.[1]?.split(',').map(Number) ?? []
  if (parts.length < 3 || parts.length > 4 || parts.some(Number.isNaN)) return undefined
  return { channels: parts.slice(0, 3), alpha: parts[3] }
}

function readHex(text: string): Color | undefined {
  if (!/^#([\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(text)) return undefined
  // Short forms have each digit doubled, so #abc is read as aabbcc.
  const digits = text.length > 5 ? text.slice(1) : text.slice(1).replace(/./g, '$&$&')
  const bytes = Array.from(digits.matchAll(/../g), ([pair]) => Number.parseInt(pair, 16))
  return { channels: bytes.slice(0, 3), alpha: bytes[3] === undefined ? undefined : toThreeDecimals(bytes[3] / 255) }
}

function writeRgb({ channels, alpha }: Color): string {
  return alpha === undefined ? `rgb(${channels.join()})` : `rgba(${channels.join()},${toThreeDecimals(alpha)})`
}

function writeHex({ channels, alpha }: Color): string {
  // Three decimals are enough to restore the byte: 128 is read as 0.502, and 0.502 * 255 rounds to
  // 128 again.
  const bytes = alpha === undefined ? channels : [...channels, Math.round(alpha * 255)]
  return `#${bytes.map(byte => byte.toString(16).padStart(2, '0')).join('')}`
}
