/*
 * Checks which question sets are refused, with which code, and how the short form is filled in.
 * The table passes full sets only, so the short form stays switched off there.
 */
import { expect, test } from 'vitest'
import { aQuestion } from '../../../common/questions/questions.fixture.ts'
import { validateHitlQuestions } from './validate-questions.ts'

const aSet = (...questions: unknown[]) => ({ purpose: 'decision', questions })
const withOptions = (...options: object[]) => aSet({ ...aQuestion(), options })

// The 50,000-character title also breaks the limit for titles, but the size of the whole set is
// checked first, which decides the code.
test.each([
  ['HITL_INVALID_QUESTIONS', aSet()],
  ['HITL_INVALID_QUESTIONS', aSet(aQuestion({ title: 'x'.repeat(50_000) }))],
  ['HITL_INVALID_PURPOSE', { questions: [{ title: '哪组？' }] }],
  ['HITL_INVALID_PURPOSE', { ...aSet(aQuestion()), note: '' }],
  ['HITL_INVALID_QUESTION', aSet(aQuestion(), aQuestion())],
  ['HITL_INVALID_QUESTION', aSet(aQuestion({ title: ' ' }))],
  ['HITL_INVALID_QUESTION', withOptions({ id: 'tpm', label: 'TPM' })],
  ['HITL_INVALID_OPTION', withOptions({ id: 'tpm', label: 'TPM' }, { id: 'other', label: 'TPM' })],
  ['HITL_INVALID_RECOMMENDATION', aSet(aQuestion({ recommendedOptionId: 'none' }))],
])('%s (%#)', (code, input) => {
  expect(() => validateHitlQuestions(input)).toThrow(new Error(code))
})

test('the short form gets ids, a recommendation and at least two options', () => {
  // The unknown `hint` is dropped, not refused, because the conversion reads only the title, the
  // options and the secret flag.
  const short = {
    questions: [
      { title: '哪组？', options: ['对照'], hint: 'x' },
      { title: '口令？', secret: true },
    ],
  }
  // Fills up a question that would otherwise have a single option.
  const other = { id: 'other', label: '另行说明' }
  expect(validateHitlQuestions(short, true)).toEqual({
    purpose: 'information',
    questions: [
      { id: '0', title: '哪组？', options: [{ id: '0', label: '对照' }, other], recommendedOptionId: '0' },
      {
        id: '1',
        title: '口令？',
        options: [{ id: 'wait', label: '等待我补充' }, other],
        recommendedOptionId: 'wait',
        secret: true,
      },
    ],
  })
})
