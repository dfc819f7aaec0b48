/*
 * Defines the stickers that ship with the window, with their pictures and digests, and translates
 * between them and the sticker parts of messages. `stickerPart` turns an id into a part to send;
 * `resolveSticker` turns a part back into a shipped sticker, or undefined if it can't be matched.
 */
import type { StickerPart } from '../../../common/collaboration/index.ts'
import digests from './digests.json' with { type: 'json' }

/** What names a sticker in a message that is sent. */
export type SentSticker = Pick<StickerPart, 'kind' | 'pack_id' | 'pack_version' | 'sticker_id'>

/**
 * `sticker('yes', '好嘞')` gives the id `vl.pimbud.yes`, the file `yes.webp` and whatever
 * `digests.json` holds for that file. The cast hides a missing entry from the compiler, so a new
 * sticker needs its picture and its digest added together.
 */
function sticker(name: string, label: string) {
  const file = `${name}.webp` as keyof typeof digests
  const picture = { file, media_type: 'image/webp', width: 512, height: 512, ...digests[file] }
  return { sticker_id: `vl.pimbud.${name}`, label, status: 'active', ...picture }
}

export type Sticker = ReturnType<typeof sticker>

/** The pictures ship with the window. The service only says which of them may be sent. */
export const officialStickerPack = {
  schema_version: 'virelo.official-sticker-pack/v1',
  pack_id: 'vl.pimbud.daily',
  pack_version: 1,
  name: 'VL Pim · 日常协作',
  language: 'zh-CN',
  stickers: [
    sticker('received', '收到啦'),
    sticker('yes', '好嘞'),
    sticker('nice', '厉害呀'),
    sticker('thanks', '谢啦'),
    sticker('appreciate', '辛苦啦'),
    sticker('cheer', '冲鸭'),
    sticker('looking', '我瞅瞅'),
    sticker('thinking', '让我想想'),
    sticker('wait', '等我一下'),
    sticker('coming', '这就来'),
    sticker('discovery', '有点东西'),
    sticker('checking', '确认一下'),
    sticker('done', '搞定啦'),
    sticker('retry', '再试试'),
    sticker('sorry', '不好意思'),
    sticker('break', '歇会儿'),
  ],
}

/**
 * The bundler resolves this pattern at build time, so it must stay a literal. Its keys look like
 * `./pictures/yes.webp`.
 */
const pictureUrls = import.meta.glob<string>('./pictures/*.webp', { eager: true, query: '?url', import: 'default' })

export const stickerAssetUrls: Record<string, string | undefined> = Object.fromEntries(
  officialStickerPack.stickers.map(({ sticker_id, file }) => [sticker_id, pictureUrls[`./pictures/${file}`]]),
)

/**
 * The version counts too: version 2 of the same pack isn't ours.
 */
export function isOfficialPack({ pack_id, pack_version }: { pack_id?: unknown; pack_version?: unknown }): boolean {
  return pack_id === officialStickerPack.pack_id && pack_version === officialStickerPack.pack_version
}

export function findSticker(id: unknown): Sticker | undefined {
  return officialStickerPack.stickers.find(({ sticker_id }) => sticker_id === id)
}

/** The shipped sticker that a part names, unless the part means another picture under the same id. */
export function resolveSticker(part: Partial<Record<keyof StickerPart, unknown>>): Sticker | undefined {
  const found = !part.unavailable && isOfficialPack(part) ? findSticker(part.sticker_id) : undefined
  // A part without a digest is matched by its id alone. With one, the digest must equal that of
  // the shipped picture.
  return !part.asset_digest || part.asset_digest === `sha256:${found?.sha256}` ? found : undefined
}

export function stickerPart(id: string): SentSticker {
  // Throws for an unknown id as well, since undefined isn't 'active' either.
  if (findSticker(id)?.status !== 'active') throw new Error('这个 VL 表情暂不可用。')
  const { pack_id, pack_version } = officialStickerPack
  return { kind: 'sticker', pack_id, pack_version, sticker_id: id }
}
