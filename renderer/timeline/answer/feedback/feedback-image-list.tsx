/*
 * Draws the pictures of a feedback draft, the button that adds more and the full-size preview. The
 * list and the button read the store's state and call its methods, and a picture's upload state is
 * derived from its attachmentId and error alone. The preview gets its file from the dialog, after
 * showImage has read it into the state.
 */
import { useRef } from 'react'
import { useObjectUrl, useStore } from '../../../base/index.ts'
import { Button, CloseButton, Dialog, DialogContent, Icon } from '../../../ui/index.ts'
import { maxImages } from './feedback-draft.ts'
import { feedbackImageTypes } from './feedback-images.ts'
import { type FeedbackStore, isLocked } from './feedback-store.ts'

export function FeedbackImageList({ feedback }: { feedback: FeedbackStore }) {
  const state = useStore(feedback)
  const locked = isLocked(state)
  // Retry only clears the picture's error. The store then sees a picture without attachment or
  // error and uploads it again under the same id. Removing and retrying are disabled while the
  // draft is locked, but a picture can still be opened.
  return (
    <ul className="vrd-feedback-image-list">
      {state.draft.images.map(image => (
        <li key={image.id} className="vrd-feedback-image">
          <button type="button" title={image.name} onClick={() => feedback.showImage(image)}>
            <img src={image.thumbnail} alt={image.name} />
          </button>
          <CloseButton
            variant="secondary"
            className="vrd-feedback-remove"
            label={`移除 ${image.name}`}
            iconSize={12}
            disabled={locked}
            onClick={() => feedback.removeImage(image.id)}
          />
          {image.error ? (
            <Button
              variant="ghost"
              size="sm"
              className="vrd-feedback-retry"
              title={image.error}
              disabled={locked}
              onClick={() => feedback.changeImage(image.id, { error: undefined })}
            >
              <Icon name="CircleAlert" size={14} tone="danger" />
              重试
            </Button>
          ) : (
            <small>{image.attachmentId ? '已上传' : '上传中'}</small>
          )}
        </li>
      ))}
    </ul>
  )
}

export function AddImageButton({ feedback }: { feedback: FeedbackStore }) {
  const state = useStore(feedback)
  const count = state.draft.images.length
  const picker = useRef<HTMLInputElement>(null)
  // The file input is hidden and the button clicks it through the ref. The button is disabled at
  // maxImages, and addImages also cuts a choice that exceeds the room left.
  return (
    <>
      <Button size="sm" disabled={isLocked(state) || count >= maxImages} onClick={() => picker.current?.click()}>
        <Icon name="Image" size={14} />
        {` 上传图片（${count}/6）`}
      </Button>
      <input
        ref={picker}
        hidden
        multiple
        type="file"
        accept={feedbackImageTypes.join(',')}
        onChange={({ target }) => {
          // The files are copied into an array before the input is reset, since the reset empties
          // its FileList.
          void feedback.addImages([...(target.files ?? [])])
          // The browser fires no change event when the same file is picked twice in a row.
          // Clearing the value lets a removed or refused picture be chosen again.
          target.value = ''
        }}
      />
    </>
  )
}

export function FeedbackImagePreview({ file, onClose }: { file: File; onClose: () => void }) {
  const url = useObjectUrl(file)
  // A click anywhere in the content closes the preview, the picture included. The img is left out
  // for as long as there is no URL for the file.
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent
        className="vrd-feedback-image-preview"
        aria-label="反馈图片预览"
        showCloseButton={false}
        onClick={onClose}
      >
        <CloseButton label="关闭图片预览" />
        {url && <img src={url} alt="反馈图片" />}
      </DialogContent>
    </Dialog>
  )
}
