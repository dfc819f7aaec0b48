/*
 * Takes uploads from reservation to download, through the drive's routes and through the signed
 * addresses, which put and get call directly. The usual order is to begin, send the bytes and
 * complete; the tests also repeat steps, leave them out or let time pass. Usage, listings and
 * recorded effects show whether a step had its effect once, or none.
 */
import { randomBytes, randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { faults } from '../../../tests/support/services.ts'
import { mib } from '../../http/request.ts'
import { dayMs, minuteMs } from '../../store/durations.ts'
import { aDrive, aFile, md5 } from '../drive.fixture.ts'

test('a file is reserved, sent, completed once and downloaded', async () => {
  const { services, owner, put, get } = await aDrive()
  const file = aFile('表.csv', 'a,b')
  const { node, upload_url } = (await owner.call('POST /transfers/prepare', { items: [file] })).items[0].ticket
  const complete = `POST /uploads/${node.id}/complete`
  expect(await owner.call('GET /usage')).toMatchObject({ stored_bytes: 0, reserved_bytes: 3 })
  // A pending file reserves its 3 bytes but is not listed yet.
  expect(await owner.names()).toEqual([])
  expect(await owner.outcome(complete)).toBe('409 CLOUD_OBJECT_NOT_READY')

  expect(await put(upload_url, 'a,b')).toBe(200)
  expect(await owner.outcome(complete)).toBe('200')
  // A repeated completion succeeds again without a second effect, so a client that lost the answer
  // can ask once more.
  expect(await owner.outcome(complete)).toBe('200')
  expect(services.effects('drive-upload.completed')).toHaveLength(1)
  expect(await owner.call('GET /usage')).toMatchObject({ stored_bytes: 3, reserved_bytes: 0 })
  expect(await owner.call('POST /uploads', file)).toMatchObject({ already_complete: true, node: { id: node.id } })
  // An operation_id stands for one request, so another name under it is a conflict and not a
  // second file.
  expect(await owner.outcome('POST /uploads', { ...file, name: 'other' })).toBe('409 IDEMPOTENCY_CONFLICT')
  expect(await owner.call(`POST /transfers/node/${node.id}/cancel`)).toEqual({ already_complete: true })

  const { download_url } = await owner.call(`POST /nodes/${node.id}/download`)
  expect(String((await get(download_url)).bytes)).toBe('a,b')
  // Cuts the next download after its start. The reader must get an error and not take the short
  // content for the whole file.
  services.faults.next(/^GET \/objects/, faults.cutAfter(1))
  await expect(get(download_url)).rejects.toThrow('aborted')
})

test('an address takes only what it was signed for, and only in its time', async () => {
  const { services, owner, put, get } = await aDrive()
  const { node, upload_url: url } = await owner.call('POST /uploads', aFile('a', 'abc'))
  // The third argument is the digest stated with the bytes. Stating the signed one leaves the
  // length as the sole mismatch.
  expect(await put(url, 'abcd', md5('abc'))).toBe(403)
  expect(await put(url, 'xyz')).toBe(403)
  // Here length and digest are as signed but the bytes do not match the digest, hence 400 and not
  // 403.
  expect(await put(url, 'xyz', md5('abc'))).toBe(400)
  // The length in the address is covered by the signature, so it cannot be raised to suit the
  // content.
  expect(await put(url.replace('length=3', 'length=4'), 'abcd', md5('abc'))).toBe(403)
  expect((await get(url)).status).toBe(403)
  services.advanceClock(16 * minuteMs)
  expect(await put(url, 'abc')).toBe(403)
  // The upload is still pending, and none of the refused attempts has left any content behind.
  expect(await owner.outcome(`POST /uploads/${node.id}/complete`)).toBe('409 CLOUD_OBJECT_NOT_READY')
})

test('parts survive a restart, and the repeated operation lists them', async () => {
  const { services, owner, put, get } = await aDrive()
  const first = randomBytes(mib)
  const second = randomBytes(10)
  const whole = Buffer.concat([first, second])
  const upload = { ...aFile('big', whole), protocol_version: 2, part_size: mib, part_md5: [md5(first), md5(second)] }
  const { node } = await owner.call('POST /multipart', upload)
  const sign = async (part: number) => (await owner.call(`POST /multipart/${node.id}/parts/${part}`)).upload_url
  const firstUrl = await sign(1)
  const secondUrl = await sign(2)
  // The second part goes first, and the first is sent after the restart to an address signed
  // before it. The final digest shows that parts are joined by number and not by arrival.
  await put(secondUrl, second)
  await services.stop()
  await services.resume()

  expect((await owner.call('POST /multipart', upload)).completed).toEqual([2])
  expect(await owner.outcome(`POST /multipart/${node.id}/complete`)).toBe('409 CLOUD_PARTS_INCOMPLETE')
  await put(firstUrl, first)
  await owner.call(`POST /multipart/${node.id}/complete`)
  const found = await owner.call(`GET /transfers/operations/${upload.operation_id}`)
  expect(found).toMatchObject({ node: { status: 'active' }, part_size: mib, protocol_version: 2 })
  expect(md5((await get((await owner.call(`POST /nodes/${node.id}/download`)).download_url)).bytes)).toBe(md5(whole))
})

test.each(['deleted', 'expired'])('a %s upload gives its name and space back and takes no more bytes', async status => {
  const { services, owner, colleague, put } = await aDrive()
  const file = aFile('a', 'abc')
  const { node, upload_url } = await owner.call('POST /uploads', file)
  expect(await colleague.outcome(`POST /transfers/node/${node.id}/cancel`)).toBe('404 CLOUD_UPLOAD_NOT_FOUND')
  // Moving the clock is enough: no request has to end the upload before its status, space and name
  // are given back.
  if (status === 'expired') services.advanceClock(dayMs)
  else await owner.call(`POST /transfers/node/${node.id}/cancel`)

  expect((await owner.call(`GET /transfers/operations/${file.operation_id}`)).node.status).toBe(status)
  expect((await owner.call('GET /usage')).reserved_bytes).toBe(0)
  expect(await put(upload_url, 'abc')).not.toBe(200)
  // The old operation stays bound to its ended upload. The same name is free again for a new
  // operation.
  expect(await owner.outcome('POST /uploads', file)).toBe('409 CLOUD_UPLOAD_NOT_PENDING')
  expect(await owner.outcome('POST /uploads', aFile('a', 'abc'))).toBe('200')
})

test('a batch is refused file by file, and what is reserved is not asked for again', async () => {
  const { services, owner } = await aDrive()
  const taken = owner.addFile('taken')
  services.office.drive.quota.leaveFree(owner.id, 5)
  // With 5 bytes free, the first file takes 3 and leaves 2, so the second does not fit. The empty
  // one needs no space and passes even after the refusals.
  const items = [aFile('fits', 'abc'), aFile('too much', 'abc'), aFile('taken', ''), aFile('empty', '')]
  expect((await owner.call('POST /transfers/prepare', { items })).items).toMatchObject([
    { ok: true },
    { error: { code: 'CLOUD_QUOTA_EXCEEDED' } },
    { error: { code: 'CLOUD_NAME_EXISTS', existing_node_id: taken, existing_kind: 'file' } },
    { ok: true },
  ])
  // The preflight schema is strict and knows neither name nor digest.
  const planned = items.map(({ name: _name, content_md5: _md5, ...item }) => item)
  const { groups } = await owner.call('POST /transfers/preflight', { items: planned })
  // The 3 bytes are those of the refused file; what the first one has reserved is not counted
  // again.
  expect(groups).toMatchObject([{ required_bytes: 3, available_bytes: 2 }])

  // Makes room for the refused file alone, so the repeated batch passes only if the first file is
  // not reserved twice.
  services.office.drive.quota.leaveFree(owner.id, 3)
  expect((await owner.call('POST /transfers/prepare', { items })).items[1].ok).toBe(true)
})

test('of two versions that follow the same one, the later is refused', async () => {
  const { owner, colleague, grant, put } = await aDrive()
  const id = owner.addFile('a')
  grant(id, 'write')
  // The name is taken, and the refusal tells which version a new one would have to follow.
  const { expected_version_id } = (await owner.call('POST /uploads', aFile('a', ''))).detail
  const begin = (user: typeof owner, text: string) =>
    user.call(`POST /nodes/${id}/versions`, {
      operation_id: randomUUID(),
      expected_version_id,
      size_bytes: text.length,
      content_md5: md5(text),
    })
  // Both begin while the same version is current, so both are accepted. The first to complete
  // wins, here the one begun second.
  const mine = await begin(owner, 'mine')
  const theirs = await begin(colleague, 'theirs')
  await put(mine.upload_url, 'mine')
  await put(theirs.upload_url, 'theirs')

  const receipt = await colleague.call(`POST /nodes/${id}/versions/${theirs.version.id}/complete`)
  expect(receipt).toMatchObject({ node: { id, size_bytes: 6 }, version: { status: 'active' } })
  expect(await owner.outcome(`POST /nodes/${id}/versions/${mine.version.id}/complete`)).toBe(
    '409 CLOUD_VERSION_CONFLICT',
  )
  // A version that follows an outdated one is already refused at the start, before any bytes are
  // sent.
  expect((await begin(owner, 'again')).detail.code).toBe('CLOUD_VERSION_CONFLICT')
  // The replaced version can still be read by its id, with its own digest.
  const ticket = { agent_run_id: 'run', purpose: 'read', version_id: expected_version_id }
  expect((await owner.call(`POST /nodes/${id}/content-ticket`, ticket)).content_md5).toBe(md5('a'))
})
