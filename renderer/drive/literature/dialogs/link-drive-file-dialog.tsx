/*
 * Lets the user pick a drive file and links it to a literature record. The search store, owned by
 * the dialog, looks again at each change of the text and fills the list; a click on a row sends
 * the ids of record and file, and the record that comes back goes to onSaved. While a link is
 * being saved the rows are disabled, so no second file can be picked.
 */
import { FileTypeIcon, useAttempt, useOwnedStore, useStore } from '../../../base/index.ts'
import { Button, DialogDescription, InlineError, RowButton, SearchInput } from '../../../ui/index.ts'
import type { LiteratureApi } from '../literature-api.ts'
import type { LiteratureRecord } from '../records.ts'
import { DriveFileSearchStore } from './drive-file-search-store.ts'
import { LiteratureDialog } from './literature-dialog.tsx'

interface LinkDriveFileDialogProps {
  api: LiteratureApi
  recordId: string
  onClose: () => void
  onSaved: (record: LiteratureRecord) => void
}

export function LinkDriveFileDialog({ api, recordId, onClose, onSaved }: LinkDriveFileDialogProps) {
  const search = useOwnedStore(() => new DriveFileSearchStore(api))
  const { text, files, cursor, error: searchError } = useStore(search)
  const { pending, error: linkError, attempt } = useAttempt('保存失败')
  // One line serves both failures. A search error covers a link error until the next read clears
  // it.
  const error = searchError || linkError
  // The hint needs an answer with no files in it: before the first answer files is undefined, and
  // neither rows nor hint are shown.
  return (
    <LiteratureDialog title="关联云盘原件" onClose={onClose}>
      <DialogDescription>选择已有文件。文件保存在云盘，删除云盘原件后，此处将无法继续读取。</DialogDescription>
      <SearchInput
        aria-label="搜索云盘文件"
        placeholder="搜索文件名称"
        value={text}
        onChange={event => search.search(event.target.value)}
      />
      {error && <InlineError>{error}</InlineError>}
      <div className="vrd-literature-drive-files">
        {files?.map(({ id, name }) => (
          <RowButton
            key={id}
            mark={<FileTypeIcon kind="file" name={name} />}
            title={name}
            disabled={pending}
            onClick={() => attempt(async () => onSaved(await api.linkFile(recordId, id)))}
          >
            {name}
          </RowButton>
        ))}
        {files?.length === 0 && <p className="vrd-literature-hint">没有文件。先在云盘上传原件。</p>}
        {cursor && (
          <Button variant="ghost" size="sm" onClick={() => search.loadMore()}>
            加载更多
          </Button>
        )}
      </div>
    </LiteratureDialog>
  )
}
