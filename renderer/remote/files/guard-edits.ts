import type { Unsubscribe } from '../../../lib/pure/emitter.ts'
import { endAll, registerLeaveGuard } from '../../base/index.ts'
import { type CloudFilesStore, isDirty } from './cloud-files-store.ts'

/** Edits live only in their panel. One click may pass several places that ask, and its answer holds for all of them. */
export function guardEdits(files: CloudFilesStore): Unsubscribe {
  const listening = new AbortController()
  let isGivenUp = false
  for (const input of ['pointerdown', 'keydown']) {
    const forget = () => {
      isGivenUp = false
    }
    window.addEventListener(input, forget, { capture: true, signal: listening.signal })
  }
  const unregister = registerLeaveGuard(() => {
    if (!files.state.documents.some(isDirty)) return true
    isGivenUp ||= window.confirm('云端文件尚未保存，离开后编辑内容可能丢失。仍要离开吗？')
    return isGivenUp
  })
  return endAll(unregister, () => listening.abort())
}
