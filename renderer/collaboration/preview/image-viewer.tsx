/*
 * Shows one picture in a viewer window, with zooming, dragging, copying and paging through a
 * gallery. The zoom and the refs of the stage and the picture come from useStageView, and the
 * keys, the wheel, double clicks and the toolbar act on that one view. Notices, the open menu and
 * a broken picture are kept under a key for the picture shown, so they vanish when another takes
 * its place. While there is an error, a load or no address, zooming and the tools are off.
 */
import { type KeyboardEvent, type MouseEvent, useState } from 'react'
import { menuPointOf, type Point, PointMenu, PointMenuItem } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, IconButton } from '../../ui/index.ts'
import { copyImageAtCentre } from '../content/copy-image.ts'
import { GalleryBar, PreviewFailure, PreviewWaiting, useFocusKept } from './preview-parts.tsx'
import { galleryStatus, isPlainKey, type PreviewProps, pageByArrowKey } from './preview-props.ts'
import { largestZoom, useStageView } from './use-stage-view.ts'
import { ViewerWindow } from './viewer-window.tsx'

/**
 * zoomBy takes a factor, and zooming out passes the reciprocal: 1 / 1.25 is 0.8, so a step in and
 * a step out multiply to 1.
 */
const zoomStep = 1.25
const wheelStep = 1.15
const usageHint = '滚轮缩放 · 双击放大 · 拖动查看'

/** What has happened to the picture that is shown. It is forgotten with the next. */
interface Happenings {
  shown: string
  menuAt?: Point
  notice?: string
  isBroken?: boolean
}

export function CollaborationImageViewer(props: PreviewProps & { url: string }) {
  const { url, name, loading, gallery } = props
  const { translate } = useMessages('collaboration')
  // The error is part of the key, so a picture that fails or recovers at the same address also
  // starts afresh.
  const shown = `${url} ${props.error}`
  const view = useStageView(shown)
  const [happenings, setHappenings] = useState<Happenings>({ shown })
  // Kept apart from the happenings, so a copy still running blocks a second one even after the
  // picture has changed.
  const [copying, setCopying] = useState(false)
  // Setting state during rendering makes React render again before anything is drawn, so the old
  // notice or menu never shows over the new picture. The comparison stops this after one pass.
  if (happenings.shown !== shown) setHappenings({ shown })
  // `shown` is the key from the render that made this function. If a copy finishes after the user
  // has paged on, the keys differ and its notice is dropped.
  const note = (change: Partial<Happenings>) =>
    setHappenings(now => (now.shown === shown ? { ...now, ...change } : now))
  const error = props.error || (happenings.isBroken ? translate('direct.filePreviewFailed') : '')
  const isInteractive = url !== '' && !error && !loading
  useFocusKept(view.stage)

  async function copy() {
    if (!view.image.current || copying) return
    note({ notice: undefined })
    setCopying(true)
    await copyImageAtCentre(view.image.current, url).then(
      () => note({ notice: '图片已复制' }),
      () => note({ notice: translate('composer.imageCopyFailed') }),
    )
    setCopying(false)
  }

  function onKeyDown(event: KeyboardEvent) {
    if (!isPlainKey(event)) return
    // Paging comes before the check below, so the user can leave a picture that is loading or
    // broken.
    pageByArrowKey(event, gallery)
    if (!isInteractive) return
    // On many keyboards '=' is the plus key without Shift.
    if (event.key === '+' || event.key === '=') view.zoomBy(zoomStep)
    if (event.key === '-') view.zoomBy(1 / zoomStep)
    if (event.key === '0') view.zoomTo(1)
  }

  function openMenu(event: MouseEvent) {
    event.preventDefault()
    const image = view.image.current
    // naturalWidth is 0 until the picture has loaded, so the menu doesn't open while there is
    // nothing to copy.
    if (isInteractive && image?.naturalWidth) note({ menuAt: menuPointOf(event, image, 24) })
  }

  function retry() {
    // Cleared by hand, because a retry may bring the same address and error, and then the key
    // doesn't change.
    note({ isBroken: false })
    props.onRetry()
  }

  // When this is false, spreading it adds no handlers to the stage.
  const gestures = isInteractive && {
    ...view.pan,
    // From 1 it goes to 2, and from any other zoom, such as 1.25, back to 1.
    onDoubleClick: () => view.zoomTo(view.zoom === 1 ? 2 : 1),
    onWheel({ deltaY }: { deltaY: number }) {
      // The menu was placed for the former view, so it closes when the zoom changes.
      note({ menuAt: undefined })
      view.zoomBy(deltaY < 0 ? wheelStep : 1 / wheelStep)
    },
  }
  // One status line serves several messages: a failed action comes first, then the copy notice,
  // then the gallery's status or, without a gallery, the usage hint.
  return (
    <ViewerWindow name={name} onClose={props.onClose} onKeyDown={onKeyDown}>
      <Tools {...props} view={view} isInteractive={isInteractive} copying={copying} onCopy={copy} />
      {/* biome-ignore lint/a11y/useSemanticElements: it is a canvas with gestures, not a group of fields. */}
      <div
        ref={view.stage}
        role="group"
        className="collaboration-image-stage"
        aria-label="图片画布，滚轮缩放，放大后拖动"
        aria-busy={loading || gallery?.pending}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys page and zoom from here.
        tabIndex={0}
        data-image-stage
        data-zoomed={view.zoom > 1 || undefined}
        onContextMenu={openMenu}
        {...gestures}
      >
        {error && <PreviewFailure text={error} onRetry={retry} />}
        {!error && !isInteractive && <PreviewWaiting />}
        {isInteractive && (
          <img
            ref={view.image}
            src={url}
            alt={name}
            draggable={false}
            style={{ transform: view.transform }}
            onError={() => note({ isBroken: true })}
          />
        )}
      </div>
      <GalleryBar
        gallery={gallery}
        status={props.actionError || happenings.notice || (gallery ? galleryStatus(gallery) : usageHint)}
      />
      {happenings.menuAt && (
        <PointMenu
          label={translate('composer.imageActions')}
          at={happenings.menuAt}
          anchor={view.stage.current}
          onClose={() => note({ menuAt: undefined })}
        >
          <PointMenuItem onClick={copy}>{translate('composer.copyImage')}</PointMenuItem>
        </PointMenu>
      )}
    </ViewerWindow>
  )
}

interface ToolsProps extends PreviewProps {
  view: ReturnType<typeof useStageView>
  isInteractive: boolean
  copying: boolean
  onCopy: () => void
}

/**
 * The disabled fieldset turns off all the buttons inside it at once, so each button states only
 * its own further limits.
 */
function Tools({ view, isInteractive, copying, saving, saved, downloading, onCopy, onSave, onDownload }: ToolsProps) {
  const { translate } = useMessages('collaboration')
  const { zoom, zoomBy, zoomTo } = view
  return (
    <fieldset className="collaboration-image-tools" disabled={!isInteractive}>
      <IconButton
        icon="Minus"
        label="缩小图片"
        title="缩小图片 (-)"
        disabled={zoom === 1}
        onClick={() => zoomBy(1 / zoomStep)}
      />
      <Button variant="ghost" size="sm" aria-label="适应窗口" title="适应窗口 (0)" onClick={() => zoomTo(1)}>
        {Math.round(zoom * 100)}%
      </Button>
      <IconButton
        icon="Plus"
        label="放大图片"
        title="放大图片 (+)"
        disabled={zoom === largestZoom}
        onClick={() => zoomBy(zoomStep)}
      />
      <span className="vrd-spacer" />
      <IconButton icon="Copy" label={translate('composer.copyImage')} disabled={copying} onClick={onCopy} />
      {onSave && (
        <IconButton
          icon={saved ? 'Check' : 'CloudUpload'}
          label={saved ? '已保存' : translate('direct.saveToLibrary')}
          disabled={saving || saved}
          onClick={onSave}
        />
      )}
      <IconButton
        icon="Download"
        label={translate('direct.downloadFile')}
        disabled={downloading}
        onClick={onDownload}
      />
    </fieldset>
  )
}
