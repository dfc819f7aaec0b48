/// <reference path="../shell/page-scripts.d.ts" />

import { expect, test, vi } from 'vitest'
import type { GuestRules } from '../shell/index.ts'
import { TestGuests } from '../shell/tests/guests/guests.fixture.ts'
import { TestWeb } from '../shell/tests/guests/web.fixture.ts'
import { sharedShell } from '../shell/tests/running-shell.fixture.ts'
import preload from './guest.ts?script'

const guests = new TestGuests(sharedShell())
const web = new TestWeb()

/**
 * The longest text that a dialog passes on. Messages and defaults of 5000 and 4001 characters are
 * both cut to this.
 */
const long = 'x'.repeat(4000)

// The last case names a kind that is not known: no dialog opens, so there is no question and the
// result is `null`.
test.each([
  ['alert()', true, ['alert', '', ''], undefined],
  ['alert(null)', true, ['alert', '', ''], undefined],
  ['confirm(53)', true, ['confirm', '53', ''], true],
  ["confirm('Sure?')", false, ['confirm', 'Sure?', ''], false],
  ["prompt('x'.repeat(5000), 'x'.repeat(4001))", true, ['prompt', long, long], 'Ada'],
  ["prompt('Name?')", false, ['prompt', 'Name?', ''], null],
  ["__vrdWebsiteDialog('prompt', 'Name?', 'Bea')", true, ['prompt', 'Name?', 'Bea'], 'Ada'],
  ["__vrdWebsiteDialog('print', 'Now')", true, undefined, null],
])('%s blocks until the application has answered (%s)', async (call, accepted, question, result) => {
  const answerDialog = vi.fn<NonNullable<GuestRules['answerDialog']>>(async () => ({ accepted, value: 'Ada' }))
  // The call sits in an inline script, so the title is set only once the dialog has been answered.
  // `JSON.stringify` leaves out an undefined `result`, which keeps the `undefined` of `alert`
  // apart from the `null` of a refused prompt.
  const url = web.page(`<script>document.title = JSON.stringify({ result: ${call} })</script>`)

  const guest = await guests.open(url, { preload, answerDialog })

  const asked = answerDialog.mock.lastCall?.[0]
  expect(asked && [asked.kind, asked.message, asked.defaultValue]).toEqual(question)
  expect(JSON.parse(guest.state.title).result).toBe(result)
})
