/*
 * Drives `PathChooser` without a window, on real temporary folders. `choose` feeds it a list of
 * actions and consents, and collects the views it would have shown. A view is drawn before the
 * action with the same index is returned, so what action 0 does is seen in view 1.
 */
import { existsSync } from 'node:fs'
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../tests/support/temporary-folder.ts'
import type { FileDialogRequest } from '../systems/operating-system.ts'
import type { PathChooserAction, PathChooserView } from '../wire/dialog-helper.ts'
import { PathChooser } from './path-chooser.ts'

/**
 * Numbered names, a hidden folder, an extension in capitals and a link to a folder make order,
 * filters and links show in one listing.
 */
async function aFolder(): Promise<string> {
  const root = await temporaryFolder()
  for (const folder of ['run 10', 'run 2', '.hidden']) await mkdir(join(root, folder))
  for (const file of ['a.CSV', 'b.txt']) await writeFile(join(root, file), '')
  await symlink(join(root, 'run 2'), join(root, 'shortcut'))
  return root
}

/** The user cancels when the actions run out. */
async function choose(request: FileDialogRequest, actions: PathChooserAction[], consents: boolean[] = []) {
  // `push` returns the new length, so the first view is answered by action 0. A question about
  // replacing that has no consent left fails the test.
  const views: PathChooserView[] = []
  const path = await new PathChooser(request, {
    ask: async view => actions[views.push(view) - 1] ?? { kind: 'cancel' },
    mayReplace: async () => consents.shift() ?? expect.unreachable('Nothing was to be replaced'),
  }).run()
  return { path, views }
}

const accept = (path: string) => ({ kind: 'accept', path }) as const

test.each([
  [{ kind: 'folder' }, ['run 2', 'run 10', 'shortcut']],
  [{ kind: 'folder', showHidden: true }, ['.hidden', 'run 2', 'run 10', 'shortcut']],
  [{ kind: 'save', filters: [{ name: '', extensions: ['csv'] }] }, ['run 2', 'run 10', 'shortcut', 'a.CSV']],
  [
    { kind: 'save', filters: [{ name: '', extensions: ['csv', '*'] }] },
    ['run 2', 'run 10', 'shortcut', 'a.CSV', 'b.txt'],
  ],
] as const)('%j lists %j', async (options, names) => {
  const { path, views } = await choose({ title: '', defaultPath: await aFolder(), ...options }, [])
  expect(views[0]?.entries.map(entry => entry.name)).toEqual(names)
  expect(path).toBeUndefined()
})

test('only a folder that exists is accepted, and one can be made', async () => {
  const root = await aFolder()
  const { path, views } = await choose({ kind: 'folder', title: '', defaultPath: root }, [
    accept('missing'),
    accept('b.txt'),
    { kind: 'make-folder', name: 'run 2' },
    { kind: 'make-folder', name: '新项目' },
    accept('.'),
  ])
  // `missing`, the file `b.txt` and the existing `run 2` each leave a problem in the view that
  // follows. Making `新项目` also enters it, so the last `.` means that folder.
  expect(views.map(view => view.problem !== '')).toEqual([false, true, true, true, false])
  expect(views[1]?.path).toBe(join(root, 'missing'))
  expect(path).toBe(join(root, '新项目'))
  expect(existsSync(join(root, '新项目'))).toBe(true)
})

test('saving keeps the name from folder to folder, and replaces a file only with consent', async () => {
  const root = await aFolder()
  const actions = [accept('run 2'), accept('missing/a.csv'), accept('../b.txt'), accept('a.CSV')]
  const request = { kind: 'save', title: '', defaultPath: join(root, 'new.csv') } as const
  // `../b.txt` is resolved from `run 2` and leads back to the root, where the first consent
  // refuses it. The chooser stays in the root, so `a.CSV` is found there and the second consent
  // lets it be replaced.
  const { path, views } = await choose(request, actions, [false, true])
  expect(views[1]?.path).toBe(join(root, 'run 2/new.csv'))
  expect(views[2]?.problem).not.toBe('')
  expect(path).toBe(join(root, 'a.CSV'))
})

test('a name that is too long for the disk is proposed shorter, with its extension', async () => {
  const root = await aFolder()
  const { views } = await choose({ kind: 'save', title: '', defaultPath: join(root, `${'名'.repeat(100)}.pdf`) }, [])
  // `名` takes three bytes in UTF-8: 83 of them and `.pdf` make 253 bytes, and one more would make
  // 256, above the limit of 255.
  expect(views[0]?.path).toBe(join(root, `${'名'.repeat(83)}.pdf`))
})
