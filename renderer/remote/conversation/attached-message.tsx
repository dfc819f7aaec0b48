/*
 * Shows a timeline message whose attachments must be fetched from the cloud service. Image
 * attachments go through an intersection observer that reads them once the message nears the
 * visible area. The others are listed as files and downloaded when chosen. Both results are merged
 * into a copy of the item, which the usual timeline component draws.
 */
import { type RefObject, useEffect, useMemo, useRef, useState } from 'react'
import type { MessageImage } from '../../../common/files/index.ts'
import { offerDownload } from '../../base/index.ts'
import { StableTimelineItem, StatusLine, type TimelineItemProps } from '../../timeline/index.ts'
import { CloudComputerClient } from '../client/index.ts'
import { type ComputerOfAccount, isImageType, readPicture } from './read-picture.ts'

interface Attachment {
  id: string
  name: string
  size: number
  mime?: string
}

interface AttachedMessageProps extends TimelineItemProps, ComputerOfAccount {
  attachments: Attachment[]
}

const lookAheadPx = 120

/** A message whose attachments lie with the service: pictures are fetched when it comes near, files on a click. */
export function AttachedMessage({ revision, computerId, attachments, item, ...shown }: AttachedMessageProps) {
  const element = useRef<HTMLDivElement>(null)
  const images = useImages(element, { revision, computerId }, attachments)
  const [hasFailed, setHasFailed] = useState(false)
  // The merged item stays the same object until the item, its attachments or the read images
  // change, so other redraws, such as that of a failed download, don't hand the timeline a new
  // one.
  const withMedia = useMemo(() => {
    const files = attachments.filter(({ mime }) => !isImageType(mime))
    return {
      ...item,
      images,
      attachments: files.map(({ id, name, size }) => ({ id, name, size, kind: 'file' as const })),
    }
  }, [item, attachments, images])

  async function download(attachmentId: string) {
    setHasFailed(false)
    try {
      const file = await new CloudComputerClient(revision).attachment(computerId, attachmentId)
      offerDownload(file, attachments.find(({ id }) => id === attachmentId)?.name ?? '')
    } catch {
      setHasFailed(true)
    }
  }

  return (
    <div ref={element}>
      <StableTimelineItem {...shown} item={withMedia} onAttachment={download} />
      {hasFailed && <StatusLine>附件暂时无法下载，请稍后重试。</StatusLine>}
    </div>
  )
}

/**
 * Gives undefined until a first read has ended. Without images or a mounted element nothing is
 * observed.
 */
function useImages(
  element: RefObject<HTMLElement | null>,
  { revision, computerId }: ComputerOfAccount,
  attachments: Attachment[],
): MessageImage[] | undefined {
  const [images, setImages] = useState<MessageImage[]>()
  useEffect(() => {
    const pictures = attachments.filter(({ mime }) => isImageType(mime))
    if (!element.current || pictures.length === 0) return
    const reading = new AbortController()
    // The observer is disconnected before the wait, so a second report can't start a second read.
    // The signal is checked afterwards because `readImages` turns even aborted reads into entries
    // without a picture, and these mustn't replace the state.
    const onNear = async (entries: IntersectionObserverEntry[]) => {
      if (!entries.some(({ isIntersecting }) => isIntersecting)) return
      nearing.disconnect()
      const read = await readImages({ revision, computerId }, pictures, reading.signal)
      if (!reading.signal.aborted) setImages(read)
    }
    // The margin widens the scroll area on each side: a message 100 px below its edge is within
    // the 120 px and is read already. If no such ancestor exists, `root` is null and the browser's
    // viewport is used.
    const root = element.current.closest('.vrd-message-scroll')
    const nearing = new IntersectionObserver(onNear, { root, rootMargin: `${lookAheadPx}px` })
    nearing.observe(element.current)
    return () => {
      nearing.disconnect()
      reading.abort()
    }
  }, [element, revision, computerId, attachments])
  return images
}

/** One that can't be read is listed without its picture. */
async function readImages(computer: ComputerOfAccount, pictures: Attachment[], signal: AbortSignal) {
  const images: MessageImage[] = []
  // Reads one picture after another, which keeps the order of the attachments. Each failure is
  // caught by itself, so it doesn't cost the message its other pictures.
  for (const { id, name } of pictures) {
    images.push({ id, name, dataURL: await readPicture(computer, id, signal).catch(() => undefined) })
  }
  return images
}
