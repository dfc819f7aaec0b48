import { useStore } from '../../base/index.ts'
import { type PlansStore, selectLocked } from '../store/plans-store.ts'

/** Not while the editor is open beside the page: a new plan would take the place of what has been typed there. */
export function useCanCreate(page: PlansStore): boolean {
  const locked = useStore(page, selectLocked)
  const isEditing = useStore(page.editor, ({ edit }) => edit !== null)
  return !locked && !isEditing
}
