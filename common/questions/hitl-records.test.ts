/*
 * Checks which of two records with the same key survives a merge, and that secret answers are
 * blanked only in the copy. The merge cases compare by object identity, since two records can look
 * alike and still come from different views.
 */
import { expect, test } from 'vitest'
import { type HitlStatus, mergeHitlRecords } from './hitl-records.ts'
import { aHitlRecord, aQuestion } from './questions.fixture.ts'
import { maskSecretHitlAnswers } from './secret-answers.ts'

// A higher revision wins, and on a tie the later view does. Being settled outranks both:
// `cancelled` at 2 stays although `interrupted` arrives at 3, while `interrupted` at 2 isn't
// settled and gives way to 3.
test.each<[HitlStatus, number, HitlStatus, number, 'previous' | 'next']>([
  ['waiting_manual', 1, 'submitting', 2, 'next'],
  ['waiting_manual', 1, 'waiting_manual', 1, 'next'],
  ['submitting', 2, 'waiting_manual', 1, 'previous'],
  ['answered', 2, 'uncertain', 2, 'previous'],
  ['cancelled', 2, 'interrupted', 3, 'previous'],
  ['interrupted', 2, 'waiting_manual', 3, 'next'],
])(
  'of %s at revision %i and then %s at %i, the %s record stays',
  (status, revision, nextStatus, nextRevision, stays) => {
    const records = {
      previous: aHitlRecord({ status, revision }),
      next: aHitlRecord({ status: nextStatus, revision: nextRevision }),
    }
    expect(mergeHitlRecords({ key: records.previous }, { key: records.next }).key).toBe(records[stays])
  },
)

test('a question that a later view lacks is kept', () => {
  const old = aHitlRecord()
  const fresh = aHitlRecord({ callId: 'other' })
  expect(mergeHitlRecords({ old }, { fresh })).toEqual({ old, fresh })
  expect(mergeHitlRecords({ old }, undefined)).toEqual({ old })
})

test('secret answers are blank in the copy and stay in the original', () => {
  const questions = [aQuestion(), aQuestion({ id: 'token', secret: true })]
  const record = aHitlRecord({ input: { purpose: 'information', questions }, answers: ['TPM', 'hunter2'] })

  expect(maskSecretHitlAnswers({ answers: {}, hitl: { record } })?.hitl.record.answers).toEqual(['TPM', ''])
  expect(record.answers).toEqual(['TPM', 'hunter2'])
})
