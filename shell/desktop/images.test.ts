/*
 * Checks loading and scaling against pixels worked out by hand, four bytes each in the order blue,
 * green, red, alpha.
 */
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { images } from './images.ts'

const size = { width: 2, height: 1 }

test('a picture is read with blue first and its colours multiplied by the alpha', async () => {
  const path = join(await temporaryFolder(), 'picture.png')
  const background = { r: 255, g: 0, b: 0, alpha: 0.4 }
  await sharp({ create: { width: 30, height: 20, channels: 4, background } })
    .png()
    .toFile(path)
  // Alpha 0.4 is stored as 102, and red becomes 255 × 102 / 255 = 102, in the third place of each
  // pixel.
  expect(await images.load(path, size)).toEqual({
    width: 2,
    height: 1,
    pixels: Uint8Array.of(0, 0, 102, 102, 0, 0, 102, 102),
  })
})

test('what is missing or no picture gives nothing', async () => {
  expect(await images.load(join(await temporaryFolder(), 'missing.png'), size)).toBeUndefined()
  // This source file can be read, so here it is the decoding that fails.
  expect(await images.load(import.meta.filename, size)).toBeUndefined()
})

test('scaling mixes a colour with transparency without darkening it', async () => {
  // Opaque red beside full transparency: red and alpha both average 127.5, and equal values still
  // mean pure red.
  const pixels = Uint8Array.of(0, 0, 255, 255, 0, 0, 0, 0)
  const scaled = await images.resize({ width: 2, height: 1, pixels }, { width: 1, height: 1 })
  const [blue, green, red = 0, alpha = 0] = scaled.pixels
  expect(blue).toBe(0)
  expect(green).toBe(0)
  expect(Math.abs(alpha - 128)).toBeLessThan(3)
  expect(Math.abs(red - alpha)).toBeLessThan(3)
})
