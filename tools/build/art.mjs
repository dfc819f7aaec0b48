import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import sharp from 'sharp'

export const artSources = 'renderer/art'

/** Each picture with its source and its width. The height follows from the source. */
function pictures() {
  const namesIn = folder => readdirSync(join(artSources, folder)).map(file => basename(file, '.svg'))
  return [
    ['brand/app-icon.png', 'app-icon', 256],
    ['brand/virelo-logo.png', 'logo', 256],
    ['brand/pim.png', 'pim', 320],
    // Two, since a picture takes the memory of all its pixels, however small it is shown.
    ['login_background.png', 'sign-in-background', 1280],
    ['login_background-wide.png', 'sign-in-background', 1920],
    ...namesIn('companions').map(id => [`companions/${id}.webp`, `companions/${id}`, 256]),
    ...namesIn('templates').map(id => [
      `home-preview/${id}.png`,
      `templates/${id}`,
      id.startsWith('wfm-') ? 1440 : 720,
    ]),
  ]
}

/** Draws the window's pictures, laid out as the window asks for them. */
export async function drawArt(outDir) {
  rmSync(outDir, { recursive: true, force: true })
  await Promise.all(
    pictures().map(([path, source, width]) => {
      const file = join(outDir, path)
      mkdirSync(dirname(file), { recursive: true })
      // Resizing a vector source draws it at that size, so nothing is blurred.
      const picture = sharp(join(artSources, `${source}.svg`)).resize({ width })
      return (path.endsWith('.webp') ? picture.webp({ lossless: true }) : picture).toFile(file)
    }),
  )
}
