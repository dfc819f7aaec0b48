/*
 * Exercises the bridge from both of its ends: the runtime's calls on the connection, and the
 * messages that the automation server's client gets. The fake shell plays the user and the pages,
 * so clicks, downloads, popups and crashes happen where a test wants them. `started` and
 * `finished` mark the span of an agent's call, and several outcomes depend on whether an event
 * falls inside it. Events are read after a round trip, so an absent one can be asserted too.
 */
import { mkdir, readdir, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { aBridge, nameTarget } from './bridge.fixture.ts'

test('a call may name no file outside the workspace, by whatever way', async () => {
  const { connection, folder, workspace, session } = await aBridge()
  await writeFile(join(folder, 'secret'), '')
  await writeFile(join(workspace, 'own'), '')
  // The targets are relative to the workspace: one link leads to a file outside, one to the folder
  // above, and one to an outside path where nothing exists yet.
  for (const [name, target] of Object.entries({ file: '../secret', folder: '..', dangling: '../not-yet' })) {
    await symlink(target, join(workspace, name))
  }
  // `own` would be allowed by itself, so a refusal shows that one bad path is enough to stop the
  // whole call.
  const upload = (path: unknown) => connection.authorize('browser_file_upload', { paths: ['own', path] })
  const save = (filename: string) => connection.authorize('browser_take_screenshot', { filename })

  await Promise.all([upload(join(workspace, 'own')), save('own'), save('new.png')])
  for (const path of ['../secret', join(folder, 'secret'), 'file', 'folder/secret', '.', 'missing', 7]) {
    await expect(upload(path), String(path)).rejects.toThrow('BROWSER_UPLOAD_OUTSIDE_WORKSPACE')
  }
  // Writing through `dangling` would create a file outside, although nothing is there to resolve
  // yet.
  for (const name of ['../new.png', 'file', 'folder/new.png', 'dangling', 'missing/new.png', '.']) {
    await expect(save(name), name).rejects.toThrow('BROWSER_FILE_OUTSIDE_WORKSPACE')
  }

  // Without `force` this fails unless the folder exists by now. A link out then takes its place,
  // and the empty listing below shows that nothing was put behind it.
  await rm(join(workspace, '.vrd-browser'), { recursive: true })
  await mkdir(join(folder, 'elsewhere'))
  await symlink('../elsewhere', join(workspace, '.vrd-browser'))
  await expect(save('new.png')).rejects.toThrow('BROWSER_FILE_OUTSIDE_WORKSPACE')
  expect(await readdir(join(folder, 'elsewhere'))).toEqual([])

  await expect(connection.authorize('browser_evaluate', {})).rejects.toThrow('BROWSER_TOOL_UNAVAILABLE')
  session.toolsEnabled = false
  await expect(connection.authorize('browser_snapshot', {})).rejects.toThrow('BROWSER_TOOLS_DISABLED')
})

test('a screenshot is read from the first place inside the workspace that its call names', async () => {
  const { connection, folder, workspace } = await aBridge()
  await writeFile(join(folder, 'outside.png'), 'outside')
  await writeFile(join(workspace, 'page (1).png'), 'inside')
  const call = { server: 'vrd_browser', tool: 'browser_take_screenshot', status: 'completed' }
  // The first link names a file that doesn't exist. The second has a space and parentheses in its
  // name, which must not cut the path short.
  const result = { content: [{ text: `- [Screenshot](gone.png)\n- [Screenshot](${workspace}/page (1).png)` }] }
  const args = { filename: '../outside.png' }
  expect(String(await connection.image({ ...call, arguments: args, result }))).toBe('inside')
  expect(await connection.image({ ...call, arguments: args })).toBeUndefined()
  expect(await connection.image({ ...call, status: 'failed', result })).toBeUndefined()
})

test('a download is the agent’s during a call and after it, until the user takes to the tabs', async () => {
  const { connection, attach, page, shell, state } = await aBridge()
  const { client } = await attach()
  const click = () => page.events.emit('input', { type: 'mouseDown', button: 0, x: 1, y: 1 })
  const download = (name: string) => page.startDownload(`https://a.org/${name}`, name)
  connection.started('turn:call')
  // A click during the call doesn't hand the downloads to the user: `during` and `late` are both
  // still announced to the client. The same click after the call does, and `own` goes through the
  // save dialog.
  click()
  const first = await download('during')
  connection.finished('turn:call')
  await download('late')
  click()
  shell.dialogs.saveDialogs.answer('/chosen')
  await download('own')
  // Ends after the user has taken over, yet the client must still hear how its own download ended.
  first.end('interrupted')

  const announced = await client.events('Browser.downloadWillBegin')
  expect(announced.map(({ suggestedFilename }) => suggestedFilename)).toEqual(['during', 'late'])
  expect(await client.events('Browser.downloadProgress')).toMatchObject([
    { guid: basename(first.path ?? ''), state: 'canceled' },
  ])
  expect((await state()).downloads).toMatchObject([{ name: 'own' }])
})

test('an agent that finds no room for its first page is told so', async () => {
  const { open, dial, session } = await aBridge()
  // Opens 23 pages beside the fixture's one, 24 together. The other task has none, so its client
  // needs a new page and finds no room.
  for (let count = 1; count < 24; count++) await open()
  session.taskId = 'another'
  const client = await dial()
  expect(await client.closed).toBe(1011)
  expect(client.reason).toContain('已达到网页保活上限')
})

test('a download that outlasts the connection still finds its folder', async () => {
  const { connection, attach, page } = await aBridge()
  await attach()
  await connection.authorize('browser_click', {})
  connection.started('turn:call')
  const download = await page.startDownload('https://a.org/large', 'large')
  connection.finished('turn:call')
  await connection.close()
  // Rejects if closing the connection has removed the folder that the download is still being
  // written to.
  await stat(dirname(download.path ?? ''))
})

test('a download in a window that isn’t attached yet is announced on its opener, and the window may go at once', async () => {
  const { connection, attach, page } = await aBridge()
  const { client } = await attach()
  connection.started('turn:call')
  const popup = page.openPopup('https://a.org/file')
  const download = popup?.startDownload('https://a.org/file', 'file')
  // Destroyed before the download is awaited, so the announcement can't count on the window still
  // being there.
  popup?.destroy('closed-itself')
  await download
  expect(await client.events('Browser.downloadWillBegin')).toMatchObject([{ frameId: `target-${page.id}` }])
  expect(connection.valid()).toBe(true)
})

test('the server catches file choosers only while one of its calls runs', async () => {
  const { connection, attach, page } = await aBridge()
  const { client, sessionId } = await attach()
  await client.ask('Page.setInterceptFileChooserDialog', { enabled: true }, sessionId)
  connection.started('turn:call')
  connection.finished('turn:call')
  // The client asked for `true`, but no call was running, so `false` went to the page. The start
  // of the call sends `true` and its end `false` again.
  expect(page.debugger?.sent.slice(-3).map(({ params }) => params)).toEqual(
    [false, true, false].map(enabled => ({ enabled })),
  )
})

test('the client follows the tabs as they open and close, and a task without one gets a blank one', async () => {
  const { attach, browser, tabId, open, urls, act } = await aBridge()
  // Closes the task's one tab before the client dials, so the first page announced is the blank
  // one and the opened tab is the second.
  browser.mcpClose('anna', 'task', tabId)
  const { client } = await attach()
  expect(await urls()).toEqual(['', 'about:blank'])
  const opened = await open('https://b.org/')
  expect(await client.events('Target.attachedToTarget')).toHaveLength(2)
  await act({ kind: 'close', tabId: opened.tabId })
  expect(await client.events('Target.detachedFromTarget')).toHaveLength(1)
})

test('a tab that has crashed doesn’t keep the client from the others, and joins them with its next document', async () => {
  const { open, attach, page } = await aBridge()
  nameTarget((await open('https://b.org/')).page)
  // Fails once, so the attempt after the reload can succeed.
  vi.spyOn(page, 'attachDebugger').mockRejectedValueOnce(new Error('The guest has crashed'))
  const { client } = await attach()
  const attached = () => client.events('Target.attachedToTarget')
  expect(await attached()).toMatchObject([{ targetInfo: { url: 'https://b.org/' } }])
  page.reload()
  page.finishLoad()
  // Polled, as the page is attached some time after its document has loaded. It comes second
  // because the other page was announced first.
  await expect.poll(attached).toMatchObject([{}, { targetInfo: { url: 'https://a.org/' } }])
})

test.for([
  ['between calls leaves the pages', false],
  ['during a call stops the pages', true],
] as const)('switching the tools off %s, and no port or file', async ([, isRunning]) => {
  const { connection, attach, dial, browser, page, home, workspace, configPath } = await aBridge()
  const { client } = await attach()
  // The file holds the headers that open the endpoint, so other users of the machine must not read
  // it.
  expect((await stat(configPath)).mode & 0o777).toBe(0o600)
  await connection.authorize('browser_snapshot', {})
  if (isRunning) connection.started('turn:call')
  browser.setAgentToolsEnabled(false)
  await client.closed
  // Revoking closes the socket but leaves the config file in place; `close` is what removes it.
  await stat(configPath)
  await connection.close()

  expect(page.isDestroyed()).toBe(isRunning)
  // Empty also of the folder that the fixture left there as if by a crash.
  expect(await readdir(join(home, 'browser-connections'))).toEqual([])
  expect(await readdir(workspace)).toEqual([])
  await expect(dial()).rejects.toThrow('ECONNREFUSED')
  await expect(connection.authorize('browser_snapshot', {})).rejects.toThrow('BROWSER_SESSION_EXPIRED')
})
