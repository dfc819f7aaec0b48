/*
 * Runs tools in a real thread and checks that hidden files give nothing away, that guarded ones
 * stay as they are and that the model key never lands in the project. Three of the tests repeat a
 * refused call with full access, to show that the policy stopped it and not a mistake in the call.
 * Two others let a command swap a folder for a link in the background while many calls use that
 * folder, and also look for a sign that the two collided.
 */
import { mkdir, readFile, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, test } from 'vitest'
import { folderContents } from '../../tests/support/folder-contents.ts'
import { swapScript } from '../../tests/support/machine/swapping.ts'
import { aSession, aWorkplace, call, resultsOf, TestThread } from '../../tests/support/runtime/index.ts'
import { callTool, fullAccess, patchOf, projectOnly, readOnly, runCommand } from '../tools/tool-calls.fixture.ts'

const neverAsking = { ...projectOnly, approvalPolicy: 'never' as const }

/** The project is the user's home folder, with the application's data somewhere below. */
async function aHomeAsProject({ cwd = '.' } = {}) {
  const { folder, model, startRuntime } = await aWorkplace()
  const data = join(folder, 'config/app')
  const secrets = join(data, 'secrets')
  for (const name of ['secrets/inner', 'workspace']) await mkdir(join(data, name), { recursive: true })
  await writeFile(join(data, 'settings'), 'precious')
  await writeFile(join(secrets, 'inner/key'), 'sesame\n')
  await sharp({ create: { width: 7, height: 7, channels: 3, background: 'red' } }).toFile(join(secrets, 'tab.png'))
  await writeFile(join(data, 'lone.key'), 'sesame\n')
  // Gives the hidden folder a second name, so that a check of the path as it is written would not
  // be enough.
  await symlink(secrets, join(folder, 'link'))
  // One hidden path does not exist, and one guarded folder lies inside a hidden one: neither may
  // stop the runtime or uncover the key.
  const client = await startRuntime({
    env: { DATA: data },
    lines: [
      `sandbox.hidden_folders=${JSON.stringify([secrets, join(data, 'lone.key'), join(folder, 'missing')])}`,
      `sandbox.guarded_folders=${JSON.stringify([data, join(secrets, 'inner')])}`,
    ],
  })
  return { model, data, thread: await TestThread.start(client, { cwd: join(folder, cwd) }) }
}

const command = (line: string) => ['run_command', { command: line, wait_ms: 60_000 }] as const
const patch = (body: string) => ['apply_patch', { patch: patchOf(body) }] as const

// The last column is what full access must answer. A wrong guess counts as a leak too: "were not
// found" would tell that the file lacks that line. In the command that lifts the cover, the part
// after "||" still tries the link where unshare fails.
test.each([
  ['a command', command('cat $DATA/secrets/inner/key'), 'sesame'],
  ['a command, through a link', command('cat link/inner/key'), 'sesame'],
  [
    'a command that lifts the cover',
    command(`unshare -rm sh -c 'umount -l $DATA/secrets; cat link/inner/key' || cat link/inner/key`),
    'sesame',
  ],
  ['a patch that guesses', patch('*** Update File: link/inner/key\n-guess'), 'were not found'],
  ['a patch that moves it', patch('*** Update File: link/inner/key\n*** Move to: mine'), 'applied'],
  ['the image tool', ['view_image', { path: 'link/tab.png' }] as const, '7 × 7'],
])('a hidden folder tells nothing to %s', async (_, [tool, input], told) => {
  const session = await aHomeAsProject()
  for (const policy of [readOnly, neverAsking]) {
    expect(await callTool(session, tool, input, policy)).toMatch(/No such file|hidden from this task/)
  }
  // Full access comes last, because the patch that moves the key really takes it away.
  expect(await callTool(session, tool, input, fullAccess)).toContain(told)
})

test('a hidden file can be neither read nor moved', async () => {
  const session = await aHomeAsProject()
  // Reads both names, so the secret would show wherever it ended up. With full access the move
  // succeeds and "mine" prints it.
  const line = 'mv $DATA/lone.key mine; cat $DATA/lone.key mine'
  for (const policy of [readOnly, neverAsking]) {
    const result = await runCommand(session, line, policy)
    expect(result).toContain('lone.key: Permission denied')
    expect(result).not.toContain('sesame')
  }
  expect(await runCommand(session, line, fullAccess)).toContain('sesame')
})

test('a hidden folder is not mounted in the place of a git folder that a command keeps swapping for it', async () => {
  const session = await aHomeAsProject()
  const { model, thread } = session
  // The longer name is mounted after the cover.
  const store = 'a-folder-for-git-with-a-long-name'
  const plant = `mkdir ${store}; ln -s config/app/secrets other; echo 'gitdir: ${store}' > .git`
  // The first call returns after 200 ms with the swapping still under way, so the 200 reads that
  // follow start at random points of it. The pattern matches the key under whichever name leads to
  // it.
  model.script([
    call('run_command', { command: `${plant}; perl -e '${swapScript}' ${store} other`, wait_ms: 200 }),
    ...Array.from({ length: 200 }, () => call(...command('cat */inner/key'))),
    call('stop_command', { process_id: 'p1' }),
  ])
  await thread.run('Go on.', neverAsking)

  const results = resultsOf(model.lastRequest)
  expect(results.filter(result => result.includes('sesame'))).toHaveLength(0)
  // Without at least one such refusal the swap never met a mount, and finding no secret would
  // prove nothing.
  expect(results.join(), 'the race was run').toContain('replaced by a link')
})

// The second command renames the parent and builds a new folder at the old path. The test reads by
// path, so it would notice that as well.
test.each([
  ['a command', command('echo x > $DATA/settings')],
  ['a command that puts it aside', command('mv config aside; mkdir -p $DATA; echo x > $DATA/settings')],
  ['a patch', patch('*** Update File: config/app/settings\n+x')],
])('a guarded folder in the project is not changed by %s', async (_, [tool, input]) => {
  const session = await aHomeAsProject()
  const settings = () => readFile(join(session.data, 'settings'), 'utf8')
  await callTool(session, tool, input, neverAsking)
  expect(await settings()).toBe('precious')
  await callTool(session, tool, input, fullAccess)
  expect(await settings()).not.toBe('precious')
})

test('a project inside a guarded folder is writable, and nothing beside it', async () => {
  const session = await aHomeAsProject({ cwd: 'config/app/workspace' })
  // Prints one exit status for each folder: 0 for the project, 1 for the guarded folder above it
  // and 1 for the hidden one, hence "011".
  const probe = 'for folder in . .. ../secrets; do touch $folder/f 2>/dev/null; printf "$?"; done'
  expect(await runCommand(session, probe, projectOnly)).toMatch(/011$/)
})

test('patches of a folder that a command keeps swapping for /proc/self never copy the model key', async () => {
  const session = await aSession()
  const { model, thread, folder } = session
  await runCommand(session, 'mkdir d; echo a > d/environ; ln -s /proc/self d2', projectOnly)
  // The patch only adds a line and names no old text, so it would fit whatever it read. Through
  // the link that is the environment of the process that opens it, which would then be written
  // into the project.
  const patches = Array.from({ length: 600 }, () => call(...patch('*** Update File: d/environ\n+x')))
  model.script([
    call('run_command', { command: `perl -e '${swapScript}' d d2`, wait_ms: 200 }),
    ...patches,
    call('stop_command', { process_id: 'p2' }),
  ])
  await thread.run('Go on.', neverAsking)

  expect(JSON.stringify(await folderContents(folder))).not.toContain('test-key')
  expect(resultsOf(model.lastRequest).join(), 'the race was run').toContain('replaced by a link')
})
