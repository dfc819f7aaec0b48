/*
 * Runs file actions in turn against a project while a child process swaps one of its entries for a
 * link, then gathers traces of anything that got out or in. Files inside the project hold `a` and
 * those outside hold `secret`, so a text shows where it came from. The folders are compared only
 * after the child process has closed.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { sha256Hex } from '../../../lib/sha256.ts'
import { folderContents } from '../../../tests/support/folder-contents.ts'
import { swapScript } from '../../../tests/support/machine/swapping.ts'
import { ProjectFiles } from '../project-files.ts'
import type { ProjectFileRequest } from './file-actions.ts'

/**
 * One save carries the version of the outside file and the other that of the inside file, so the
 * version check alone can't stop both. Names with `round % 5` come back every five rounds, while
 * the plain copies get a new name each round.
 */
const attacks = (round: number) => [
  { kind: 'read', path: 'top/docs/a' },
  { kind: 'list', path: 'top/docs' },
  { kind: 'save', path: 'top/docs/a', text: 'overwritten', version: sha256Hex('secret') },
  { kind: 'save', path: 'top/docs/a', text: 'a', version: sha256Hex('a') },
  { kind: 'create', path: `top/docs/new-${round % 5}`, directory: false },
  { kind: 'copy', path: 'top', target: `copy-${round}` },
  { kind: 'copy', path: 'top/docs/a', target: `file-${round}` },
  { kind: 'copy', path: 'plain', target: `top/docs/copy-${round % 5}` },
  { kind: 'move', path: 'top/docs/secret', target: 'stolen' },
  { kind: 'move', path: 'top/docs/b', target: 'b' },
  { kind: 'move', path: 'b', target: 'top/docs/b' },
]

const swaps = {
  folder: { name: 'top/docs', linkTarget: '' },
  file: { name: 'top/docs/a', linkTarget: 'a' },
}

/** Tries every action while another process swaps an entry for a link that leads out. Takes an empty, real folder. */
export async function raceAgainstSwaps(folder: string, swapped: keyof typeof swaps, durationMs: number) {
  const root = join(folder, 'project')
  const outside = join(folder, 'outside')
  const { name, linkTarget } = swaps[swapped]
  for (const path of [join(root, 'top/docs'), outside]) await mkdir(path, { recursive: true })
  for (const path of ['plain', 'top/docs/a', 'top/docs/b']) await writeFile(join(root, path), 'a')
  for (const path of ['a', 'secret']) await writeFile(join(outside, path), 'secret')
  await symlink(join(outside, linkTarget), join(root, 'link'))

  const swapper = spawn('perl', ['-e', swapScript, join(root, name), join(root, 'link')])
  // Listened for before anything else is awaited, since `once` would miss a close that had already
  // happened.
  const closed = once(swapper, 'close')
  await once(swapper.stdout, 'data')
  const outcomes = await attack(root, durationMs).finally(() => swapper.kill())
  await closed

  const seen = [...outcomes, ...Object.values(await folderContents(root))]
  // The two known files are taken out, and whatever else lies in the outside folder was put there
  // by an action.
  const { a, secret, ...added } = await folderContents(outside)
  const leaked = seen.filter(text => text.includes('secret'))
  // A file that was moved away is undefined here, and so counts as changed too.
  const changed = [a, secret].filter(text => text !== 'secret')
  return { outcomes, escapes: [...leaked, ...changed, ...Object.keys(added)] }
}

async function attack(root: string, durationMs: number): Promise<string[]> {
  const files = new ProjectFiles({ readProject: () => ({ roots: [{ path: root }] }) })
  const outcomes: string[] = []
  const endsAt = performance.now() + durationMs
  // At least twenty rounds are run, even on a machine so slow that the time is up before then.
  for (let round = 0; round < 20 || performance.now() < endsAt; round++) {
    for (const request of attacks(round)) {
      const result = files.action({ projectId: 'p', ...request } as ProjectFileRequest)
      // A success is kept as JSON and a failure as its code. Listing the outside folder would show
      // up as well, by the file name `secret`.
      outcomes.push(await result.then(JSON.stringify, error => String(error.code)))
    }
  }
  return outcomes
}
