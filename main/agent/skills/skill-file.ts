/*
 * Ties a skill's listed path to one exact state of the file behind it, and reads the text only
 * while that state holds. `readSkillIdentity` records the path, its resolved target and a stamp of
 * each. `checkSkillUnchanged` takes a new identity and compares it, and `readSkillBody` does so
 * before and after reading through an open handle.
 */
import type { BigIntStats } from 'node:fs'
import { lstat, realpath, stat } from 'node:fs/promises'
import { basename, isAbsolute } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { DesktopError } from '../../../common/errors/index.ts'
import { openWithoutFollowing } from '../../../lib/files/read-bounded.ts'
import { KiB } from '../../../lib/pure/sizes.ts'
import { unlessMissing } from '../../../lib/system-error.ts'

/** Differs once the listed path leads elsewhere, or the file there has changed. */
export interface SkillIdentity {
  path: string
  linkStamp: string
  target: string
  targetStamp: string
}

const shownBytes = 256 * KiB

export const staleSkills = () => new DesktopError('SKILL_SNAPSHOT_STALE', '技能目录或上下文已变化，请刷新后重新选择。')

/**
 * The stats are taken as bigint for the nanosecond times. The change time is part of the stamp, so
 * a rewrite that keeps the size and restores the modification time still differs.
 */
const stampOf = ({ dev, ino, size, mtimeNs, ctimeNs }: BigIntStats) => [dev, ino, size, mtimeNs, ctimeNs].join(':')

export async function readSkillIdentity(path: string): Promise<SkillIdentity> {
  if (!isAbsolute(path) || basename(path) !== 'SKILL.md') {
    throw new DesktopError('SKILL_NOT_LOCAL', '此条目的本地正文暂不支持显示。')
  }
  // `lstat` stamps the link itself and `stat` what it leads to, so a replaced link and an edited
  // target are both noticed.
  const link = await lstat(path, { bigint: true })
  const target = await realpath(path)
  const file = await stat(target, { bigint: true })
  if (!file.isFile()) throw new DesktopError('SKILL_NOT_LOCAL', '此条目不是可读取的本地文件。')
  return { path, linkStamp: stampOf(link), target, targetStamp: stampOf(file) }
}

export async function checkSkillUnchanged({ path, linkStamp, target, targetStamp }: SkillIdentity): Promise<void> {
  // A path that has vanished leaves `now` undefined, which fails the first comparison and counts
  // as stale. Other failures, such as a folder in the file's place, keep their own error.
  const now = await unlessMissing(readSkillIdentity(path))
  if (now?.target !== target || now.linkStamp !== linkStamp || now.targetStamp !== targetStamp) throw staleSkills()
}

/** The beginning of the very file that was listed. */
export async function readSkillBody(identity: SkillIdentity): Promise<{ markdown: string; truncated: boolean }> {
  await checkSkillUnchanged(identity)
  const file = await openWithoutFollowing(identity.target)
  const checkOpenFile = async () => {
    // This stamps the opened handle and not the path, since the path could lead to another file
    // between the check and the open.
    if (stampOf(await file.stat({ bigint: true })) !== identity.targetStamp) throw staleSkills()
  }
  try {
    await checkOpenFile()
    // `end` is inclusive, and the one byte more tells whether there is more.
    const bytes = await buffer(file.createReadStream({ start: 0, end: shownBytes, autoClose: false }))
    await checkOpenFile()
    await checkSkillUnchanged(identity)
    return { markdown: bytes.toString('utf8', 0, shownBytes), truncated: bytes.length > shownBytes }
  } finally {
    await file.close()
  }
}
