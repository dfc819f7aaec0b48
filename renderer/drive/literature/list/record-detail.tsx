/*
 * Draws the chosen paper with its actions, abstract, labels and linked files. The record comes
 * from the store's loaded page and is handed down to the sections, which keep no copy in state of
 * their own. A click either opens a dialog through the store or starts a write there. The outcome
 * returns as new store state, so what is drawn changes when the store has patched or reloaded the
 * record, not at the click.
 */
import { FileTypeIcon, useStore } from '../../../base/index.ts'
import { Button, Checkbox, Label } from '../../../ui/index.ts'
import { type LiteratureStore, selectRecord } from '../literature-store.ts'
import {
  canUnlink,
  type LabelKind,
  type LiteratureRecord,
  labelKinds,
  labelWords,
  sourceOf,
  titleOf,
} from '../records.ts'

interface RecordProps {
  store: LiteratureStore
  record: LiteratureRecord
}

export function RecordDetail({ store }: { store: LiteratureStore }) {
  // The search covers the loaded page of records. A new keyword can bring a page without the
  // chosen paper, and then the hint shows although selectedId still holds the id. The paper is
  // back once a page that contains it is loaded.
  const record = useStore(store, selectRecord)
  if (!record) return <p className="vrd-literature-hint vrd-literature-placeholder">选择一篇文献，查看题录与原件</p>
  // Keyed by the record's id, so another paper gets fresh elements and doesn't inherit state such
  // as a scroll position.
  return (
    <section key={record.id} className="vrd-literature-detail" aria-label="文献详情">
      <RecordActions store={store} record={record} />
      <article>
        <header>
          <h2>{titleOf(record)}</h2>
          <p>{record.authors.join(', ')}</p>
          <small>{sourceOf(record)}</small>
          {record.doi && <small>DOI: {record.doi}</small>}
        </header>
        <section>
          <h3>摘要</h3>
          <p className="vrd-literature-abstract">{record.abstract || '暂无摘要'}</p>
        </section>
        {labelKinds.map(kind => (
          <LabelChoices key={kind} store={store} record={record} kind={kind} />
        ))}
        <LinkedFiles store={store} record={record} />
      </article>
    </section>
  )
}

function RecordActions({ store, record }: RecordProps) {
  function askToDelete() {
    if (!window.confirm('删除此题录？云盘文件会保留。')) return
    // This button goes with the paper, whose row leaves the focus to the next one.
    document.querySelector<HTMLElement>('.vrd-literature-record[aria-current="true"]')?.focus()
    // The promise can be dropped: the store catches a failed deletion, puts its message in `error`
    // and resolves to false.
    void store.deleteRecord(record)
  }

  return (
    <header className="vrd-bar">
      <Button variant="ghost" onClick={() => store.showDialog({ kind: 'editor', record })}>
        编辑题录
      </Button>
      <Button variant="ghost" onClick={() => store.showDialog({ kind: 'share', recordId: record.id })}>
        分享
      </Button>
      <Button variant="ghost" onClick={() => store.toggleFavorite(record)}>
        {record.is_favorite ? '取消收藏' : '收藏'}
      </Button>
      <span className="vrd-spacer" />
      <Button variant="ghost" onClick={askToDelete}>
        删除
      </Button>
    </header>
  )
}

function LabelChoices({ store, record, kind }: RecordProps & { kind: LabelKind }) {
  // The store and the record use the same two keys, so state[kind] lists the labels to offer and
  // record[kind] those on this paper. They are matched by id because a load delivers them as
  // separate objects. The tick follows the record: it appears once setLabel has been carried out,
  // and a failed write leaves the box as it was.
  const labels = useStore(store, state => state[kind])
  return (
    <section>
      <h3>{labelWords[kind].section}</h3>
      <div className="vrd-literature-choices">
        {labels.map(label => (
          <Label key={label.id}>
            <Checkbox
              checked={record[kind].some(({ id }) => id === label.id)}
              onCheckedChange={checked => store.setLabel(record, kind, label, checked)}
            />
            {label.name}
          </Label>
        ))}
      </div>
    </section>
  )
}

/**
 * Reading and unlinking depend on separate tests, so a file may offer both buttons or neither.
 * openReader sets the store's `reading`, on which the library page gives way to the reader.
 */
function LinkedFiles({ store, record }: RecordProps) {
  return (
    <section>
      <div className="vrd-literature-line">
        <h3>原始文件</h3>
        <Button variant="ghost" size="sm" onClick={() => store.showDialog({ kind: 'link', recordId: record.id })}>
          ＋ 关联云盘文件
        </Button>
      </div>
      {record.files.length === 0 && <small>尚未关联原件。先在云盘上传，再添加到此文献。</small>}
      {record.files.map(file => (
        <div key={file.id} className="vrd-literature-line">
          <FileTypeIcon kind="file" name={file.name} />
          <span title={file.name}>{file.name}</span>
          {file.pdf && (
            <Button variant="secondary" size="sm" onClick={() => store.openReader(record, file)}>
              阅读 PDF
            </Button>
          )}
          {canUnlink(file) && (
            <Button variant="ghost" size="sm" onClick={() => store.unlinkFile(record, file)}>
              取消关联
            </Button>
          )}
        </div>
      ))}
    </section>
  )
}
