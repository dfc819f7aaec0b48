/*
 * Draws a view to a string in one pass, in which no effect runs, so the texts must be there during
 * that first render.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { useMessages } from './index.ts'

function MemberCount() {
  const { translate } = useMessages('collaboration')
  return `${translate('group.memberCount', { count: 3 })} · ${translate('shell:tier.free')}`
}

test('a view has its texts when it is first drawn', () => {
  expect(renderToStaticMarkup(<MemberCount />)).toBe('3 位成员 · 免费版')
})
