/*
 * Puts a right-to-left override (U+202E) into a file name and expects an underscore in its place
 * in the visible text.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { FileCard } from './file-card.tsx'

test("a colleague's file can't hide its extension by turning the writing direction", () => {
  const card = renderToStaticMarkup(<FileCard name={'a\u202efdp.exe'} onOpen={() => {}} />)
  expect(card).toContain('<span>a_fdp.exe</span>')
})
