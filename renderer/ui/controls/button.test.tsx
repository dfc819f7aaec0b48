/*
 * Renders buttons to static markup and checks the variant derived from class names and the
 * attributes of the loading state. No DOM is needed, so clicks and focus stay untested here.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { Button } from './button.tsx'

// A word counts as a whole name or after a hyphen, so `share-primary` matches and `nonprimary`
// doesn't. Primary is looked for before danger, and both before `subtle`.
test.each([
  ['', 'secondary'],
  ['vrd-button', 'secondary'],
  ['vrd-button wide', 'secondary'],
  ['vrd-button primary', 'primary'],
  ['vrd-danger share-primary', 'primary'],
  ['vrd-button subtle delete-danger', 'danger'],
  ['vrd-button subtle', 'ghost'],
  ['vrd-notice-close', 'ghost'],
  ['nonprimary', 'ghost'],
])('the classes "%s" make a %s button', (className, variant) => {
  // @ts-expect-error: our own callers have to name the variant.
  expect(renderToStaticMarkup(<Button className={className} />)).toContain(`data-variant="${variant}"`)
})

test('a loading button is disabled and busy, with the spinner before its label', () => {
  const markup = renderToStaticMarkup(
    <Button loading disabled={false}>
      保存
    </Button>,
  )
  // `disabled={false}` is passed on purpose: loading has to win over it.
  expect(markup).toMatch(
    /^<button type="button".* aria-busy="true" disabled=""><span class="vrd-ui-button-spinner".*保存/,
  )
})
