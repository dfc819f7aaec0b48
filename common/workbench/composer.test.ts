/*
 * Checks that a draft survives the trip to a queued document and back, line breaks included, and
 * that empty text adds no text part.
 */
import { expect, test } from 'vitest'
import { documentToDraft, draftToDocument } from './composer.ts'

const attachments = [{ id: 'a', name: 'counts.csv', size: 3, kind: 'file' as const }]

test.each([
  ['看看\n这个', ['attachment', 'text']],
  ['', ['attachment']],
])('the draft %j comes back from its queued document', (text, partTypes) => {
  const document = draftToDocument({ text, attachments }, 'id')

  expect(document.parts.map(({ type }) => type)).toEqual(partTypes)
  expect(documentToDraft(document)).toEqual({ text, attachments })
})
