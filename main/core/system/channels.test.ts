/*
 * Calls the channels for the clipboard, links, MCP paths and project paths as a page would,
 * through the fake shell's messages, on a running core. The tests look at the answer and also at
 * what reached the shell: dialogs shown, text copied, links opened. A refused request must leave
 * no trace there.
 */
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { aRunningCore } from '../desktop-core.fixture.ts'
import {
  registerClipboardChannel,
  registerLinkChannels,
  registerMcpPathChannels,
  registerProjectPathChannels,
} from './channels.ts'

async function someChannels() {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // One mock stands for both session checks, so a single rejection covers a channel whichever of
  // the two it calls.
  const checkSession = vi.fn(async () => {})
  const services = {
    ...(await aRunningCore()),
    account: { requireSession: checkSession, requireLocalSession: checkSession },
  }
  registerClipboardChannel(services)
  registerMcpPathChannels(services)
  registerLinkChannels({ ...services, service: { origin: 'https://example.org' }, buildInfo: { channel: 'beta' } })
  const { chosenProjectFolders: chosenFolders } = registerProjectPathChannels(services)
  const { shell } = services
  const ask = (channel: string, payload?: unknown) => shell.messages.invoke(channel, payload)
  return { shell, checkSession, chosenFolders, ask }
}

test('a project folder is answered and remembered by its real path, and a cancelled dialog is no failure', async () => {
  const { shell, chosenFolders, ask } = await someChannels()
  const folder = await temporaryFolder()
  const link = join(await temporaryFolder(), 'link')
  await symlink(folder, link)
  // The answers are used up in order: the empty selection is the cancelled dialog, the link is the
  // choice of the second call.
  shell.dialogs.openDialogs.answer([], [link])

  expect(await ask('vrd:choose-project-directory')).toEqual({ ok: true, value: null })
  expect(await ask('vrd:choose-project-directory')).toEqual({ ok: true, value: folder })
  // The cancelled call has added nothing, and the folder is kept under its real path, not under
  // that of the link.
  expect([...chosenFolders]).toEqual([folder])
})

test.each([
  'vrd:choose-project-directory',
  'vrd:choose-local-file',
  'vrd:mcp-choose-python',
  'vrd:mcp-choose-repository',
  'vrd:access-feature',
])('%s needs a session, and shows no dialog without one', async channel => {
  const { shell, checkSession, ask } = await someChannels()
  checkSession.mockRejectedValue(new Error('LOGIN_REQUIRED'))

  expect(await ask(channel, 'library')).toMatchObject({ code: 'LOGIN_REQUIRED' })
  // The session has to be checked before the dialog opens; a check made afterwards would give the
  // same code but fail here.
  expect(shell.dialogs.openDialogs.shown).toEqual([])
})

test('only what passes its check reaches the clipboard or the browser', async () => {
  const { shell, ask } = await someChannels()

  // The second text is 1024 × 1024 + 1 characters long and the third is not a string, so only
  // `ATCG` may arrive.
  for (const text of ['ATCG', 'A'.repeat(1_048_577), 7]) await ask('vrd:copy-text', text)
  for (const link of ['https://example.org', 'file:///bin/sh']) await ask('vrd:open-external-link', link)
  await ask('vrd:open-download-page')

  expect(shell.callsOf('clipboard.writeText')).toEqual([['ATCG']])
  // The `file:` link is missing from the calls, and the accepted one has gained the slash that URL
  // parsing gives a bare origin.
  expect(shell.callsOf('system.openExternal')).toEqual([
    ['https://example.org/'],
    ['https://example.org/updates/vrd/?channel=stable'],
  ])
})
