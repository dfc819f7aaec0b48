import { dataUrlOf } from '../../base/index.ts'
import { CloudComputerClient } from '../client/index.ts'
import { maxAttachmentBytes } from '../drafts/draft-rules.ts'

export interface ComputerOfAccount {
  revision: number
  computerId: string
}

export const isImageType = (mime: string | undefined): boolean => mime?.startsWith('image/') ?? false

/** As a data URL, which the lightbox needs to copy and save it. The source is a file, or an attachment's id. */
export async function readPicture(
  { revision, computerId }: ComputerOfAccount,
  source: File | string,
  signal: AbortSignal,
): Promise<string> {
  const picture =
    typeof source === 'string' ? await new CloudComputerClient(revision, signal).attachment(computerId, source) : source
  if (!isImageType(picture.type) || picture.size > maxAttachmentBytes) throw new Error('It is no picture to show.')
  return dataUrlOf(picture)
}
