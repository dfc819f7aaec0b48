/*
 * Checks how a stored model id becomes a label and an availability flag, and how the catalogue
 * store settles overlapping and failed loads. Each row of the table overrides an idle default
 * state, while the store test decides by hand when and in which order the desktop replies.
 */
import { expect, test } from 'vitest'
import { FakeDesktop } from '../../../tests/support/window/fake-desktop.ts'
import { describeModelChoice, ModelCatalogStore } from './model-choice.ts'

const catalog = { models: [{ id: 'quick', label: '快速' }], defaultModel: 'quick' }

test.each([
  ['no choice', undefined, false, { catalog }, '快速', false],
  ['no choice in a setting', undefined, true, { catalog }, '跟随系统默认', false],
  ['nothing known', undefined, false, {}, '选择模型', false],
  ['a model while the list loads', 'vrd-default', false, {}, 'DeepSeek-Flash', false],
  ['a model that the list lacks', 'vrd-default', false, { catalog }, 'DeepSeek-Flash', true],
  ['a model that only an outdated list lacks', 'gone', false, { catalog, failed: true }, 'gone', false],
])('%s', (_case, value, defaultOption, state, label, unavailable) => {
  const choice = describeModelChoice(value, defaultOption, { loading: false, failed: false, ...state })
  expect(choice).toMatchObject({ label, unavailable })
})

test('only the newest load counts, and a failure keeps the list', async () => {
  const fake = new FakeDesktop()
  const calls = fake.hold('vrd:model-catalog')
  const store = new ModelCatalogStore(fake.desktop)
  // Both loads start before either has a reply. The newer is then answered first and the older
  // last, with an empty list that must be dropped.
  const loads = [store.load(), store.load()]
  calls[1]?.resolve(catalog)
  calls[0]?.resolve({ models: [], defaultModel: null })
  await Promise.all(loads)
  // From here a load fails, which must keep the catalogue and set `failed`.
  fake.disconnect('vrd:model-catalog')
  await store.load()
  expect(store.state).toEqual({ catalog, loading: false, failed: true })
})
