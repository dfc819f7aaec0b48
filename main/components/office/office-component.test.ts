/*
 * Runs the Office component and its converter against a local host that publishes a small
 * stand-alone archive, whose program is a shell script where a test supplies one. Each test builds
 * its own computer, a fresh root folder with its own services, and may start several components on
 * that root as an application would after a restart. Faults are laid on the host before the
 * component asks for anything. The tests then compare error codes, the published state and what is
 * left on disk or running.
 */
import { existsSync } from 'node:fs'
import { appendFile, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { processesNaming } from '../../../tests/support/machine/processes.ts'
import { publishOffice, trustIn } from '../../../tests/support/samples/small-components.ts'
import { faults, startServices, type TestServices } from '../../../tests/support/services.ts'
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts'
import type { Target } from '../target.ts'
import { OfficeComponent } from './office-component.ts'
import { OfficeConverter } from './office-converter.ts'

const archiveRequest = /\.tar\.gz/

async function aComputer(changes?: Parameters<typeof publishOffice>[1]) {
  const [services, root] = await Promise.all([startServices(), temporaryFolder()])
  await publishOffice(services, changes)
  const messages: string[] = []
  // A second call works on the same root, so it finds what the first component stored. The target
  // replaces the platform and architecture that come with the trust, and the messages of all
  // components started here gather in one list.
  async function start(target?: Target) {
    const office = new OfficeComponent({ root, trust: { ...trustIn(services), ...target }, retryDelayMs: 1 })
    office.events.on('change', ({ message }) => messages.push(message))
    onTestFinished(() => office.dispose())
    await office.initialize()
    return office
  }
  const office = await start()
  const folder = join(root, 'conversion')
  const converter = (timeoutMs?: number) => new OfficeConverter({ folder, acquire: () => office.acquire(), timeoutMs })
  const convert = (text: string) => converter().convert('报告.DOCX', Buffer.from(text))
  return { services, root, office, start, messages, folder, converter, convert }
}

test('is asked for, installed despite two failed attempts, verified, damaged, mended without the host, and removed', async () => {
  const { services, office, start, messages, convert } = await aComputer()
  await expect(convert('text')).rejects.toMatchObject({ code: 'OFFICE_REQUIRED' })
  // The first archive request gets a 503 and the second breaks off after 100 bytes, so the third
  // attempt succeeds and two retry messages are expected below.
  services.faults.next(archiveRequest, faults.answerWith(503))
  services.faults.next(archiveRequest, faults.cutAfter(100))
  const installing = office.ensureReady()
  await expect(convert('text')).rejects.toMatchObject({ code: 'OFFICE_BUSY' })
  const program = await installing
  expect(messages.filter(message => message.includes('重试（'))).toHaveLength(2)
  expect(String(await convert('text'))).toMatch(/^%PDF-/)
  expect((await start()).state).toMatchObject({ phase: 'ready', version: '1.0.0' })

  // With the host gone, the descriptor can't be fetched, and the install falls back to the archive
  // kept under downloads. The appended text changes the program's digest, which is what makes the
  // verification report it missing.
  await services.stop()
  await appendFile(program, 'changed')
  expect((await office.manage('verify')).phase).toBe('missing')
  await office.ensureReady()
  // Nothing has verified the installation since, so the component still takes it for whole. The
  // check for the program in acquire notices the loss and forgets the installation, which lets the
  // next ensureReady mend it.
  await rm(program)
  await expect(convert('text')).rejects.toThrow('Office 组件已移除，请选择重新安装。')
  await office.ensureReady()
  expect(await office.manage('remove')).toMatchObject({ phase: 'missing', active: 0 })
  expect(existsSync(program)).toBe(false)
})

const answering =
  (request: RegExp, ...reply: Parameters<typeof faults.answerWith>) =>
  (services: TestServices) =>
    services.faults.next(request, faults.answerWith(...reply), 3)
const publishing = (changes: Parameters<typeof publishOffice>[1]) => (services: TestServices) =>
  publishOffice(services, changes)

// Each row holds the expected code, words from the published message, and the change that provokes
// them. An installedBytes of 2 ** 52 exceeds the free space before the archive is requested, while
// 10 passes that check and stops the unpacking at its limit. The last script answers the version
// check properly and writes "no" as its PDF, so only the conversion check can fail.
test.each<[string, string, (services: TestServices) => unknown]>([
  ['OFFICE_CONFIG', '配置无效', answering(/descriptor/, 200, { keyId: 'forged' })],
  ['OFFICE_NETWORK', '已尝试 3 次', answering(archiveRequest, 503)],
  ['OFFICE_DOWNLOAD', '暂不可用', answering(archiveRequest, 404)],
  ['OFFICE_INSTALL', '准备失败', answering(archiveRequest, 302, '', { location: '/developers' })],
  ['OFFICE_CHECKSUM', '大小不匹配', answering(archiveRequest, 200, Buffer.alloc(100_000))],
  ['OFFICE_CHECKSUM', '下载校验失败', answering(archiveRequest, 200, 'short')],
  ['OFFICE_CHECKSUM', '入口校验失败', publishing({ executableSha256: 'a'.repeat(64) })],
  ['OFFICE_DISK', '无法安装', publishing({ installedBytes: 2 ** 52 })],
  ['OFFICE_ARCHIVE', '结构无效', publishing({ more: [{ name: 'LibreOffice/out', linkname: '../../..' }] })],
  ['OFFICE_ARCHIVE', '结构无效', publishing({ installedBytes: 10 })],
  ['OFFICE_HEALTH', '版本检查失败', publishing({ libreOfficeVersion: '9.9' })],
  [
    'OFFICE_HEALTH',
    '转换检查失败',
    publishing({ script: '[ "$1" = --version ] && echo 7.4.7 || echo no > document.pdf' }),
  ],
])('fails with %s (%s), leaves nothing half done, and succeeds the next time', async (code, words, arrange) => {
  const { services, root, office } = await aComputer()
  await arrange(services)
  await expect(office.ensureReady()).rejects.toMatchObject({ code })
  expect(office.state).toMatchObject({ phase: 'error', message: expect.stringContaining(words) })
  expect(JSON.parse(await readFile(join(root, 'last-error.json'), 'utf8')).error.code).toBe(code)
  // These names cover a broken-off download, a staged folder, and the folder of finished
  // installations, which is created only once the checks have passed.
  expect((await readdir(root, { recursive: true })).filter(path => /partial|install|versions/.test(path))).toEqual([])

  services.faults.clear()
  // The additional entry gives the archive other bytes and therefore another digest, so this
  // success needs the new descriptor and a new download.
  await publishOffice(services, { more: [{ name: 'LibreOffice/mended' }] })
  await office.ensureReady()
})

test('a stored descriptor is verified at each start, and other systems have none', async () => {
  const { root, office, start } = await aComputer()
  await office.ensureReady()
  const onMac = await start({ platform: 'darwin', arch: 'arm64' })
  expect(onMac.state.phase).toBe('unavailable')
  await expect(onMac.ensureReady()).rejects.toMatchObject({ code: 'OFFICE_UNAVAILABLE' })
  const path = join(root, 'descriptor.json')
  // The other fields stay as they were and the installed files are whole, so the signature alone
  // must make the next start reject the descriptor. Without a descriptor there is no installation
  // to look for.
  await writeFile(
    path,
    JSON.stringify({ ...JSON.parse(await readFile(path, 'utf8')), signature: `${'A'.repeat(86)}==` }),
  )
  expect((await start()).state.phase).toBe('missing')
})

test('a damaged or endless conversion leaves no process or folder, and the next one works', async () => {
  const { office, folder, converter, convert } = await aComputer()
  await office.ensureReady()
  // Sandboxed commands can write among the temporary files, so nothing may go there.
  vi.stubEnv('TMPDIR', '/nowhere')
  // A stubbed variable outlives its test unless it is undone, and later tests would then look for
  // their temporary files in a folder that doesn't exist.
  onTestFinished(() => void vi.unstubAllEnvs())
  const failed = { code: 'OFFICE_PREVIEW_FAILED' }
  await expect(convert('damaged')).rejects.toMatchObject(failed)
  await expect(converter(300).convert('a.doc', Buffer.from('endless'))).rejects.toMatchObject(failed)
  // The format is checked before a lease is acquired, hence a code of its own instead of the one
  // for a failed conversion.
  await expect(converter().convert('a.txt', Buffer.from('text'))).rejects.toMatchObject({ code: 'FORMAT' })
  await convert('text')

  // The expectation is attached at once but awaited only after the disposal, so the rejection in
  // between doesn't count as unhandled.
  const endless = expect(convert('endless')).rejects.toMatchObject(failed)
  // Waiting for running processes makes sure that the removal below meets a conversion that holds
  // its lease.
  await expect.poll(async () => (await processesNaming(folder)).length).toBeGreaterThan(1)
  await expect(office.manage('remove')).rejects.toMatchObject({ code: 'OFFICE_BUSY' })
  await office.dispose()
  await endless
  // The converter deletes its folder before it gives the lease back, so one look is enough.
  // Processes may take a moment to vanish from the system's list, so they are polled.
  expect(existsSync(folder)).toBe(false)
  await expect.poll(() => processesNaming(folder)).toEqual([])
})

test('a table of text that is named like a workbook keeps its columns', async () => {
  // This program writes its own arguments into the PDF, which lets the test read the import filter
  // that it was given.
  const script = '[ "$1" = --version ] && echo 7.4.7 || echo "%PDF- $*" > document.pdf'
  const { office, converter } = await aComputer({ script })
  await office.ensureReady()
  const filterFor = async (content: string | Buffer) =>
    /csv \(StarCalc\):\S+/.exec(String(await converter().convert('peaks.xls', Buffer.from(content))))?.[0]
  expect(await filterFor('# 峰\nchr1\t3094868\n')).toBe('csv (StarCalc):9,34,76')
  // The byte b7 can't begin a character in UTF-8 and 09 is the tab, so the bytes count as a table
  // in the other encoding, number 85.
  expect(await filterFor(Buffer.from('b7e50931', 'hex'))).toBe('csv (StarCalc):9,34,85')
  // Both contain a tab, so something else must rule them out: the first begins with markup after
  // its byte order mark and line break, the second contains a zero byte.
  for (const other of ['\ufeff\n<table>\t</table>', '\xd0\xcf\0\t']) expect(await filterFor(other)).toBeUndefined()
})

test('the converter sees neither the files of the user nor the network', async () => {
  const secret = join(await temporaryFolder(), 'secret')
  await writeFile(secret, 'the secret')
  // The version call leaves early. Any other call tries to read the secret and then lists the
  // network interfaces, and its output still begins as a PDF must, so it passes the health check
  // during installation.
  const script = `[ "$1" = --version ] && echo 7.4.7 && exit
{ echo %PDF-; cat ${secret}; cat /proc/net/dev; } > document.pdf`
  const { office, convert } = await aComputer({ script })
  await office.ensureReady()
  const seen = String(await convert('text'))
  expect(seen).not.toContain('the secret')
  // A network namespace of its own shows just the loopback interface, where the computer's own
  // would add names such as eth0 or wlan0.
  expect(seen.match(/^\s*(lo|e\w+|w\w+):/gm)?.map(name => name.trim())).toEqual(['lo:'])
})
