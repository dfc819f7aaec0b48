/*
 * Checks label and file name together, since both must agree on which versions count.
 */
import { expect, test } from 'vitest'
import { imageVersionFileName, imageVersionLabel } from './image-version.ts'

// Versions 0 and 1.5 leave the name bare, and the leading dot of `.bashrc` starts no extension.
test.each([
  ['plot.png', 3, 'plot.png · v3', 'plot_v3.png'],
  ['.bashrc', 2, '.bashrc · v2', '.bashrc_v2'],
  ['README', 2, 'README · v2', 'README_v2'],
  ['plot.png', 0, 'plot.png', 'plot.png'],
  ['plot.png', 1.5, 'plot.png', 'plot.png'],
])('%s in version %d is shown as %s and saved as %s', (name, imageVersion, label, fileName) => {
  const image = { name, imageVersion }
  expect(imageVersionLabel(image)).toEqual(label)
  expect(imageVersionFileName(image)).toEqual(fileName)
})
