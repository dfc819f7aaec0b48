/*
 * Renders a message with an empty composition to static markup. Without a body the fallback
 * sentence must appear; with one, that text must fill its element exactly, hence the `>` and `<`
 * around it.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { aMessage } from '../../../common/collaboration/records.fixture.ts'
import { ComposedMessageBody } from './composed-message-body.tsx'

test('a message of which no part could be read says so, or has its plain text', () => {
  const shown = (body: string | null) => {
    const message = aMessage(1, { body, composition: { parts: [] } })
    return renderToStaticMarkup(<ComposedMessageBody message={message} onOpen={() => {}} />)
  }
  expect(shown(null)).toContain('该类消息暂时不支持显示。')
  expect(shown('投票：周五还是周六？')).toContain('>投票：周五还是周六？<')
})
