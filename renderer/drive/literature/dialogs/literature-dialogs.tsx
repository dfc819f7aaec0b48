/*
 * Renders the dialog that the literature store's state names, and nothing while that is null. The
 * editor and the link dialog report a saved record to the store and close through leaveEditor,
 * whereas sharing and label making simply set the dialog back to null.
 */
import { unreachable } from '../../../../lib/pure/records.ts'
import { useShareViews, useStore } from '../../../base/index.ts'
import type { LiteratureStore } from '../literature-store.ts'
import type { LiteratureRecord } from '../records.ts'
import { BibliographyEditor } from './bibliography-editor.tsx'
import { LinkDriveFileDialog } from './link-drive-file-dialog.tsx'
import { NewLabelDialog } from './new-label-dialog.tsx'

/** The one dialog that is open over the list, if any. */
export function LiteratureDialogs({ store }: { store: LiteratureStore }) {
  const { ShareDialog } = useShareViews()
  const dialog = useStore(store, state => state.dialog)
  const onClose = () => store.showDialog(null)
  const onLeave = () => store.leaveEditor()
  // Has to stay below the hooks, which must run in the same order at every render.
  if (!dialog) return null
  // Passes on the dialog it was made for, which needn't be the one that is open when a slow save
  // ends.
  const onSaved = (record: LiteratureRecord) => store.recordSaved(record, dialog)
  switch (dialog.kind) {
    case 'editor':
      return <BibliographyEditor api={store.api} record={dialog.record} onClose={onLeave} onSaved={onSaved} />
    case 'link':
      return <LinkDriveFileDialog api={store.api} recordId={dialog.recordId} onClose={onLeave} onSaved={onSaved} />
    case 'share':
      return <ShareDialog library={[{ kind: 'literature', id: dialog.recordId }]} onClose={onClose} />
    case 'label':
      return <NewLabelDialog store={store} kind={dialog.labelKind} onClose={onClose} />
    default:
      return unreachable(dialog)
  }
}
