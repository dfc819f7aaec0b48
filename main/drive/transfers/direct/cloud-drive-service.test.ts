/*
 * Tests the drive service's direct downloads and its saves outside any task, against local
 * services that can be told to fail. Each suite wraps `someTransfers` in its own setup: downloads
 * get an existing target file and a ticket that can be altered, saves get a project of source
 * files. The tests look beyond the answers to what is left on disk, in the drive and in the
 * journals. Those about continuing a save break it with a fault and then repeat the same call.
 */
import { randomBytes } from 'node:crypto'
import { readdir, readFile, symlink } from 'node:fs/promises'
import { describe, expect, test } from 'vitest'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { faults } from '../../../../tests/support/services.ts'
import { failureOf } from '../../../account/account.fixture.ts'
import { md5, someTransfers } from '../transfers.fixture.ts'

/**
 * These match the requests that carry file bytes, and so leave out the one that fetches the
 * ticket.
 */
const get = /^GET \/objects/
const put = /^PUT \/objects/

describe('a download', () => {
  /** The chosen file exists already. `ticket` overrides what the service says of the drive's file. */
  async function aDownload(ticket: object = {}) {
    const transfers = await someTransfers({ 'chosen.txt': 'before' })
    const { services, service, dialog, local, folder } = transfers
    const nodeId = transfers.addFile('table.csv', 'a,b\n1,2\n')
    dialog.path = local('chosen.txt')
    // Takes the service's real answer and lays `ticket` over it, so a test spoils one field while
    // the others stay valid.
    services.faults.always(/download$/, async work => {
      const reply = await work()
      const said = 'body' in reply && JSON.parse(reply.body.toString())
      return { reply: { ...reply, body: Buffer.from(JSON.stringify({ ...said, ...ticket })) } }
    })
    // Lists the folder as well as reading the file, so a leftover temporary file would show up
    // too.
    const onDisk = async () => [await readdir(folder), await readFile(local('chosen.txt'), 'utf8')]
    return { ...transfers, onDisk, download: () => service.download(nodeId) }
  }
  const untouched = [['chosen.txt'], 'before']
  const noDigest = { content_md5: null }

  test('replaces the chosen file, the second time from the cache', async () => {
    const { download, onDisk, dialog } = await aDownload()
    expect(await download()).toEqual({ saved: true, cache_hit: false })
    expect(await download()).toEqual({ saved: true, cache_hit: true })
    // An undefined path plays the part of a dismissed dialog. The final check shows that this
    // third call changed nothing.
    dialog.path = undefined
    expect(await download()).toEqual({ cancelled: true })
    expect(await onDisk()).toEqual([['chosen.txt'], 'a,b\n1,2\n'])
  })

  test('without a digest never comes from the cache', async () => {
    const { download, services } = await aDownload(noDigest)
    // The answer has no `cache_hit` at all, and the two requests counted below show that the bytes
    // were fetched anew.
    expect(await download()).toEqual({ saved: true })
    expect(await download()).toEqual({ saved: true })
    expect(services.requests(get)).toHaveLength(2)
  })

  // The long name has 94 characters but takes 274 bytes in UTF-8, as 90 × 3 + 4, which is more
  // than the 255 that common Linux file systems allow.
  test.each([
    ['a folder that has gone', 'gone/table.csv'],
    ['a name that is too long', `${'长'.repeat(90)}.csv`],
  ])('to %s blames the place', async (_, chosen) => {
    const { download, onDisk, dialog, local } = await aDownload()
    dialog.path = local(chosen)
    expect(await failureOf(download())).toMatch(/^CLOUD_DOWNLOAD_FAILED 无法保存到所选位置/)
    expect(await onDisk()).toEqual(untouched)
  })

  const redirect = () => faults.answerWith(302, '', { location: '/objects/elsewhere' })
  // The stored file has 8 bytes. The wrong body also has 8, so its length gives nothing away and
  // only the digest differs, while nine times `x` is one byte too many. `noDigest` leads past the
  // cache, and so does a declared size of 513 MiB although that ticket keeps its digest. Through
  // the cache any error will do; past it the particular error matters.
  test.each([
    ['is cut', {}, () => faults.cutAfter(3), /./],
    ['is wrong', {}, () => faults.answerWith(200, 'a,b\n6,6\n'), /./],
    ['is redirected', {}, redirect, /./],
    ['is cut, past the cache', noDigest, () => faults.cutAfter(3), /^NETWORK_UNAVAILABLE/],
    [
      'is too long, past the cache',
      noDigest,
      () => faults.answerWith(200, 'x'.repeat(9)),
      /下载内容超过服务端声明的大小/,
    ],
    ['is too short, past the cache', { size_bytes: 513 * MiB }, () => faults.answerWith(200, 'x'), /文件下载不完整/],
    ['is redirected, past the cache', noDigest, redirect, /^CLOUD_DOWNLOAD_FAILED/],
  ])('that %s leaves the chosen file as it was, and nothing beside it', async (_, ticket, fault, failure) => {
    const { download, onDisk, services } = await aDownload(ticket)
    // The fault is armed for one request only. A silent retry would meet a healthy service and
    // succeed, which the rejection and the count of one both rule out.
    services.faults.next(get, fault())
    await expect(download()).rejects.toSatisfy(({ code, message }) => failure.test(`${code} ${message}`))
    expect(await onDisk()).toEqual(untouched)
    expect(services.requests(get).length).toBe(1)
  })

  // In the first address `bucket` and `local` fit the pattern of a bucket host, which leaves
  // `elsewhere.example` as the domain, and that is not the storage's. The second digest is not the
  // base64 form of an MD5, which has 24 characters.
  test.each([
    [{ download_url: 'https://bucket.cos.local.elsewhere.example/x' }, '云盘存储地址无效。'],
    [{ content_md5: 'short' }, '云盘文件信息无效。'],
  ])('with the ticket %j is not begun', async (ticket, message) => {
    const { download, services } = await aDownload(ticket)
    expect(await failureOf(download())).toBe(`CLOUD_STORAGE_INVALID ${message}`)
    expect(services.requests(get)).toEqual([])
  })

  // Runs once through the cache and once past it, since both ways must stop in the same manner.
  test.each([{}, noDigest])('admits no second, and ends with its account (%j)', async ticket => {
    const { download, onDisk, services, account, cache, root } = await aDownload(ticket)
    // Holding the request keeps the first download under way while the second is refused and the
    // account signs out.
    const held = services.hold(get)
    const outcome = failureOf(download())
    await held.arrived
    expect(await failureOf(download())).toBe('BUSY 请等待当前文件传输完成。')
    // Read before the logout, because `accountKey()` throws once nobody is signed in.
    const accountKey = account.accountKey()
    await account.logout()
    await cache.clearAccount(accountKey)
    expect(await outcome).toBe('SESSION_CHANGED 账户已变更，文件传输已停止。')
    expect(await onDisk()).toEqual(untouched)
    expect(await readdir(root)).toEqual([])
  })
})

describe('a save outside any task', () => {
  async function aProject(files: Parameters<typeof someTransfers>[0]) {
    const transfers = await someTransfers(files)
    // `more` is spread last, so a test can add fields or replace the defaults.
    const save = (sourcePath: string, more = {}) =>
      transfers.service.saveLocal({ projectId: 'p', sourcePath, parentId: null, ...more })
    return { ...transfers, save }
  }

  test('gives up a small file that failed, and makes a new version', async () => {
    const { service, services, dialog, local, save, inDrive } = await aProject({ 'a.txt': '', 'b.txt': 'b' })
    dialog.path = local('a.txt')
    // The file is empty and is still sent with a PUT, so the fault strikes. Uploaded alone an
    // empty file is accepted, whereas one inside a folder is refused further below.
    services.faults.next(put, faults.answerWith(500))
    expect(await failureOf(service.upload(null))).toBe('CLOUD_UPLOAD_FAILED 文件上传未完成，请重试。')
    expect(inDrive()).toEqual({})
    const { id } = (await service.upload(null)) as { id: string }
    // The new version takes its bytes from `b.txt` but belongs to the node of `a.txt`, so the
    // drive still shows one file under the old name.
    expect(await save('b.txt', { versionNodeId: id })).toMatchObject({ version: { status: 'active' } })
    expect(inDrive()).toEqual({ 'a.txt': md5('b') })
    // An expected version without the node it belongs to is refused.
    expect(await failureOf(save('b.txt', { expectedVersionId: id }))).toBe('INVALID_INPUT 版本保存参数无效。')
  })

  test('continues a large file when it is chosen again', async () => {
    const big = randomBytes(8 * MiB + 1)
    const { services, save, journals, bytesReceived } = await aProject({ 'big.bin': big })
    // Only the request for the second part is lost. The bytes received over both attempts add up
    // to the file's length exactly, so the repeated save sent nothing that had already arrived.
    services.faults.next(/parts\/2$/, faults.dropRequest())
    await expect(save('big.bin')).rejects.toThrow()
    expect(await save('big.bin')).toMatchObject({ status: 'active', content_md5: md5(big) })
    expect(bytesReceived()).toBe(big.length)
    // A finished upload leaves no entry behind in the journal of parts.
    expect(await journals.parts.read()).toEqual([])
  })

  // The four entries are the folder itself, `a.txt`, `s` and `s/b.txt`; `.git` and the symbolic
  // link are not counted.
  test('continues a folder under the same operations, unless it has changed', async () => {
    const { services, save, local, write, inDrive } = await aProject({
      'd/a.txt': 'a',
      'd/.git': 'x',
      'd/s/b.txt': 'b',
    })
    await symlink(local('d/a.txt'), local('d/link'))
    // The spaces around the name are trimmed, as the drive shows `copy` in the end.
    const saveFolder = () => save('d', { destinationName: ' copy ' })
    // The answer to the first folder request is lost, so nothing counts as completed. Key 1 checks
    // only the second failure, an entry that had no parent to go into.
    services.faults.next(/folders$/, faults.loseAnswer())
    expect(await saveFolder()).toMatchObject({
      total: 4,
      completed: 0,
      failures: { 1: { code: 'CLOUD_PARENT_UNAVAILABLE' } },
    })
    // One PUT fails, and the other three entries are completed in spite of it.
    services.faults.next(put, faults.dropRequest())
    expect(await saveFolder()).toMatchObject({ completed: 3, failures: [{ path: 'a.txt' }] })
    // A pause of 25 hours does not make the save start over: the last run adds the missing file,
    // and the drive holds each entry once.
    services.advanceClock(25 * 3_600_000)
    expect(await saveFolder()).toMatchObject({ completed: 4, failures: [] })
    expect(inDrive()).toEqual({ copy: 'folder', 'copy/a.txt': md5('a'), 'copy/s': 'folder', 'copy/s/b.txt': md5('b') })
    // The source no longer matches what was saved under these operations, so the same call is
    // refused even though the earlier save was complete.
    await write('d/a.txt', 'edited')
    expect(await failureOf(saveFolder())).toMatch(/^CLOUD_FOLDER_CHANGED/)
  })

  // In the second case 200 files and the folder itself make 201 entries, one above the limit. In
  // the third, twenty folders lie below `d`. The empty drive afterwards shows that not even the
  // top folder was created.
  test.each([
    [{ 'd/empty': '' }, '文件须大于 0 字节'],
    [Object.fromEntries(Array.from({ length: 200 }, (_, index) => [`d/${index}`, 'x'])), '单次最多保存 200 个'],
    [{ [`d/${'s/'.repeat(20)}a`]: 'x' }, '层级不能超过 20 层'],
  ])('refuses a folder beyond its limits as a whole (%#)', async (files, message) => {
    const { save, inDrive } = await aProject(files)
    await expect(save('d')).rejects.toThrow(message)
    expect(inDrive()).toEqual({})
  })

  test('never writes over a journal that it cannot read', async () => {
    const { save, journals } = await aProject({ 'd/a.txt': 'a' })
    // This entry has a key and nothing else. Finding it unchanged after the refusal shows that the
    // save did not replace the journal with a fresh one.
    await journals.folders.write([{ key: 'damaged' }])
    expect(await failureOf(save('d'))).toMatch(/^CLOUD_RESUME_INVALID/)
    expect(await journals.folders.read()).toEqual([{ key: 'damaged' }])
  })
})
