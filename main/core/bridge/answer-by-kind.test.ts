/*
 * Tests that a request is routed by its `kind`, at run time and in the types. A small table of two
 * kinds serves the run-time cases, and a real channel serves the type checks.
 */
import { expect, expectTypeOf, test } from 'vitest'
import type { AttachmentReference } from '../../../common/drafts/index.ts'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { answerByKind, type KindHandlers } from './answer-by-kind.ts'
import type { Handler } from './channel-types.ts'

/**
 * One handler answers directly and one through a promise, as the table allows both.
 */
const handlers: KindHandlers<{ count: number; echo: string }> = {
  count: () => 3,
  echo: async ({ text }) => String(text),
}
const answer = (payload: unknown) => answerByKind(payload, handlers, () => new Error('No such kind'))

test('a request reaches the handler of its kind', async () => {
  expect(await answer({ kind: 'count' })).toBe(3)
  expect(await answer({ kind: 'echo', text: 'ATGC' })).toBe('ATGC')
})

// `['count']` would turn into the key `count` if it were used as one, so the kind must be a
// string. `constructor` and `__proto__` are inherited by the table, and only its own keys count.
test.each([null, 'count', {}, { kind: 'other' }, { kind: ['count'] }, { kind: 'constructor' }, { kind: '__proto__' }])(
  '%j has no kind that is handled',
  payload => expect(answer(payload)).rejects.toThrow('No such kind'),
)

test('the compiler holds both sides to the result of each kind, and a handler to checking its payload', async () => {
  // @ts-expect-error The table can't be passed by.
  const _bare: Handler<'vrd:business-draft'> = () => null
  // @ts-expect-error Nor can it be another channel's.
  const _foreign: Handler<'vrd:business-draft'> = answer
  // @ts-expect-error The payload isn't known to be text.
  const _trusting: Handler<'vrd:copy-text'> = (_text: string) => null
  // @ts-expect-error That is the result of another kind.
  new FakeDesktop().answerKinds('vrd:business-draft', { 'stage-file': () => null })

  const fake = new FakeDesktop().answerKinds('vrd:business-draft', {
    'stage-file': ({ value }) => ({ __vrdFileRef: value.name }),
  })
  const value = { name: 'a.fasta', type: '', bytes: new Uint8Array(1) }
  const staged = await fake.desktop.businessDraft({ kind: 'stage-file', key: 'direct-1', value, revision: 1 })

  if (staged.ok) expectTypeOf(staged.value).toEqualTypeOf<AttachmentReference>()
  expect(staged).toEqual({ ok: true, value: { __vrdFileRef: 'a.fasta' } })
})
