// Who may import whom. A folder that stands in neither table fails the check, so a new one has to be given its place.

import { posix } from 'node:path'

/** The folders of the root, each with the others that it may import. */
const roots = {
  'lib/pure': [],
  lib: ['lib/pure'],
  common: ['lib/pure'],
  shell: ['lib'],
  workers: ['lib', 'common'],
  main: ['lib', 'common', 'shell/index.ts'],
  bridge: ['lib/pure', 'common'],
  renderer: ['lib/pure', 'common'],
  runtime: ['lib', 'common/runtime'],
  // The services check the client, so they must not share its mistakes.
  services: [],
  tools: [],
}

const features = ['browser', 'drive', 'collaboration', 'sharing', 'plans', 'remote', 'components', 'updates']

/** From the bottom up. A floor imports only lower ones, through their index.ts; those in one pair share a height. */
const floors = {
  main: ['core', 'account', 'files', 'agent', 'sessions', ...features, ['startup', 'cloud-host'], 'main.ts'],
  renderer: [
    ...['window.d.ts', 'i18n', 'ui', 'base'],
    ...['previews', 'timeline', 'composer'],
    ...['account', ...features],
    ...['files', 'workspace', 'shell'],
  ],
}

/** It starts Chromium before anything else is loaded, and an index.ts would load a whole subsystem. */
const mayImportDeeply = 'main/main.ts'

const isFree = file => /^tests\/|\.(test|fixture)\.tsx?$/.test(file)
const isIn = (path, folder) => path === folder || path.startsWith(`${folder}/`)

/** Returns a line for each rule that a file breaks. Its path is given from the root, its imports as they are written. */
export function findBreaches(file, imports) {
  if (isFree(file)) return []
  const from = locate(file)
  if (!from) return [`${file}: its folder has no place in tools/checks/walls.mjs`]
  return imports
    .filter(specifier => specifier.startsWith('.'))
    .flatMap(specifier => {
      const target = posix.join(posix.dirname(file), specifier.replace(/\?.*/, ''))
      const reason = findReason(from, target)
      return reason ? [`${file} imports ${target}: ${reason}`] : []
    })
}

function findReason(from, target) {
  if (/\.(test|fixture)\.tsx?$/.test(target)) return 'tests and fixtures are no part of the product'
  const to = locate(target)
  if (to?.root !== from.root) {
    const allowed = roots[from.root]
    if (to && allowed.some(folder => isIn(target, folder))) return undefined
    return `${from.root} may import ${allowed.length > 0 ? `only ${allowed.join(', ')}` : 'nothing else of ours'}`
  }
  if (to.floor === from.floor) return undefined
  if (to.height >= from.height) return `${to.floor} isn't below ${from.floor}`
  if (target === `${to.floor}/index.ts` || from.floor === mayImportDeeply) return undefined
  return `${to.floor} is imported only through its index.ts`
}

function locate(path) {
  const root = Object.keys(roots).find(folder => isIn(path, folder))
  if (!floors[root]) return root && { root }
  const name = path.split('/')[1]
  const height = floors[root].findIndex(names => [names].flat().includes(name))
  return height < 0 ? undefined : { root, floor: `${root}/${name}`, height }
}
