/*
 * Checks in tables where nodes may be moved to and which places take new ones. A row gives a scope
 * and the path to the destination. An empty path is the scope's root; otherwise the last folder's
 * permission decides about writing.
 */
import { expect, test } from 'vitest'
import { aNode } from '../page/drive-page.fixture.ts'
import { isMovePossible, mayAddTo } from './rights.ts'

const folder = (id: string, permission: 'read' | 'write' = 'write') => ({ id, name: id, permission })

test.each([
  ['up to the own root', 'owned', [], true, true],
  ['somebody else’s node to the own root', 'owned', [], false, false],
  ['to the shared root', 'shared', [], true, false],
  ['into a folder to write in', 'shared', [folder('G')], false, true],
  ['into a folder to read', 'shared', [folder('G', 'read')], true, false],
  ['to where it is', 'owned', [folder('P')], true, false],
  ['below itself', 'owned', [folder('P'), folder('F'), folder('G')], true, false],
] as const)('moving %s', (_, scope, path, owner, possible) => {
  // F lies in P, so a path ending in P changes nothing, and P, F, G leads through F.
  expect(isMovePossible(scope, path, [aNode('F', { kind: 'folder', parent_id: 'P', owner })])).toBe(possible)
})

test.each([
  ['owned', [], true],
  ['shared', [], false],
  ['shared', [folder('a'), folder('b', 'read')], false],
  ['shared', [folder('a', 'read'), folder('b')], true],
] as const)('whether a place in %s takes anything is told by its own folder (%#)', (scope, path, mayAdd) => {
  expect(mayAddTo(scope, path)).toBe(mayAdd)
})
