/*
 * Links an attached file to its copy in one folder, whose path follows from the attachment's id
 * and name alone. That path is written into a text line for the agent, and reading such a line
 * back means deriving the path again and comparing. Availability and size are looked up on the
 * same derived path, so no stored path is relied on.
 */
import { lstat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { DesktopError } from '../../../common/errors/index.ts'
import { attachmentLimits, type MessageAttachment } from '../../../common/files/index.ts'
import { isTextBetween, parseJson } from '../../../lib/pure/records.ts'
import { attachmentCopyName } from '../../files/index.ts'

type Reference = Pick<MessageAttachment, 'id' | 'name'>

/**
 * The id becomes part of a file name, so only this one spelling is accepted.
 */
const lowerCaseUuid = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/
/**
 * Both groups keep their quotes, because they are parsed as JSON strings afterwards.
 */
const markerLine = /^用户附件 ("(?:[^"\\]|\\.)*")，本地只读输入副本路径：("(?:[^"\\]|\\.)*")$/

export function attachmentCopyPath(root: string, reference: Reference): string {
  if (!isSound(reference)) throw new DesktopError('INVALID_ATTACHMENT', '附件引用无效。')
  return join(root, attachmentCopyName(reference))
}

function isSound({ id, name }: Reference): boolean {
  // Without separators and control characters, a name can't lead out of the folder.
  const isPlain = (character: string) => character >= ' ' && character !== '/' && character !== '\\'
  return lowerCaseUuid.test(id) && isTextBetween(name, 1, 255) && [...name].every(isPlain)
}

/** The text part that tells the agent of an attached file. */
export function attachmentMarker(name: string, path: string): string {
  return `用户附件 ${JSON.stringify(name)}，本地只读输入副本路径：${JSON.stringify(path)}`
}

/** Anybody can type such a line, so it counts only when it names a copy in our own folder. */
export function parseAttachmentMarker(text: string, root: string): MessageAttachment | undefined {
  const [name, path] = markerLine.exec(text)?.slice(1).map(parseJson) ?? []
  if (typeof name !== 'string' || typeof path !== 'string') return undefined
  // A UUID has 36 characters, so this drops the extension.
  const reference = { id: basename(path).slice(0, 36), name, kind: 'file' } as const
  // The check comes first because the path function throws on an unsound reference. For a.csv the
  // derived path ends in .csv, so a marker that points to a .json file is refused.
  return isSound(reference) && resolve(path) === resolve(attachmentCopyPath(root, reference)) ? reference : undefined
}

export function attachmentAvailability(
  references: readonly MessageAttachment[],
  root: string,
): Promise<MessageAttachment[]> {
  return Promise.all(
    references.map(async reference => {
      const size = isSound(reference) ? await usableSize(attachmentCopyPath(root, reference)) : undefined
      return size === undefined ? { ...reference, unavailable: true } : { ...reference, size, unavailable: false }
    }),
  )
}

/** Nothing for a copy that is missing, a link or too large. */
export async function usableSize(path: string): Promise<number | undefined> {
  // Unlike stat, lstat describes the link itself, which is then no regular file.
  const stats = await lstat(path).catch(() => undefined)
  return stats?.isFile() && stats.size <= attachmentLimits.fileBytes ? stats.size : undefined
}
