/*
 * Shows an image attachment as a thumbnail that opens enlarged, or offers another try if reading
 * it failed. An effect reads the picture and puts the outcome into state, from which the button
 * takes its label and content. A click after a failure raises `attempt`, which runs the effect
 * again.
 */
import { type MouseEvent, useEffect, useState } from 'react'
import { ImageLightbox } from '../../previews/index.ts'
import { type ComputerOfAccount, readPicture } from '../conversation/read-picture.ts'

interface AttachmentPreviewProps extends ComputerOfAccount {
  name: string
  /** The local file, or the id of its upload. */
  source: File | string
}

export function CloudAttachmentPreview({ revision, computerId, name, source }: AttachmentPreviewProps) {
  // With neither field set the reading is still going on: the button is disabled and shows the
  // name.
  const [picture, setPicture] = useState<{ dataURL?: string; hasFailed?: boolean }>({})
  const [attempt, setAttempt] = useState(0)
  const [enlarged, setEnlarged] = useState(false)
  const { dataURL, hasFailed } = picture

  // biome-ignore lint/correctness/useExhaustiveDependencies: another attempt reads it anew.
  useEffect(() => {
    const reading = new AbortController()
    // An outcome that comes after the abort is dropped, or a slow reading of an earlier source
    // could replace the newer picture.
    const show = (outcome: typeof picture) => !reading.signal.aborted && setPicture(outcome)
    // Takes away the previous picture or failure at once, before the new reading ends.
    show({})
    readPicture({ revision, computerId }, source, reading.signal).then(
      read => show({ dataURL: read }),
      () => show({ hasFailed: true }),
    )
    return () => reading.abort()
  }, [revision, computerId, source, attempt])

  function onClick(event: MouseEvent) {
    // Keeps the click from also reaching handlers of the elements around the thumbnail.
    event.stopPropagation()
    if (hasFailed) setAttempt(attempt + 1)
    else setEnlarged(true)
  }

  return (
    <>
      <button
        type="button"
        className="vrd-composer-thumbnail vrd-cloud-thumbnail"
        aria-label={`${hasFailed ? '重试预览图片' : '预览图片'} ${name}`}
        title={name}
        disabled={!dataURL && !hasFailed}
        onClick={onClick}
        onDragStart={event => event.preventDefault()}
      >
        {dataURL ? <img src={dataURL} alt="" draggable={false} /> : hasFailed ? '重新加载' : name}
      </button>
      {enlarged && dataURL && <ImageLightbox image={{ name, dataURL }} onClose={() => setEnlarged(false)} />}
    </>
  )
}
