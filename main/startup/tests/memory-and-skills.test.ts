/*
 * Checks two parts of the agent's surroundings through the window's channels: the long-term memory
 * with its setting, and the skills found in a project. Both guard against stale callers. Memory
 * requests carry the account's revision, and skill requests carry the project, the session and,
 * for details, the generation of the list they came from.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { SkillsSnapshot } from '../../../common/agent/index.ts'
import { newId } from '../../../lib/pure/clock.ts'
import { MemoryControl } from '../../agent/index.ts'
import { aWorkbench } from './workbench/workbench.fixture.ts'

test('the memory is cleared only with consent, and a setting is saved even when it can’t follow', async () => {
  const { ask, shell, revision: accountRevision } = await aWorkbench()
  // One action id serves for the refused, the cancelled and the confirmed request, so an attempt
  // that came to nothing doesn't use it up.
  const reset = { operation: 'reset', accountRevision, clientActionId: newId() } as const
  expect(await ask('vrd:memory')).toMatchObject({ value: { accountRevision, enabled: true, pending: false } })
  expect(await ask('vrd:memory', { ...reset, accountRevision: -1 })).toMatchObject({ code: 'INVALID_INPUT' })
  // Answers are button positions here: 0 cancels and 1 consents.
  shell.dialogs.messageBoxes.answer(0)
  expect(await ask('vrd:memory', reset)).toMatchObject({ code: 'CANCELLED' })
  shell.dialogs.messageBoxes.answer(1)
  expect(await ask('vrd:memory', reset)).toMatchObject({ value: { ready: false, pending: false } })

  // Fails a single status call, so that the settings request meets the error and the memory
  // request after it gets a real answer.
  vi.spyOn(MemoryControl.prototype, 'status').mockRejectedValueOnce(new Error('out of reach'))
  const saved = await ask('vrd:app-settings', { accountRevision, revision: 0, patch: { longTermMemoryEnabled: false } })
  // The answer is a value with a warning, not an error, because the setting itself has been stored
  // by then.
  expect(saved).toMatchObject({ value: { warning: '设置已保存，长期记忆服务暂未完成同步。' } })
  expect(await ask('vrd:memory')).toMatchObject({ value: { enabled: false } })
})

test('a project’s skill is listed and read, and the page hears when it changes', async () => {
  const { ask, shell, view, project, projectId } = await aWorkbench()
  const folder = join(project, '.virelo/skills/qpcr')
  const text = '---\nname: qpcr\ndescription: Analyse Ct values\n---\n# Steps\n'
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'SKILL.md'), text)
  const scope = { projectId, sessionId: (await view()).sessionId ?? '' }
  expect(await ask('vrd:skills', { kind: 'list' })).toMatchObject({ code: 'SKILL_CONTEXT_STALE' })
  // The scope is right this time; the additional 'cwd' alone makes the request fail.
  expect(await shell.messages.invoke('vrd:skills', { kind: 'list', ...scope, cwd: '/' })).toMatchObject({ ok: false })

  const { value } = (await ask('vrd:skills', { kind: 'list', ...scope })) as { value: SkillsSnapshot }
  const id = value.skills.find(({ metadata }) => metadata.name === 'qpcr')?.id ?? ''
  // The generation stays that of the first list, so the second call, after the file has changed,
  // asks with an outdated one.
  const open = () => ask('vrd:skills', { kind: 'detail', ...scope, id, generation: value.generation })
  expect(await open()).toMatchObject({ value: { markdown: text, truncated: false } })

  await writeFile(join(folder, 'SKILL.md'), text.replace('Ct', 'Cq'))
  // The change is noticed some time after the write, so the push is polled for before the old
  // generation is tried again.
  await expect.poll(() => shell.messages.pushes.map(({ channel }) => channel)).toContain('vrd:skills-changed')
  expect(await open()).toMatchObject({ code: 'SKILL_SNAPSHOT_STALE' })
})
