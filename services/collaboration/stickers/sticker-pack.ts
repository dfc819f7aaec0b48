/*
 * Describes a fixed pack of stickers and computes the digest of each picture from its file. One
 * table of labels gives the names, and from a name come the id, the label and the file to read.
 * Addresses from outside are checked by require, while named serves code that already has a valid
 * name.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { HttpRefusal } from '../../http/http-refusal.ts'
import { sha256 } from '../../store/tokens.ts'

interface StickerAddress {
  pack_id: string
  pack_version: number
  sticker_id: string
}

export interface Sticker extends StickerAddress {
  label: string
  asset_digest: string
}

const pack = { pack_id: 'vl.pimbud.daily', pack_version: 1 }

/**
 * The order here is the catalogue's. A key is also the end of the sticker's id and the name of its
 * .webp file, so renaming one means renaming the picture.
 */
const labels = {
  received: '收到啦',
  yes: '好嘞',
  nice: '厉害呀',
  thanks: '谢啦',
  appreciate: '辛苦啦',
  cheer: '冲鸭',
  looking: '我瞅瞅',
  thinking: '让我想想',
  wait: '等我一下',
  coming: '这就来',
  discovery: '有点东西',
  checking: '确认一下',
  done: '搞定啦',
  retry: '再试试',
  sorry: '不好意思',
  break: '歇会儿',
}

export type StickerName = keyof typeof labels

const names = Object.keys(labels) as StickerName[]
const stickerIdOf = (name: StickerName) => `vl.pimbud.${name}`

/** The one pack. Its pictures ship with the window, which knows a sticker by the digest of its picture. */
export class StickerPack {
  /**
   * Filled on first use and kept as long as the pack, so a picture replaced on disk goes unnoticed
   * until then.
   */
  private readonly digests = new Map<StickerName, string>()

  constructor(private readonly pictureFolder: string) {}

  catalogue() {
    const stickers = names.map(name => ({
      sticker_id: stickerIdOf(name),
      label: labels[name],
      status: 'active',
      sha256: this.digestOf(name),
    }))
    return { ...pack, stickers }
  }

  named(name: StickerName): Sticker {
    return {
      ...pack,
      sticker_id: stickerIdOf(name),
      label: labels[name],
      asset_digest: `sha256:${this.digestOf(name)}`,
    }
  }

  /**
   * Id, pack and version must all match. The label and digest come from this pack, not from the
   * caller.
   */
  require({ pack_id, pack_version, sticker_id }: StickerAddress): Sticker {
    const name = names.find(candidate => stickerIdOf(candidate) === sticker_id)
    if (name && pack_id === pack.pack_id && pack_version === pack.pack_version) return this.named(name)
    throw new HttpRefusal(422, 'STICKER_UNAVAILABLE', '这个 VL 表情暂不可用。')
  }

  private digestOf(name: StickerName): string {
    // A missing picture makes this throw, and then nothing is cached.
    const digest = this.digests.get(name) ?? sha256(readFileSync(join(this.pictureFolder, `${name}.webp`)))
    this.digests.set(name, digest)
    return digest
  }
}
