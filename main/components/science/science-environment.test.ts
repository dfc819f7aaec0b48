import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { beforeAll, expect, onTestFinished, test } from 'vitest'
import { bundleProgram } from '../../../tests/support/machine/programs.ts'
import { smallDisk } from '../../../tests/support/machine/small-disk.ts'
import { publishScience, trustIn } from '../../../tests/support/samples/small-components.ts'
import { faults, startServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import { type ScienceDependencies, ScienceEnvironment } from './science-environment.ts'

const manifestRequest = /stable\.json/
const archiveRequest = /science-base\.tar/
const general = '计算环境准备失败，可重试。现有环境未被替换。'

let unpacker: string
beforeAll(async () => {
  unpacker = await bundleProgram('workers/pixi-unpack.ts')
})

async function aComputer(given?: string) {
  const services = await startServices()
  const root = given ?? join(await temporaryFolder(), "O'Brien 的环境")
  const published = await publishScience(services)
  async function start(changes: Partial<ScienceDependencies> = {}) {
    const tools = { unpacker, folder: 'resources/science' }
    const science = new ScienceEnvironment({ root, tools, appVersion: '0.1.0', trust: trustIn(services), ...changes })
    onTestFinished(() => science.close())
    await science.initialize()
    return science
  }
  return { services, root, published, start, science: await start(), versions: () => readdir(join(root, 'versions')) }
}

test('installs, is found again at the next start, and lends its interpreters', async () => {
  const { science, start, root } = await aComputer()
  expect((await science.acquire()).instructions).toContain('is not installed')
  await science.install()
  expect(science.state).toMatchObject({ phase: 'ready', version: '1.0.0', progress: 100 })
  await science.install()
  expect(science.state.message).toBe('此计算环境已安装。')

  const restarted = await start()
  const { env, instructions, release } = await restarted.acquire()
  const other = await restarted.acquire()
  expect(instructions).toContain(`Python: ${env.PATH?.split(':')[0]}/python.`)
  // A sandboxed command may write to the temporary folder, so nothing that is run at a start lies there.
  for (const name of ['PYTHONPATH', 'R_PROFILE_USER', 'R_ENVIRON_USER']) {
    expect(dirname(dirname(env[name] ?? ''))).toBe(join(root, 'sessions'))
  }
  release()
  release()
  expect(restarted.state).toMatchObject({ phase: 'ready', activeSessions: 1 })
  other.release()
  await restarted.close()
  expect(existsSync(env.TMPDIR ?? '')).toBe(false)
  expect(await readdir(join(root, 'sessions'))).toEqual([])
  expect((await start({ appVersion: '0.0.9' })).state.phase).toBe('absent')
})

test('a cut download resumes at the byte that it had reached, or starts over when the host ignores the range', async () => {
  const { science, services, root, published } = await aComputer()
  const partial = join(root, 'downloads', `${published.sha256}.tar.partial`)
  const whole = await readFile(join(published.folder, published.file))
  services.faults.next(archiveRequest, faults.cutAfter(1000))
  await science.install()
  expect(science.state).toMatchObject({ phase: 'error', message: general })

  await writeFile(partial, whole.subarray(0, 1000))
  services.faults.next(archiveRequest, faults.answerWith(206, whole, { 'content-range': 'bytes 0-9/10' }))
  await science.install()
  expect(science.state.message).toBe('下载续传范围无效，请重试。')
  await science.install()
  expect(science.state.phase).toBe('ready')
  expect(services.requests(archiveRequest).at(-1)?.headers.range).toBe('bytes=1000-')

  await rm(partial.replace('.partial', ''))
  await writeFile(partial, 'not the beginning')
  services.faults.next(archiveRequest, faults.answerWith(200, whole))
  await science.install({ repair: true })
  expect(science.state.phase).toBe('ready')
})

test('whatever goes wrong with a new version, the old one stays in use', async () => {
  const { science, services, start, versions } = await aComputer()
  await science.install()
  const installed = await versions()
  const answer =
    (request: RegExp, ...reply: Parameters<typeof faults.answerWith>) =>
    () =>
      services.faults.next(request, faults.answerWith(...reply))
  const failures: [string, () => unknown][] = [
    ['计算环境下载尚不可用，可导入随本地候选提供的环境包，或稍后重试。', answer(manifestRequest, 503)],
    ['计算环境清单过大。', answer(manifestRequest, 200, ' '.repeat(2_000_001))],
    ['计算环境清单无效或与当前应用不兼容。', answer(manifestRequest, 200, { keyId: 'forged' })],
    [general, answer(manifestRequest, 302, '', { location: '/developers' })],
    ['计算环境下载失败，请重试。', answer(archiveRequest, 404)],
    ['环境包大小无效。', answer(archiveRequest, 200, Buffer.alloc(500_000))],
    ['环境包校验失败。', answer(archiveRequest, 200, 'something else')],
    ['可用空间不足，无法部署计算环境。', () => publishScience(services, { installedBytes: 2 ** 52 })],
    [general, () => publishScience(services, { more: [{ name: 'env/../../escaped' }] })],
    [general, () => publishScience(services, { script: 'exit 1' })],
  ]
  for (const [message, arrange] of failures) {
    await publishScience(services, { version: '2.0.0' })
    await arrange()
    await science.install()
    expect(science.state).toMatchObject({ phase: 'error', message })
    expect(await versions()).toEqual(installed)
  }
  expect((await start()).state).toMatchObject({ phase: 'ready', version: '1.0.0' })
})

test('a disk that fills up during the download leaves an installation that succeeds later', async context => {
  const disk = await smallDisk(context, 1024 * 1024)
  const { science, services } = await aComputer(disk.folder)
  const held = services.hold(archiveRequest)
  const done = science.install()
  await held.arrived
  await disk.fill()
  held.release()
  await done
  expect(science.state).toMatchObject({ phase: 'error', message: general })
  await disk.repair()
  await science.install()
  expect(science.state.phase).toBe('ready')
})

test('a cancel ends the health check, and meanwhile another process and a cleanup are refused', async () => {
  const { science, services, start, versions } = await aComputer()
  await publishScience(services, { script: 'sleep 1000' })
  const done = science.install()
  await expect.poll(() => science.state.phase).toBe('checking')
  await expect(science.cleanup()).rejects.toThrow('环境准备中')
  const other = await start()
  await other.install()
  expect(other.state.message).toBe('另一项环境安装正在进行，请稍后重试。')
  science.cancel()
  await done
  expect(science.state.phase).toBe('cancelled')
  expect(await versions()).toEqual([])
})

test('a deployment that a session holds is neither repaired, nor installed anew, nor cleaned away', async () => {
  const { science, services, published, root, versions, start } = await aComputer()
  const inUse = '该环境仍被会话使用，请关闭相关会话后修复。'
  await science.install()
  const lease = await science.acquire()
  await science.install({ repair: true })
  expect(science.state.message).toBe(inUse)

  await publishScience(services, { version: '2.0.0' })
  await science.install()
  services.office.shelf.put('science', published)
  await science.install()
  expect(science.state.message).toBe(inUse)
  await science.cleanup()
  expect((await versions()).length).toBe(2)
  expect(existsSync(join(root, 'downloads'))).toBe(false)

  lease.release()
  await science.install()
  await science.install({ repair: true })
  await science.cleanup()
  expect(await versions()).toEqual([expect.stringMatching(/^1\.0\.0-linux-x64-\w{16}-repair-/)])
  expect((await start()).state.phase).toBe('ready')
})

test('an environment that was deleted by hand keeps no session from starting, and is installed anew', async () => {
  const { science, root } = await aComputer()
  const deleteIt = () => rm(join(root, 'versions'), { recursive: true })
  await science.install()
  await deleteIt()
  expect((await science.acquire()).instructions).toContain('is not installed')
  expect(science.state.phase).toBe('absent')
  await science.install()
  await deleteIt()
  await science.install()
  expect((await science.acquire()).instructions).toContain('Python: ')
})

test('the application starts while the disk is missing that the folder links to', async () => {
  const folder = await temporaryFolder()
  const link = join(folder, 'environments')
  await symlink(join(folder, 'disk', 'environments'), link)
  const { science } = await aComputer(link)
  expect(science.state.phase).toBe('absent')
  await science.install()
  expect(science.state).toMatchObject({ phase: 'error', message: general })
  await mkdir(join(folder, 'disk', 'environments'), { recursive: true })
  await science.install()
  expect(science.state.phase).toBe('ready')
})

test('an environment whose disk comes late is used as it is, and not cleaned away', async () => {
  const { science, start, services, root } = await aComputer()
  await science.install()
  await rename(root, `${root} away`)
  const restarted = await start()
  expect((await restarted.acquire()).instructions).toContain('is not installed')

  await rm(root, { recursive: true })
  await rename(`${root} away`, root)
  await restarted.cleanup()
  await restarted.install()
  expect(restarted.state).toMatchObject({ phase: 'ready', message: '此计算环境已安装。' })
  expect((await restarted.acquire()).instructions).toContain('Python: ')
  expect(services.requests(archiveRequest).length).toBe(1)
})

test('an imported archive must be the one that its manifest names, and a wrong one spares a begun download', async () => {
  const { science, services, root, published } = await aComputer()
  const partial = join(root, 'downloads', `${published.sha256}.tar.partial`)
  await mkdir(dirname(partial))
  await writeFile(partial, 'begun')
  const address = `${services.origin}/updates/vrd/environments/science-base/linux-x64/stable.json`
  const envelope = await (await fetch(address)).json()
  const other = await publishScience(services)
  await services.stop()
  await science.install({ imported: { envelope, payload: join(other.folder, other.file) } })
  expect(science.state.message).toBe('环境包校验失败，请重新获取完整环境包。')
  expect(await readFile(partial, 'utf8')).toBe('begun')
  await science.install({ imported: { envelope, payload: join(published.folder, published.file) } })
  expect(science.state.phase).toBe('ready')
})
