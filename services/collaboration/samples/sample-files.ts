/*
 * Makes uploads out of formulas, in the shape that a user's own file would have. A picture is a
 * function from a pixel to a brightness, which the encoder calls for every pixel. Variation comes
 * from a seed passed through noise, so the same seed and size give the same picture.
 */
import type { UploadedFile } from '../../http/body.ts'
import { onePagePdf } from '../../pdf/one-page-pdf.ts'
import { cameraTiff, greyPng, type Shade, storedZip } from './file-formats.ts'

/**
 * Heights as fractions of the picture, counted from the top.
 */
const ladderBands = [0.12, 0.2, 0.3, 0.42, 0.56, 0.72, 0.86]
const laneCount = 8

/** A picture of a gel. Each seed gives other bands. */
export function gelPicture(name = '凝胶.png', seed = 1, [width, height] = [480, 320]): UploadedFile {
  const lanes = Array.from({ length: laneCount }, (_, lane) =>
    lane === 0 ? ladderBands : [noise(seed, lane) < 0.7 ? 0.5 : 0.74],
  )
  const brightnessAt: Shade = (x, y) => {
    // Half a lane stays free at either side. At 480 pixels a lane is 53.3 wide, so x = 0 gives
    // -0.5, whose floor finds no lane and leaves only the background.
    const across = (x / width) * (laneCount + 1) - 0.5
    // The eighth power keeps a lane evenly bright across its middle and drops steeply at its
    // edges.
    const inLane = Math.exp(-((((across % 1) - 0.5) / 0.36) ** 8))
    const bands = lanes[Math.floor(across)] ?? []
    return 0.08 + 0.85 * inLane * bands.reduce((sum, band) => sum + Math.exp(-(((y / height - band) / 0.014) ** 2)), 0)
  }
  return { name, type: 'image/png', bytes: greyPng(width, height, brightnessAt) }
}

export function cellPicture(name = '细胞.png', seed = 1): UploadedFile {
  return { name, type: 'image/png', bytes: greyPng(400, 400, cells(seed)) }
}

export function microscopeTiff(name = '显微图像.tif', seed = 1): UploadedFile {
  return { name, type: 'image/tiff', bytes: cameraTiff(480, 360, cells(seed)) }
}

export function pdf(name = '实验方案.pdf', lines = ['A made-up sample, not a real document.']): UploadedFile {
  return { name, type: 'application/pdf', bytes: onePagePdf(lines) }
}

export function zip(name = '数据.zip', files: Record<string, string> = { '说明.txt': '示例' }): UploadedFile {
  return { name, type: 'application/zip', bytes: storedZip(files) }
}

export function textFile(name: string, text: string, type = 'text/plain'): UploadedFile {
  return { name, type, bytes: Buffer.from(text) }
}

/** One glowing spot somewhere in each square of a grid. */
function cells(seed: number): Shade {
  const squarePixels = 40
  return (x, y) => {
    // A number for each square, unique while a row has fewer than 100 squares.
    const square = Math.floor(x / squarePixels) + 100 * Math.floor(y / squarePixels)
    // The spot's centre lies 10 to 30 pixels into its square, so its glow has nearly faded at the
    // border: 10 pixels away, exp(-((10 / 7) ** 4)) is about 0.016.
    const fromSpot = (at: number, axisSeed: number) => (at % squarePixels) - 10 - 20 * noise(axisSeed, square)
    const distance = Math.hypot(fromSpot(x, seed), fromSpot(y, seed + 0.5))
    return 0.04 + noise(seed + 0.25, square) * Math.exp(-((distance / 7) ** 4))
  }
}

/** Looks random from 0 to 1, and is the same at every start. */
function noise(seed: number, index: number): number {
  return Math.abs(Math.sin(seed * 78.233 + index * 12.9898) * 43758.5453) % 1
}
