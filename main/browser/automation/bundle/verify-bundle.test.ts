/*
 * Checks that a bundle is accepted as assembled and refused after a single change to it. The small
 * bundle built here gets a manifest made by the same listing function that the verification uses,
 * so it passes until a test spoils it. One test uses the assembled resources instead.
 */
import { chmod, mkdir, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts'
import { playwrightResourceLock as lock } from './resource-lock.ts'
import { listBundleFiles, verifyPlaywrightBundle } from './verify-bundle.ts'

const machine = { platform: 'linux', arch: 'x64' }

async function aBundle() {
  const folder = join(await temporaryFolder(), 'bundle')
  const at = (path: string) => join(folder, path)
  for (const path of ['node/bin/node', 'browser/chrome', lock.entry]) {
    await mkdir(dirname(at(path)), { recursive: true })
    // Executable, since the verification asks for that of the two programs outside Windows. The
    // content is the file's own path, so the digests differ.
    await writeFile(at(path), path, { mode: 0o755 })
  }
  await symlink('chrome', at('browser/current'))
  // Lists the files anew at each call, then lets `changes` override single fields.
  async function writeManifest(changes = {}): Promise<void> {
    const manifest = { ...lock, ...lock.targets['linux-x64'], ...machine, files: await listBundleFiles(folder) }
    await writeFile(at('manifest.json'), JSON.stringify({ ...manifest, ...changes }))
  }
  await writeManifest()
  return { folder, at, writeManifest }
}

test('the bundle that the build assembles passes, on its own kind of machine only', async () => {
  const folder = 'resources/playwright-mcp'
  expect(await verifyPlaywrightBundle(folder)).toMatchObject({ entry: join(folder, lock.entry) })
  // This platform is in the lock, so the refusal comes from comparing the manifest; `aix` has no
  // target and fails before the manifest is read.
  await expect(verifyPlaywrightBundle(folder, { platform: 'win32', arch: 'x64' })).rejects.toThrow('source mismatch')
  await expect(verifyPlaywrightBundle(folder, { platform: 'aix', arch: 'x64' })).rejects.toThrow('resource platform')
})

// Each case expects the message of one particular check. The case without an entry rewrites the
// manifest after the removal, as otherwise the file comparison would fail first.
test.for<[string, (bundle: Awaited<ReturnType<typeof aBundle>>) => Promise<unknown>, string]>([
  ['a changed file', ({ at }) => writeFile(at(lock.entry), 'other'), 'differ from manifest'],
  ['one more file', ({ at }) => writeFile(at('mcp/extra.js'), ''), 'differ from manifest'],
  ['a link that leads out', ({ at }) => symlink('../..', at('mcp/out')), 'link escapes bundle'],
  ['an absolute link', ({ at }) => symlink(at('browser/chrome'), at('mcp/in')), 'link escapes bundle'],
  ['no manifest', ({ at }) => rm(at('manifest.json')), 'Invalid Playwright manifest'],
  ['another server', ({ writeManifest }) => writeManifest({ mcp: '0.0.1' }), 'differs from lock'],
  ['another archive', ({ writeManifest }) => writeManifest({ nodeSha256: 'f'.repeat(64) }), 'source mismatch'],
  [
    'no entry',
    ({ at, writeManifest }) => rm(at(lock.entry)).then(() => writeManifest()),
    'Missing Playwright entrypoint',
  ],
  ['a Node that can’t be run', ({ at }) => chmod(at('node/bin/node'), 0o644), 'EACCES'],
])('a bundle with %s is refused', async ([, spoil, reason]) => {
  const bundle = await aBundle()
  // Passing here first shows that the later refusal comes from the change.
  await verifyPlaywrightBundle(bundle.folder, machine)
  await spoil(bundle)
  await expect(verifyPlaywrightBundle(bundle.folder, machine)).rejects.toThrow(reason)
})
