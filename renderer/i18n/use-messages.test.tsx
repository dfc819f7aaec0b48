import { prerender } from 'react-dom/static'
import { expect, test } from 'vitest'
import { useMessages } from './index.ts'

function MemberCount() {
  const { translate } = useMessages('collaboration')
  return `${translate('group.memberCount', { count: 3 })} · ${translate('shell:tier.free')}`
}

test('a view waits for a namespace outside the first script, and never shows its keys', async () => {
  const { prelude } = await prerender(<MemberCount />)
  expect(await new Response(prelude).text()).toBe('3 位成员 · 免费版')
})
