// Vitest follows imports, but many tests run a built program instead. This adds the way through the build.

import { execFileSync } from 'node:child_process'
import { mainProcess } from '../build/main-process.mjs'

/** Each file that runs or loads something built, with the folders that it is built from. */
export const loaders = {
  'tests/support/installation.ts': [...mainProcess, 'renderer', 'runtime', 'services', 'resources'],
  'tests/support/window/headless-window.ts': ['lib/pure', 'common', 'bridge', 'renderer', 'tests/gallery'],
  'tests/support/machine/programs.ts': [
    ...mainProcess,
    'runtime/mcp',
    'services',
    'tests/books',
    'tests/cloud-computers',
    'tests/component-kills',
    'tests/crashes',
    'tests/drive-kills',
    'tests/exactly-once',
    'tests/queue-kills',
    'tests/update-kills',
  ],
  'tests/support/runtime/runtime-client.ts': ['lib', 'common/runtime', 'runtime'],
  'main/core/runtime-integrity/runtime-check.test.ts': ['lib', 'common/runtime', 'runtime'],
  'runtime/program-folder.test.ts': ['lib', 'common/runtime', 'runtime'],
  'shell/tests/running-shell.fixture.ts': ['lib/pure', 'shell', 'bridge'],
}

/** The files that differ from that commit, new ones included. */
export function listChanges(since) {
  const git = (...args) => execFileSync('git', args, { encoding: 'utf8' }).split('\0').filter(Boolean)
  return [
    ...git('diff', '-z', '--name-only', '--no-renames', '--merge-base', since, '--'),
    ...git('ls-files', '-z', '--others', '--exclude-standard'),
  ]
}

/** The changed files and the loaders of what is built from them: every test that imports one of these is touched. */
export function withLoaders(changes) {
  const built = changes.filter(file => !/\.(test\.tsx?|md)$/.test(file))
  const touches = folder => built.some(file => file.startsWith(`${folder}/`))
  return [...changes, ...Object.keys(loaders).filter(loader => [...loaders[loader], 'tools/build'].some(touches))]
}
