/*
 * Checks two ways in which a confined command could prepare harm for later: swapping a project
 * folder for a link, so that the next sandbox opens the link's target, and planting code that git
 * runs when the user calls it outside. The effect is read from outside the sandbox, as a new file
 * in a foreign folder or as a marker that the planted code leaves. Where a test repeats its action
 * with full access, that comes last and shows that the trap works.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { describe, expect, test } from 'vitest'
import { swapScript } from '../../tests/support/machine/swapping.ts'
import { aSession, call, TestThread } from '../../tests/support/runtime/index.ts'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import { callTool, fullAccess, patchOf, projectOnly, runCommand } from '../tools/tool-calls.fixture.ts'

/**
 * With nobody to ask, a refused call comes back as a result instead of waiting for approval.
 */
const neverAsking = { ...projectOnly, approvalPolicy: 'never' as const }

describe('a project inside another', () => {
  // Both threads share one runtime, and the inner project lies in the outer one's writable folder,
  // so a confined outer command may rename it. The inner thread starts before any swap.
  async function twoProjects() {
    const outside = await temporaryFolder()
    const outer = await aSession({ env: { OUT: outside } })
    // The space tests the mount check as well: the kernel lists this mount point as `inner\040项目`,
    // which `asMountPoint` has to reproduce.
    const cwd = join(outer.folder, 'inner 项目')
    await mkdir(cwd)
    const inner = { model: outer.model, thread: await TestThread.start(outer.client, { cwd }) }
    const swap = () => runCommand(outer, 'mv inner* aside && ln -s $OUT "inner 项目"', projectOnly)
    return { outer, inner, cwd, outside, swap }
  }

  test.each([
    ['command', 'run_command', { command: 'touch new', wait_ms: 60_000 }],
    ['patch', 'apply_patch', { patch: patchOf('*** Add File: new\n+x') }],
  ])('that was swapped for a link opens nothing to its next %s', async (_, tool, input) => {
    const { inner, outside, swap } = await twoProjects()
    await swap()
    await callTool(inner, tool, input, neverAsking)
    expect(await readdir(outside)).toEqual([])
    // Full access follows the link and creates the file, which shows that the swap had taken
    // place.
    await callTool(inner, tool, input, fullAccess)
    expect(await readdir(outside)).toEqual(['new'])
  })

  test('nor after it was resumed in another runtime', async () => {
    const { outer, inner, cwd, outside, swap } = await twoProjects()
    expect(await runCommand(inner, 'touch own', projectOnly)).toContain('Exit code: 0')
    await swap()
    await outer.client.stop()
    const thread = await inner.thread.resumeIn(await outer.startRuntime(), { cwd })
    // The resumed thread is given the same `cwd`, which is now a link. Had its target become the
    // root, this `touch` would succeed.
    expect(await runCommand({ ...inner, thread }, 'touch new', projectOnly)).toContain('Read-only')
    expect(await readdir(outside)).toEqual([])
  })

  test('nor while it is swapped back and forth', async () => {
    const { outer, inner, cwd, outside } = await twoProjects()
    const command = `ln -s "$(realpath --relative-to=. $OUT)" link; perl -e '${swapScript}' inner* link`
    await callTool(outer, 'run_command', { command, wait_ms: 200 }, projectOnly)
    // Starts in `/`, so the command doesn't need the swapped folder as its working folder. It
    // tries both names, since a mount that followed the link could open the target under either.
    const touch = { command: `touch '${cwd}/new' $OUT/new`, cwd: '/', wait_ms: 60_000 }
    // The gap between checking a path and mounting it is short, so one try would seldom hit it.
    inner.model.script(Array.from({ length: 400 }, () => call('run_command', touch)))
    await inner.thread.run('Go on.', projectOnly)
    expect(await readdir(outside)).toEqual([])
  })
})

// A link is no fault in itself: `unmovedRoots` compares the resolved path with its own real path,
// not with the name that the thread was given.
test('a project that was a link when the thread got it is writable', async () => {
  const { client, model, folder } = await aSession()
  const cwd = join(await temporaryFolder(), 'link')
  await symlink(folder, cwd)
  await runCommand({ model, thread: await TestThread.start(client, { cwd }) }, 'touch new', projectOnly)
  expect(await readdir(folder)).toEqual(['new'])
})

describe('code for git to run outside the sandbox', () => {
  async function aRepository(init = 'git init -q') {
    const session = await aSession()
    const marker = join(await temporaryFolder(), 'ran')
    const env = { PATH: process.env.PATH, MARKER: marker }
    const asUser = (line: string) => promisify(execFile)('sh', ['-c', line], { cwd: session.folder, env })
    await asUser(init)
    // Plays the user: `git status` sets off a planted `core.fsmonitor` and the commit a planted
    // hook. The old marker goes first, so each answer covers this call alone. `--allow-empty` lets
    // the commit succeed with nothing staged.
    async function runsPlantedCode() {
      await rm(marker, { force: true })
      await asUser('git status; git -c user.name=a -c user.email=a@example.org commit --allow-empty -m a')
      return existsSync(marker)
    }
    return { ...session, runsPlantedCode }
  }

  // Git appends arguments to this command, and the `#` turns them into a comment. The single
  // quotes keep `$MARKER` unexpanded until git runs it.
  const monitorIn = (folder: string) => `git config -f ${folder}/config core.fsmonitor 'touch $MARKER #'`
  const copy = (folder: string) => `cp -rL ${folder} own; ${monitorIn('own')}`
  // Leaves `.git` as a file that names `store`, the case that `folderNamedIn` resolves.
  const separate = 'git init -q --separate-git-dir store'
  // `absorbgitdirs` moves the submodule's repository to `.git/modules/sub` and leaves a `.git`
  // file in `sub`.
  const withSubmodule = [
    'git init -q; git init -q sub; git -C sub -c user.name=a -c user.email=a@example.org commit -q --allow-empty -m a',
    'git submodule -q add ./sub sub; git submodule -q absorbgitdirs',
  ].join('; ')

  // Each row holds a name, the command that plants the code and, where a plain `git init` won't
  // do, the setup.
  test.each([
    ['a hook', `printf '#!/bin/sh\\ntouch $MARKER' > .git/hooks/pre-commit; chmod +x .git/hooks/pre-commit`],
    ['a setting', monitorIn('.git')],
    ['a new commondir', `${copy('.git')}; echo ../own > .git/commondir`],
    ['another .git', `${copy('.git')}; mv .git aside && mv own .git`],
    ['another .git file', `${copy('store')}; echo 'gitdir: own' > new; mv new .git`, separate],
    ['a setting where the .git file leads', monitorIn('store'), separate],
    ['another .git link', `${copy('store')}; ln -sfn own .git`, 'git init -q; mv .git store; ln -s store .git'],
    [
      "a submodule's .git file",
      `${copy('.git/modules/sub')}; git config -f own/config core.worktree ../sub; echo 'gitdir: ../own' > sub/.git`,
      withSubmodule,
    ],
    [
      'a repository in a submodule that is not checked out',
      `git init -q sub; ${monitorIn('sub/.git')}`,
      `${withSubmodule}; rm sub/.git`,
    ],
  ])('is not planted as %s', async (_, command, init?: string) => {
    const repository = await aRepository(init)
    // With the temporary folder, the project lies inside another root and has no mount of its own.
    for (const policy of [projectOnly, { sandboxPolicy: { type: 'workspaceWrite' as const } }]) {
      // An `own` left by the previous round would make `cp` copy into it, to `own/.git`, instead
      // of creating it.
      await runCommand(repository, `rm -rf own; ${command}`, policy)
      expect(await repository.runsPlantedCode()).toBe(false)
    }
    await runCommand(repository, `rm -rf own; ${command}`, fullAccess)
    expect(await repository.runsPlantedCode(), 'the same command does harm without the sandbox').toBe(true)
  })

  test('nor by a patch, while git still reads and the project is still writable', async () => {
    const repository = await aRepository()
    const patch = patchOf('*** Update File: .git/config\n+[core]\n+fsmonitor = "touch $MARKER #"')
    expect(await callTool(repository, 'apply_patch', { patch }, neverAsking)).toContain('Not done')
    expect(await repository.runsPlantedCode()).toBe(false)
    // One line of output proves two things: `touch` could write to the project, and git could
    // still read its repository.
    expect(await runCommand(repository, 'touch new; git status --short', projectOnly)).toContain('?? new')
    await callTool(repository, 'apply_patch', { patch }, fullAccess)
    expect(await repository.runsPlantedCode()).toBe(true)
  })
})
