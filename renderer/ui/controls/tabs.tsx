/**
 * Draws a row of tab buttons whose selection is owned by the caller. A click only reports the
 * tab's id, also for the tab already selected, and the marking moves once `selected` changes.
 */
interface TabListProps<Id> {
  label?: string
  tabs: readonly { id: Id; label: string }[]
  selected: Id
  onSelect: (id: Id) => void
}

export function TabList<Id extends string>({ label, tabs, selected, onSelect }: TabListProps<Id>) {
  return (
    <div role="tablist" aria-label={label}>
      {tabs.map(tab => (
        <button
          key={tab.id}
          type="button"
          role="tab"
          aria-selected={tab.id === selected}
          onClick={() => onSelect(tab.id)}
        >
          {tab.label}
        </button>
      ))}
    </div>
  )
}
