/*
 * Takes a small runtime folder that passes, damages it in one way for each row and expects the
 * same refusal. A `Damage` works on the folder alone, so a row can change files directly or use
 * the helpers that edit the manifest or put a link in a file's place.
 */
import { chmod, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { writeManifest } from '../../../tools/build/runtime/manifest.mjs'
import { readRuntimeStatus } from './runtime-distribution.ts'
import { aRuntimeFolder } from './runtime-folder.fixture.ts'

type Damage = (folder: string) => Promise<unknown>

const inManifest =
  (change: (manifest: { files: unknown[] }) => object): Damage =>
  async folder => {
    const path = join(folder, 'manifest.json')
    const manifest = JSON.parse(await readFile(path, 'utf8'))
    // The other fields keep their values, so the changed one is what the verification must notice.
    await writeFile(path, JSON.stringify({ ...manifest, ...change(manifest) }))
  }

const linkInPlaceOf =
  (name: string): Damage =>
  async folder => {
    // The file moves out of the folder, so the link leads to the same bytes and adds no extra
    // file.
    const elsewhere = join(await temporaryFolder(), name)
    await rename(join(folder, name), elsewhere)
    await symlink(elsewhere, join(folder, name))
  }

test('a folder as the build leaves it is verified', async () => {
  expect(await readRuntimeStatus(await aRuntimeFolder())).toMatchObject({
    available: true,
    verified: true,
    version: 'Virelo Runtime 0.1.0-dev.1',
    buildId: expect.any(String),
  })
})

// `bin/manifest.json` counts as extra because only the manifest at the top is left out of the
// list. The row without `rg` writes the manifest anew, so files and manifest agree and only the
// layout's required files reveal the gap. `bwrap` may be absent, but once there it needs an
// execute bit, and 0o644 has none.
test.each<[string, Damage]>([
  ['a changed byte', folder => writeFile(join(folder, 'LICENSE'), 'LICENCE')],
  ['an extra file', folder => writeFile(join(folder, 'bin/manifest.json'), '')],
  ['a missing file', folder => rm(join(folder, 'LICENSE'))],
  ['a link to the right bytes', linkInPlaceOf('LICENSE')],
  ['a link to the right manifest', linkInPlaceOf('manifest.json')],
  ['no manifest', folder => rm(join(folder, 'manifest.json'))],
  ['files in another order', inManifest(({ files }) => ({ files: files.toReversed() }))],
  ['another processor', inManifest(() => ({ arch: 'mips' }))],
  ['another protocol', inManifest(() => ({ protocolVersion: 'app-server-v3' }))],
  ['another entry program', inManifest(() => ({ size: 1 }))],
  ['a helper that was never there', folder => rm(join(folder, 'divur-path/rg')).then(() => writeManifest(folder))],
  ['an optional program that cannot run', folder => chmod(join(folder, 'runtime-resources/bwrap'), 0o644)],
])('%s asks for a new installation', async (_, damage) => {
  // A refusal logs its reason through `console.warn`; this keeps the expected line out of the test
  // output.
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {})
  const target = await aRuntimeFolder()
  await damage(target.folder)

  expect(await readRuntimeStatus(target)).toEqual({
    available: false,
    verified: false,
    message: '智能体执行服务缺失或校验失败，请重新安装最新版本。',
  })
})
