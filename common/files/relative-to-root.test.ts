import { expect, test } from 'vitest'
import { projectPathOf } from './relative-to-root.ts'

test.each([
  ['/data/rna/results/a.csv', '/data/rna/', 'results/a.csv'],
  ['results/a.csv', '/data/rna', 'results/a.csv'],
  ['C:\\Proj\\Src\\a.txt', 'c:\\proj', 'Src/a.txt'],
  ['\\\\NAS\\lab\\a.txt', '\\\\nas\\lab', 'a.txt'],
  ['/data/RNA/a.csv', '/data/rna', undefined],
  ['/data/rna-2/a.csv', '/data/rna', undefined],
  ['/data/rna/../secret', '/data/rna', undefined],
  ['..\\x.txt', 'c:\\proj', undefined],
  ['D:\\x.txt', 'c:\\proj', undefined],
])('%s in %s is %s', (path, root, expected) => {
  expect(projectPathOf(path, root)).toBe(expected)
})
