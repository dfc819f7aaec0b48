/*
 * Exercises the sharing of local files from the listing in the dialog to the finished job, with
 * real files on disk. A test gets its own sharer, writes files under its root, and opens a source
 * that it then inspects or shares. Where timing matters, world.around runs code just before a
 * named step, so that files or stored bytes change at an exact moment. Recorded requests and the
 * store then show how far the share got.
 */
import { execFileSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { chmod, mkdir, rename, rm, symlink, truncate, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { newId } from '../../../../lib/pure/clock.ts'
import { MiB } from '../../../../lib/pure/sizes.ts'
import { faults } from '../../../../tests/support/services.ts'
import { failureOf } from '../../../account/account.fixture.ts'
import { aSharer, type Sharer } from '../../sharing.fixture.ts'

const changed = '文件或目录已变化，请关闭并重新确认分享。'
const numbered = (folder: string, count: number, prefix = '') =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`${folder}/${prefix}${index}`, '']))

test('what cannot be shared is listed with its reason, beside what can', async () => {
  const { root, writeFiles, fileSource } = await aSharer()
  await writeFiles({ 'd/Report.txt': 'a', 'd/report.txt': 'b', 'd/aux.txt': '', 'd/huge': '', 'd/.hidden': '' })
  await mkdir(join(root, 'd/empty'))
  await symlink('Report.txt', join(root, 'd/link'))
  await symlink('loop', join(root, 'd/loop'))
  await symlink(process.execPath, join(root, 'd/outside'))
  // Sets the length without writing data, one byte over the limit for a single file.
  await truncate(join(root, 'd/huge'), 100 * MiB + 1)
  execFileSync('mkfifo', [join(root, 'd/pipe')])
  // Two names of one byte each, neither of them valid UTF-8. Both read as U+FFFD, so the listing
  // keeps one entry for the pair.
  for (const byte of [0xe4, 0xf6]) await writeFile(Buffer.concat([Buffer.from(`${root}/d/`), Buffer.of(byte)]), '')
  const { candidates } = await fileSource('d')
  // Children are sorted by code unit, capitals first: Report.txt takes the folded name, and
  // report.txt, which comes later, is the one reported as a conflict.
  expect(candidates.map(({ author, relativePath, unavailable }) => `${author} ${unavailable ?? relativePath}`)).toEqual(
    [
      '文件 d/Report.txt',
      'd/aux.txt 名称或层级不支持跨平台分享。',
      '空文件夹 d/empty',
      'd/huge 单文件最多 100 MiB，请缩小范围。',
      ...['link', 'loop', 'outside'].map(name => `d/${name} 符号链接不能分享，请选择实际文件。`),
      'd/pipe 目录包含链接或特殊文件，请选择实际普通文件。',
      'd/report.txt 目录存在跨平台重名，请先调整名称。',
      'd/\ufffd 文件不存在或没有读取权限。',
    ],
  )
  // Errors are tolerated only below the chosen item, so a link that is itself chosen fails the
  // whole request.
  expect(await failureOf(fileSource('d/link'))).toMatch(/^LINK/)
  expect(await failureOf(fileSource('../'))).toMatch(/^INVALID_PATH/)
})

/** Permissions mean nothing to root. */
async function asOrdinaryUser<T>(work: () => Promise<T>): Promise<T> {
  const isRoot = process.getuid?.() === 0
  // Only the effective user id changes, which lets the process go back to 0 afterwards.
  if (isRoot) process.seteuid?.(65_534)
  try {
    // Without this await, the finally block would restore root while the work was still running.
    return await work()
  } finally {
    if (isRoot) process.seteuid?.(0)
  }
}

test('a file that may not be read stays behind, and the rest of its folder is shared', async () => {
  const { root, writeFiles, fileSource, share, cardsFrom } = await aSharer()
  await writeFiles({ 'd/locked': 'a', 'd/open': 'b' })
  // The ordinary user must be able to pass through the root to reach the folder.
  await chmod(root, 0o755)
  // A file without permissions can still be listed with lstat. It fails only when it is opened for
  // its digest, after the walk.
  await chmod(join(root, 'd/locked'), 0)
  const source = await asOrdinaryUser(() => fileSource('d'))
  expect(source.candidates.map(({ unavailable }) => unavailable)).toEqual(['文件不存在或没有读取权限。', undefined])
  expect((await share(source))?.status).toBe('completed')
  expect(cardsFrom()).toHaveLength(1)
  expect(await asOrdinaryUser(() => failureOf(fileSource('d/locked')))).toMatch(/^EACCES/)
})

test('a share holds 100 entries, of which hidden ones count only when they are offered', async () => {
  const { writeFiles, fileSource } = await aSharer()
  // The folder counts too: 1 + 99 makes exactly 100 entries. With the two hidden files the folder
  // has 101 names, and reading its names is what fails.
  await writeFiles({ ...numbered('d', 99), ...numbered('d', 2, '.') })
  expect((await fileSource('d')).candidates).toHaveLength(99)
  await expect(fileSource('d', true)).rejects.toThrow('目录超过 100 项，请缩小范围。')
  // Now 100 visible names pass the limit on names, but with the folder itself they make 101
  // entries, hence the other message.
  await writeFiles({ 'd/one-more': '' })
  await expect(fileSource('d')).rejects.toThrow('目录超过 100 个文件和目录，请选择更小的范围。')
})

const swapForLink = async (root: string, path: string) => {
  await rename(join(root, path), join(root, 'moved'))
  await symlink(join(root, 'moved'), join(root, path))
}

const changes: Record<string, (sharer: Sharer) => Promise<unknown>> = {
  'a file is rewritten at the same size': ({ root }) => writeFile(join(root, 'd/b'), 'XXXX'),
  'a file is swapped for a link': ({ root }) => swapForLink(root, 'd/b'),
  'the folder is swapped for a link': ({ root }) => swapForLink(root, 'd'),
  'a file is deleted': ({ root }) => rm(join(root, 'd/b')),
  'a file is added': ({ writeFiles }) => writeFiles({ 'd/c': '' }),
}

test.each(Object.entries(changes))('the share stops when %s, before or while it is frozen', async (_name, change) => {
  // The first moment comes before any file is staged, the second when the first chunk is about to
  // be stored.
  for (const moment of ['GET bootstrap', 'stage-file share-outbox']) {
    const sharer = await aSharer()
    const { services, world, writeFiles, fileSource, share } = sharer
    await writeFiles({ 'd/a': 'aaaa', 'd/b': 'bbbb' })
    const source = await fileSource('d')
    let changing: Promise<unknown> | undefined
    world.around = async (name, work) => {
      // The change is made once, at the first step of that name; later steps wait for the same
      // promise.
      if (name === moment) changing ??= change(sharer)
      await changing
      return work()
    }
    expect(await share(source)).toMatchObject({ status: 'paused', targets: [{ error: changed }, { error: changed }] })
    // Nothing may have reached the service, and chunks staged before the change was noticed must
    // be gone from the store.
    expect(services.requests(/snapshots/).length).toBe(0)
    expect(world.store.files.size).toBe(0)
  }
})

test('a dialog that stood open for half an hour, or behind eight newer ones, must be opened again', async () => {
  const { world, writeFiles, fileSource, share } = await aSharer()
  await writeFiles({ a: 'a' })
  const oldest = await fileSource('a')
  const second = await fileSource('a')
  // This makes nine open sources in all, so only the oldest is pushed out and the second is still
  // among the eight kept.
  for (let count = 0; count < 7; count++) await fileSource('a')
  expect((await share(oldest))?.targets[0]?.error).toBe(changed)
  expect((await share(second))?.status).toBe('completed')
  // The second source was still good a moment ago, so age alone makes it fail here.
  world.aheadMs = 31 * 60_000
  expect((await share(second))?.targets[0]?.error).toBe(changed)
})

test('eight preparations may wait, and each can be called off', async () => {
  const { ask, writeFiles } = await aSharer()
  await writeFiles({ a: 'a' })
  const target = { projectId: 'p', path: 'a', hidden: false }
  const ids = Array.from({ length: 9 }, newId)
  // The requests are started without waiting for one another, so that nine are pending at once.
  const outcomes = ids.map(requestId => failureOf(ask({ kind: 'file-source', target, requestId })))
  await ask({ kind: 'cancel-preparation', id: ids[7] ?? '' })
  // From the seventh on: index 6 gets through, index 7 was called off, and index 8 was one too
  // many.
  expect((await Promise.all(outcomes)).slice(6)).toEqual([
    'no failure',
    'SHARE_CANCELLED 已取消分享准备。',
    'SHARE_BUSY 分享准备繁忙，请稍后重试。',
  ])
})

test('a frozen file that was altered in the store is not uploaded', async () => {
  const { services, world, writeFiles, fileSource, share } = await aSharer()
  await writeFiles({ a: Buffer.alloc(5 * MiB, 'ATGC') })
  world.around = (name, work) => {
    // By this step the file is frozen. One byte of the second stored chunk is overwritten, while
    // the first chunk stays intact.
    if (name === 'POST snapshots/local-files') [...world.store.files.values()][1]?.bytes.fill(0, 0, 1)
    return work()
  }
  expect((await share(await fileSource('a')))?.targets[0]?.error).toBe('冻结文件校验失败，已暂停发送。')
  // Not even the intact chunk is sent, so the check covers the stored chunks before the first
  // upload.
  expect(services.requests(/local-files\/entry_/)).toEqual([])
})

test('a file of several chunks arrives whole, also when its first upload is refused', async () => {
  const { services, ask, writeFiles, fileSource, share } = await aSharer()
  // Random content makes the chunks differ, so that one lost, repeated or misplaced would alter
  // the digest.
  await writeFiles({ a: randomBytes(5 * MiB + 1) })
  // Only the next matching upload is refused. The job keeps its id, and resuming it finishes the
  // same share.
  services.faults.next(/local-files\/entry_/, faults.answerWith(503))
  const job = await share(await fileSource('a'))
  expect(job?.targets[0]?.error).toBe('分享服务暂不可用，请稍后继续。')
  expect((await ask({ kind: 'resume', id: job?.id ?? '' })).job.status).toBe('completed')
})
