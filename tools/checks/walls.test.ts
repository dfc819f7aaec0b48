/*
 * Tries the import rules on single pairs of a file and a specifier, and the search for imports on
 * a small page. Both work on plain text, so the paths in the samples needn't exist. The first
 * table holds imports that must pass, the second those that must be refused, each with a part of
 * the expected reason.
 */
import { expect, test } from 'vitest'
import { findImports } from './sources.mjs'
import { findBreaches } from './walls.mjs'

// From main/sessions/drafts, '../files/staging.ts' leads to main/sessions/files, which is the same
// floor and so needs no index.ts. The last three samples pass because tests and fixtures may
// import anything.
test.each([
  ['main/sessions/queue.ts', '../agent/index.ts'],
  ['main/agent/tools/read.ts', '../../files/index.ts'],
  ['main/sessions/drafts/draft-store.ts', '../files/staging.ts'],
  ['main/core/window/main-window.ts', '../../../shell/index.ts'],
  ['main/main.ts', './core/log.ts'],
  ['renderer/workspace/home.tsx', '../timeline/index.ts'],
  ['renderer/shell/root/app.tsx', '../../../lib/pure/emitter.ts'],
  ['runtime/turns/turn.ts', '../../common/runtime/index.ts'],
  ['shell/guests/stage.ts', '../in-page/guests/stage.ts?script'],
  ['workers/sort.ts', '../lib/files/read-bounded.ts'],
  ['services/main.ts', 'node:http'],
  ['main/core/gate.test.ts', '../startup/step-list.ts'],
  ['lib/pure/clock.fixture.ts', '../../services/main.ts'],
  ['tests/support/missing.ts', '../../main/core/log.ts'],
])('%s may import %s', (file, specifier) => {
  expect(findBreaches(file, [specifier])).toEqual([])
})

test.each([
  ['main/agent/connection.ts', '../sessions/index.ts', "main/sessions isn't below main/agent"],
  ['main/core/log.ts', '../account/index.ts', "main/account isn't below main/core"],
  ['main/account/channels.ts', '../startup/step-list.ts', "main/startup isn't below main/account"],
  ['main/cloud-host/main.ts', '../startup/index.ts', "main/startup isn't below main/cloud-host"],
  ['renderer/timeline/turn.tsx', '../shell/index.ts', "renderer/shell isn't below renderer/timeline"],
  ['main/sessions/a/b/c.ts', '../../../core/log.ts', 'main/core is imported only through its index.ts'],
  ['main/sessions/queue.ts', '../core/storage/index.ts', 'main/core is imported only through its index.ts'],
  ['main/core/log.ts', '../../shell/window/main-window.ts', 'main may import only lib, common, shell/index.ts'],
  ['main/core/log.ts', '../../tests/support/random.ts', 'main may import only'],
  ['main/core/log.ts', './bridge.fixture.ts', 'no part of the product'],
  ['renderer/ui/icon.tsx', '../../lib/write-atomic.ts', 'renderer may import only lib/pure, common'],
  ['lib/pure/codec.ts', '../write-atomic.ts', 'lib/pure may import nothing'],
  ['services/main.ts', '../lib/pure/waiting/deferred.ts', 'services may import nothing'],
  ['shell/index.ts', '../common/build.ts', 'shell may import only lib'],
  ['runtime/main.ts', '../common/runtime-status.ts', 'runtime may import only lib, common/runtime'],
  ['runtime/main.ts', '../common/runtime/../build.ts', 'runtime may import only'],
  ['renderer/novelty/page.tsx', '../shell/index.ts', 'its folder has no place'],
  ['novelty/tool.ts', 'node:fs', 'its folder has no place'],
])('%s may not import %s', (file, specifier, reason) => {
  // Each sample has to give exactly one line, and a fragment of the reason is enough to match it.
  expect(findBreaches(file, [specifier])).toEqual([expect.stringContaining(reason)])
})

test('every form of import is found, and no text that only looks like one', () => {
  // The backticks are escaped so that './g.ts' reaches the parser as a template. The import in the
  // comment and the one in the title must not be found, which a search by pattern would easily get
  // wrong.
  const text = `
    import type { A } from './a.ts'
    import './b.css'
    export { c } from './c.ts'
    export * from './d.ts'
    export type E = import('./e.ts').E
    await import(\`./g.ts\`)
    // import './comment.ts'
    export const page = () => <Lazy load={() => import('./f.tsx')} title="import './text.ts'" />`

  expect(findImports('page.tsx', text)).toEqual([
    './a.ts',
    './b.css',
    './c.ts',
    './d.ts',
    './e.ts',
    './g.ts',
    './f.tsx',
  ])
})
