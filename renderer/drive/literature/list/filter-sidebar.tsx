/*
 * Lists the filters of the literature library: two fixed ones, then a group for each kind of
 * label. The store holds both the labels and the current filter, so a row only hands its filter to
 * the store and is marked once the state matches. Labels are also created and deleted from here,
 * through the store.
 */
import { Star, Tag } from 'lucide-react'
import { useStore } from '../../../base/index.ts'
import { CloseButton, Icon, IconButton, type IconSource, RowButton } from '../../../ui/index.ts'
import type { LiteratureFilter, LiteratureStore } from '../literature-store.ts'
import { type LabelKind, type LiteratureLabel, labelKinds, labelWords } from '../records.ts'

interface FilterSidebarProps {
  store: LiteratureStore
  /** The user wants to see the records again. */
  onLeave: () => void
}

/**
 * The Record type makes a new label kind fail to compile until it has an icon. An icon may be a
 * name or a component.
 */
const labelIcons: Record<LabelKind, IconSource> = { collections: 'Folder', tags: Tag }

export function FilterSidebar(props: FilterSidebarProps) {
  return (
    <nav className="vrd-side vrd-literature-side" aria-label="文献库">
      <header className="vrd-bar">
        <h1>文献库</h1>
        <span className="vrd-spacer" />
        <IconButton className="vrd-narrow" icon="PanelLeft" label="收起文献分类" onClick={props.onLeave} />
      </header>
      <div className="vrd-side-scroll">
        <FilterRow {...props} filter={{ kind: 'all' }} icon="BookOpen" name="全部文献" />
        <FilterRow {...props} filter={{ kind: 'favorites' }} icon={Star} name="我的收藏" />
        {labelKinds.map(kind => (
          <LabelGroup key={kind} {...props} kind={kind} />
        ))}
      </div>
    </nav>
  )
}

/**
 * Selects the labels of its own kind alone. The key kind serves as state field, filter kind and
 * index of the words and icons, so these have to keep the same names.
 */
function LabelGroup({ kind, ...props }: FilterSidebarProps & { kind: LabelKind }) {
  const { store } = props
  const labels = useStore(store, state => state[kind])
  const { group, create } = labelWords[kind]

  // The confirm blocks until it is answered, and declining leaves the store untouched.
  function askToDelete(label: LiteratureLabel) {
    if (window.confirm(`删除「${label.name}」？文献会保留。`)) void store.deleteLabel(kind, label)
  }

  return (
    <section>
      <header className="vrd-row-heading">
        <h2>{group}</h2>
        <IconButton
          icon="Plus"
          iconSize={14}
          label={create}
          onClick={() => store.showDialog({ kind: 'label', labelKind: kind })}
        />
      </header>
      {labels.map(label => (
        <div key={label.id} className="vrd-literature-label">
          <FilterRow {...props} filter={{ kind, id: label.id }} icon={labelIcons[kind]} name={label.name} />
          <CloseButton iconSize={14} label={`删除 ${label.name}`} onClick={() => askToDelete(label)} />
        </div>
      ))}
    </section>
  )
}

interface FilterRowProps extends FilterSidebarProps {
  filter: LiteratureFilter
  icon: IconSource
  name: string
}

function FilterRow({ store, onLeave, filter, icon, name }: FilterRowProps) {
  // Compared by value, as the filter objects are made anew at each render. Label filters need both
  // parts, since a collection and a tag might share an id; the fixed filters carry no id, so their
  // kind decides.
  const current = useStore(store, state => state.filter.kind === filter.kind && state.filter.id === filter.id)

  // Leaves after each choice, even of the filter that is already current, which brings the user
  // back to the records either way.
  function choose() {
    store.chooseFilter(filter)
    onLeave()
  }

  return (
    <RowButton mark={<Icon name={icon} />} current={current} title={name} onClick={choose}>
      {name}
    </RowButton>
  )
}
