/*
 * Shows the texts of a session snapshot in the same layout as the file workspace, but flat and
 * read-only. The files come from the refresh store inside the view's open state, and the choice
 * lives in the tab's `fileName`. A click therefore changes the tab, and the new name comes back as
 * a prop that picks the file.
 */
import { ExplorerTopBar, fileWorkspaceClasses, OpenFileTabs, useStore } from '../../base/index.ts'
import { EmptyState } from '../../ui/index.ts'
import { CloseFilesButton, type FilesTabProps } from './cloud-file-panel.tsx'
import { FileRow } from './cloud-file-tree.tsx'

/** For a computer that answers no queries about files: the few texts that come with the session's page. */
export function SnapshotFiles({ view, name, fileName }: FilesTabProps) {
  const { refresh } = useStore(view, state => state.open)
  const files = useStore(refresh, ({ snapshot }) => snapshot?.files ?? [])
  // A name that is no longer in the snapshot chooses nothing: the tab strip goes away and the hint
  // to select a file appears.
  const chosen = files.find(file => file.name === fileName)
  const choose = (path: string) => view.changeTab({ fileName: path })

  // A file's name serves as its path and key, so names have to be unique in a snapshot. A chosen
  // file with an empty text is treated like one without text and gets the notice that it has no
  // preview.
  return (
    <div className={`${fileWorkspaceClasses.workspace} vrd-snapshot-files`}>
      <aside className={fileWorkspaceClasses.explorer} aria-label="文件目录">
        <ExplorerTopBar name={name} collapsed={false} toggle={<CloseFilesButton view={view} />} actions={null} />
        <div className={fileWorkspaceClasses.tree}>
          {files.map(file => (
            <FileRow
              key={file.name}
              entry={{ kind: 'file', path: file.name, name: file.name }}
              selected={file === chosen}
              onChoose={() => choose(file.name)}
            />
          ))}
          {files.length === 0 && <small>暂无可预览的文件</small>}
        </div>
      </aside>
      <section className={fileWorkspaceClasses.document} aria-label="文件内容">
        {chosen && (
          <OpenFileTabs
            documents={[{ path: fileName, name: fileName }]}
            active={fileName}
            onSelect={choose}
            onClose={() => choose('')}
          />
        )}
        {chosen?.text ? (
          <pre className="vrd-rendered-file">{chosen.text}</pre>
        ) : (
          <EmptyState icon="File" heading={chosen ? '此文件暂不支持文本预览。' : '选择文件以预览内容。'} />
        )}
      </section>
    </div>
  )
}
