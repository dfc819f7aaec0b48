/*
 * Checks that a damaged key file costs no more than the answers sealed with it: opening again
 * makes a key that seals and unseals as usual.
 */
import { truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import type { Entry } from '../model/conversation.ts'
import { SecretAnswers, secretsFolder } from './secret-answers.ts'

// Seven bytes are not the 32 a key must have, so the second open treats the file as no key and
// replaces it.
test('a key that was cut short makes way for a new one, and only what it had sealed is lost', async () => {
  const home = await temporaryFolder()
  const answer: Entry = { type: 'result', callId: 'c1', parts: [{ type: 'text', text: 'open-sesame' }], secret: true }
  const old = SecretAnswers.open(home).entryToText(answer)
  truncateSync(join(secretsFolder(home), 'answers.key'), 7)

  const secrets = SecretAnswers.open(home)
  expect(secrets.entryFromText(old)).toMatchObject({ parts: [{ text: expect.stringContaining('no longer') }] })
  expect(secrets.entryFromText(secrets.entryToText(answer))).toEqual(answer)
})
