/*
 * Shows the picture that a tool made or looked at, or a line of text in its place. The outer view
 * decides whether there is anything to load; the inner one owns a store that loads, retries and
 * gives up, and draws whatever state the store is in.
 */
import { useState } from 'react'
import { useOwnedStore, useStableCallback, useStore } from '../../../base/index.ts'
import { ImageLightbox, imageVersionLabel } from '../../../previews/index.ts'
import { HistoryImageStore, type LoadImage } from './history-image-store.ts'
import './image-inspection-view.css'

interface ImageInspectionViewProps {
  name: string
  /** The picture is still being made. */
  pending?: boolean
  load?: LoadImage
}

const historyImageErrorText = '图片加载失败，历史图像暂不可用。'

export function ImageInspectionView({ name, pending, load }: ImageInspectionViewProps) {
  const latestLoad = useStableCallback(load)
  if (pending) return <ImageStatus text="正在生成图片…" busy />
  // The key gives a picture of another name a new store, with its own three attempts and a closed
  // lightbox.
  return latestLoad ? (
    <LoadedImage key={name} name={name} load={latestLoad} />
  ) : (
    <ImageStatus text={historyImageErrorText} />
  )
}

function LoadedImage({ name, load }: { name: string; load: LoadImage }) {
  const store = useOwnedStore(() => new HistoryImageStore({ load, decode }))
  const { image, failed } = useStore(store)
  const [enlarged, setEnlarged] = useState(false)
  if (!image) return <ImageStatus text={failed ? historyImageErrorText : '正在加载图片…'} busy={!failed} />
  // The `img` can still fail after the data was decoded. Then `discard` drops the picture, and the
  // store tries again if it has an attempt left.
  return (
    <div className="vrd-image-inspection">
      <button type="button" className="vrd-inspected-image" title="放大图像" onClick={() => setEnlarged(true)}>
        <img src={image.dataURL} alt={image.name || name} onError={store.discard} />
      </button>
      <small>{imageVersionLabel(image)}</small>
      {enlarged && <ImageLightbox image={image} onClose={() => setEnlarged(false)} />}
    </div>
  )
}

function ImageStatus({ text, busy }: { text: string; busy?: boolean }) {
  return (
    <div className="vrd-image-inspection" aria-busy={busy}>
      <small role="status">{text}</small>
    </div>
  )
}

/**
 * Rejects when the browser can't decode the data, which the store counts as a failed attempt.
 */
function decode(dataURL: string): Promise<void> {
  const picture = new Image()
  picture.src = dataURL
  return picture.decode()
}
