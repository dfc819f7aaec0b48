import { spawnSync } from 'node:child_process'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const configFile = 'out/knip-product.json'

/** Exports that nothing in the product uses, each after its file. One whose comment says `@public` is meant to stay. */
export function findTestOnlyExports() {
  const found = askKnip().flatMap(({ file, exports }) => exports.map(unused => ({ file, ...unused })))
  return found.filter(isWorthListing).map(({ file, name }) => `${file}: ${name}`)
}

function isWorthListing({ file, namespace }) {
  // A namespace that is handed on as a whole, like a language's texts, uses all its members.
  if (namespace) return false
  // An index repeats what is listed, or marked, where it is declared. The services' faults and scripts are for tests.
  return !file.endsWith('/index.ts') && !file.startsWith('services/')
}

function askKnip() {
  // What its own file calls is at work in the product, even if only a test imports it.
  const config = { ...JSON.parse(readFileSync('knip.json', 'utf8')), ignoreExportsUsedInFile: true }
  mkdirSync('out', { recursive: true })
  writeFileSync(configFile, JSON.stringify(config))
  const args = [
    '--config',
    configFile,
    '--production',
    '--include-entry-exports',
    '--include=exports',
    '--reporter=json',
  ]
  const { stdout } = spawnSync(join('node_modules', '.bin', 'knip'), args, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'inherit'],
    shell: process.platform === 'win32',
  })
  return JSON.parse(stdout).issues
}
