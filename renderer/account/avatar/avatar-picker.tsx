/*
 * Draws the avatar dialog on top of an `AvatarPickerStore`: the library at first, and the cropper
 * once a picture has been read. The confirm button goes through the store, which calls
 * `onConfirm`, keeps any failure as `error`, and answers whether the dialog may close. During a
 * save the ways to close or go back are blocked, so the dialog stays until the outcome is known.
 */
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  CloseButton,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  InlineError,
} from '../../ui/index.ts'
import { AvatarCropper } from './avatar-cropper.tsx'
import { AvatarLibrary } from './avatar-library.tsx'
import { AvatarPickerStore, canConfirm } from './avatar-picker-store.ts'
import type { AvatarChoice } from './save-avatar-choice.ts'
import './avatar-picker.css'

interface AvatarPickerProps {
  /**
   * Only a built-in avatar can be preselected, since an upload has no id to find in the library.
   */
  value?: Extract<AvatarChoice, { kind: 'builtin' }>
  /** Saves the choice. The picker waits for it, and shows its failure. */
  onConfirm: (choice: AvatarChoice) => Promise<unknown>
  /**
   * Called after a successful save as well as on cancelling, so it doesn't tell the caller which
   * of the two happened.
   */
  onClose: () => void
  title?: string
  description?: string
  confirmLabel?: string
  cancelLabel?: string
  currentSrc?: string
}

export function AvatarPicker({
  value,
  onConfirm,
  onClose,
  title = '挑一位实验室伙伴',
  description = '给你的研究之旅添个小伙伴',
  confirmLabel = '用这个头像',
  cancelLabel = '取消',
  currentSrc,
}: AvatarPickerProps) {
  const store = useOwnedStore(() => new AvatarPickerStore(window.desktop, value?.id))
  const state = useStore(store)
  const { source, error } = state
  // Only a save locks the buttons. While a file is being read the dialog can still be closed, and
  // the store then releases the picture that comes late; `canConfirm` blocks confirming in both
  // cases.
  const saving = state.running === 'saving'

  async function confirm() {
    // On false the dialog stays open with the choice and framing as they were, and the store's
    // error is shown below them.
    if (await store.confirm(onConfirm)) onClose()
  }

  return (
    <Dialog open onOpenChange={() => !saving && onClose()}>
      <DialogContent className="vrd-avatar-picker" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>{source ? '调整头像' : title}</DialogTitle>
          <DialogDescription>{source ? '拖动、缩放图片，圆圈内是头像显示范围' : description}</DialogDescription>
        </DialogHeader>
        {source ? (
          <AvatarCropper store={store} source={source} />
        ) : (
          <AvatarLibrary store={store} currentSrc={currentSrc} />
        )}
        {error && <InlineError>{error}</InlineError>}
        <DialogFooter>
          {source && (
            <Button variant="ghost" className="vrd-avatar-back" disabled={saving} onClick={() => store.dropPicture()}>
              返回头像库
            </Button>
          )}
          <Button disabled={saving} onClick={onClose}>
            {cancelLabel}
          </Button>
          <Button variant="primary" loading={saving} disabled={!canConfirm(state)} onClick={confirm}>
            {saving ? '正在保存…' : confirmLabel}
          </Button>
        </DialogFooter>
        <CloseButton label="关闭头像选择" data-slot="dialog-close" disabled={saving} onClick={onClose} />
      </DialogContent>
    </Dialog>
  )
}
