/*
 * Shows an image as a thumbnail that opens a lightbox, or as a plain line with its name when there
 * is no usable bitmap. The thumbnail and the lightbox use the same data URL.
 */
import { useState } from 'react'
import { matches } from '../../../lib/pure/records.ts'
import { ImageLightbox } from '../../previews/index.ts'
import { Icon } from '../../ui/index.ts'

interface ShareImageThumbProps {
  name: string
  dataURL?: string
  unavailable?: string
}

/**
 * Anything but base64 data of these four types, such as an SVG or a web address, gets the plain
 * line.
 */
const bitmapDataUrl = /^data:image\/(png|jpeg|gif|webp);base64,[A-Za-z0-9+/]+=*$/

export function ShareImageThumb({ name, dataURL, unavailable }: ShareImageThumbProps) {
  const [isOpen, setOpen] = useState(false)
  const [failed, setFailed] = useState(false)
  // Once an image has failed to load, this instance stays with the line even if another dataURL
  // arrives.
  if (failed || !matches(dataURL, bitmapDataUrl)) {
    return (
      <p className="vrd-share-line">
        <Icon name="Image" /> {name}
        {unavailable && <small role="status">{` · ${unavailable}`}</small>}
      </p>
    )
  }
  return (
    <>
      <button type="button" className="vrd-share-thumb" title={`查看图片：${name}`} onClick={() => setOpen(true)}>
        <img src={dataURL} alt={name} loading="lazy" onError={() => setFailed(true)} />
      </button>
      {isOpen && <ImageLightbox image={{ name, dataURL }} onClose={() => setOpen(false)} />}
    </>
  )
}
