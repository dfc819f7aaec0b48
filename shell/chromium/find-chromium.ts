import { existsSync, statSync } from 'node:fs'
import { delimiter, isAbsolute, join } from 'node:path'

const oldestVersion = 150
const advice = `Install Chromium or Google Chrome ${oldestVersion} or newer.`

/** `places` are paths, and names to look for along `searchPath`. */
export function findChromium(places: readonly string[], searchPath = ''): string {
  const folders = searchPath.split(delimiter).filter(isAbsolute)
  const found = places
    .flatMap(place => (isAbsolute(place) ? [place] : folders.map(folder => join(folder, place))))
    .find(path => existsSync(path) && statSync(path).isFile())
  if (!found) throw new Error(`No browser was found (tried ${places.join(', ')}). ${advice}`)
  return found
}

/** `product` is what the browser calls itself, such as `Chrome/156.0.1.2`. */
export function checkVersion(product: string): void {
  const version = Number(product.match(/\/(\d+)/)?.[1])
  if (!(version >= oldestVersion)) throw new Error(`${product} is too old. ${advice}`)
}
