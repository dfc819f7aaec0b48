/*
 * Checks the wording of the update panel and the order in which the SignInUpdateStore trusts its
 * sources. The table feeds states straight to describeSignInUpdate, without a store. The last test
 * runs a store on a fake desktop and mixes pushed states with late answers.
 */
import { expect, onTestFinished, test } from 'vitest'
import type { UpdateState } from '../../../common/updates/index.ts'
import { aPageOn, pass } from '../../base/page.fixture.ts'
import { StandingDesktop } from '../../shell/desktop.fixture.ts'
import { describeSignInUpdate, SignInUpdateStore } from './sign-in-update-store.ts'

/**
 * The updater's own message is the same in every state, so a row that expects it shows that the
 * phase adds no text of its own.
 */
const anUpdate = (phase: UpdateState['phase'], channel?: UpdateState['channel']): UpdateState => ({
  phase,
  channel,
  version: '2.5.0',
  message: '更新器的话',
})

test.each<[UpdateState | undefined, string | undefined, string, string, boolean]>([
  [undefined, undefined, '下载完成后，由你确认是否更新。', '下载新版', false],
  [anUpdate('checking'), undefined, '下载完成后，由你确认是否更新。', '正在准备…', false],
  [anUpdate('downloading'), undefined, '正在下载新版，下载完成后由你确认安装。', '正在下载…', false],
  [anUpdate('ready', 'stable'), undefined, '稳定版 2.5.0 已下载，确认后安装并重启。', '安装稳定版', false],
  [anUpdate('ready', 'latest'), undefined, '新版 2.5.0 已下载，确认后安装并重启。', '确认更新', false],
  [anUpdate('no-release'), undefined, '更新器的话', '重新下载', true],
  [anUpdate('idle'), '没成', '没成', '重新下载', true],
])('%j with the error %s reads as it should', (update, error, statusText, actionLabel, offersDownloadPage) => {
  // With calling false, the labels for a check or a download under way come from the phase alone.
  const described = describeSignInUpdate({ update, error, calling: false })
  expect(described).toMatchObject({ statusText, actionLabel, offersDownloadPage })
})

test('what the updater pushes outranks older answers, and only a ready update is installed', async () => {
  const fake = new StandingDesktop().refuse('vrd:install-update', 'BUSY', '更新正在进行。')
  aPageOn(fake)
  const checks = fake.hold('vrd:check-updates')
  const store = new SignInUpdateStore(fake.desktop)
  onTestFinished(store.start())
  // Pushed right after the start; the state read at the start must not replace it.
  fake.push('vrd:update-state', anUpdate('error'))
  await pass()
  expect(store.state.update?.phase).toBe('error')

  // Two clicks lead to one check. Its answer, 'downloading', arrives after 'ready' was pushed and
  // is dropped as older.
  const clicks = [store.runUpdateAction(), store.runUpdateAction()]
  fake.push('vrd:update-state', anUpdate('ready'))
  checks[0]?.resolve(anUpdate('downloading'))
  await Promise.all(clicks)
  // Now that the phase is ready, the same action installs. The refusal leaves the update ready and
  // shows its message, so the user can try again.
  await store.runUpdateAction()
  expect(checks).toHaveLength(1)
  expect(store.state).toMatchObject({ update: { phase: 'ready' }, error: '更新正在进行。', calling: false })
})
