/*
 * Decides whether a file may join a draft, and whether as a picture or as an ordinary file. Either
 * an image extension or an image type makes it a picture, which must then pass every picture
 * check. Anything else depends on allowOrdinaryFiles and the size limit.
 */
import { MiB } from '../../../../lib/pure/sizes.ts'
import type { Translate } from '../../../i18n/index.ts'
import { type DraftAttachment, maxAttachments, maxComposedFileBytes } from './draft-attachment.ts'

const composerImageTypes = new Map([
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['png', 'image/png'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
])

const maxFileBytes = 128 * MiB

interface Admission {
  allowOrdinaryFiles?: boolean
  /** The pictures that the draft holds already. */
  imageCount: number
  translate: Translate<'collaboration'>
}

/** Returns what the file is attached as, or throws the user's sentence. A refused picture isn't sent as a file. */
export async function admitFile(file: File, admission: Admission): Promise<DraftAttachment['kind']> {
  const { allowOrdinaryFiles, imageCount, translate } = admission
  if (imageTypeByName(file) || file.type.startsWith('image/')) {
    if (imageCount >= maxAttachments) throw new Error(translate('composer.imageCount', { count: maxAttachments }))
    const fault = await checkDraftImage(file)
    if (fault) throw new Error(translate(`composer.${fault}`))
    return 'image'
  }
  if (!allowOrdinaryFiles) throw new Error(translate('composer.imagesOnly'))
  if (file.size === 0 || file.size > maxFileBytes) throw new Error('请选择不超过 128 MB 的附件。')
  return 'file'
}

async function checkDraftImage(file: File) {
  // Name and type must agree: a.png of type image/jpeg is refused, as is any image type whose
  // extension isn't in the map. The cheap checks come before decoding.
  if (imageTypeByName(file) !== file.type.toLowerCase()) return 'imageType'
  if (file.size === 0) return 'imageEmpty'
  if (file.size > maxComposedFileBytes) return 'imageTooLarge'
  try {
    // Decoding shows whether the bytes really are a picture; the bitmap itself isn't needed, so
    // its memory is freed at once.
    const bitmap = await createImageBitmap(file)
    bitmap.close()
    return undefined
  } catch {
    return 'imageInvalid'
  }
}

/**
 * Goes by the last extension in any case, so a.b.JPG gives image/jpeg; without a listed one the
 * result is undefined.
 */
function imageTypeByName({ name }: File): string | undefined {
  return composerImageTypes.get(/\.([^.]*)$/.exec(name)?.[1]?.toLowerCase() ?? '')
}
