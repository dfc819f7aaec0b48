import { cpSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { importTypeScript } from '../import-typescript.mjs'
import { quotedNodePath } from './runtime/folder.mjs'
import { describeFiles } from './runtime/manifest.mjs'

export const lockFile = 'main/browser/automation/bundle/resource-lock.ts'

/** The server also depends on the test runner, which it never loads. */
const packages = ['@playwright/mcp', 'playwright-core']
const absentBrowser =
  "#!/bin/sh\necho 'The server drives the tabs of the application, and starts no browser.' >&2\nexit 1\n"

const readJson = path => JSON.parse(readFileSync(path, 'utf8'))

/** The automation server as it ships, from the installed packages. It is put together aside, like the runtime. */
export async function buildBrowserAutomation(folder) {
  const { playwrightResourceLock: lock } = await importTypeScript(lockFile)
  const target = lock.targets[`${process.platform}-${process.arch}`]
  if (!target) throw new Error(`${lockFile} has no entry for ${process.platform}-${process.arch}`)
  const staged = `out/browser-automation-${process.pid}`
  for (const name of packages) {
    cpSync(join('node_modules', name), join(staged, 'mcp/node_modules', name), { recursive: true, dereference: true })
  }
  writeProgram(join(staged, target.nodeExecutable), `#!/bin/sh\nexec ${quotedNodePath} "$@"\n`)
  writeProgram(join(staged, target.browserExecutable), absentBrowser)
  const manifest = { ...describeSources(lock, target), files: describeFiles(staged) }
  writeFileSync(join(staged, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`)

  rmSync(folder, { recursive: true, force: true })
  renameSync(staged, folder)
}

/** The versions are those that are installed, so an upgrade that forgets the lock is refused by the desktop. */
function describeSources({ formatVersion, shell }, { nodeSha256, browserSha256 }) {
  const chromium = readJson('node_modules/playwright-core/browsers.json').browsers.find(
    ({ name }) => name === 'chromium',
  )
  return {
    formatVersion,
    mcp: readJson('node_modules/@playwright/mcp/package.json').version,
    playwright: readJson('node_modules/playwright-core/package.json').version,
    node: readJson('package.json').engines.node,
    chromium: chromium.browserVersion,
    chromiumRevision: chromium.revision,
    shell,
    platform: process.platform,
    arch: process.arch,
    nodeSha256,
    browserSha256,
  }
}

function writeProgram(path, script) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, script, { mode: 0o755 })
}
