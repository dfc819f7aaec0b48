import { Activity, useEffect, useRef, useState } from 'react'
import { type RegisterAppGuard, useFocusAfterRemoval, useOwnedStore, useStore } from '../../base/index.ts'
import { findNextTabStop } from '../../ui/index.ts'
import { LiteratureDialogs } from './dialogs/literature-dialogs.tsx'
import { FilterSidebar } from './list/filter-sidebar.tsx'
import { RecordDetail } from './list/record-detail.tsx'
import { RecordList } from './list/record-list.tsx'
import { LiteratureApi } from './literature-api.ts'
import { LiteratureStore } from './literature-store.ts'
import { LiteratureReader } from './reader/literature-reader.tsx'
import './literature.css'

interface LiteratureLibraryPageProps {
  active?: boolean
  registerGuard?: RegisterAppGuard
}

export function LiteratureLibraryPage({ active = true, registerGuard }: LiteratureLibraryPageProps) {
  const store = useOwnedStore(() => new LiteratureStore(new LiteratureApi()))
  const reading = useStore(store, state => state.reading)
  useEffect(() => store.setActive(active), [store, active])

  if (!reading) return <Library store={store} active={active} />
  const onClose = (page: number) => store.closeReader(page)
  return <LiteratureReader {...reading} api={store.api} registerGuard={registerGuard} onClose={onClose} />
}

function Library({ store, active }: { store: LiteratureStore; active: boolean }) {
  // Only a narrow window has to choose between the sidebar and the records.
  const [showsSidebar, setShowsSidebar] = useState(false)
  const pane = useRef<HTMLDivElement>(null)
  useFocusAfterRemoval(pane, findNextTabStop)
  // The reader took the focus and the list's place with it, and the next paper is looked for beside the last one.
  useEffect(() => {
    const selected = pane.current?.querySelector<HTMLElement>('[aria-current="true"]')
    if (document.activeElement === document.body) selected?.focus()
  }, [])

  return (
    <div className="vrd-split" data-narrow={showsSidebar ? 'side' : 'main'}>
      <FilterSidebar store={store} onLeave={() => setShowsSidebar(false)} />
      <div ref={pane} className="vrd-pane">
        <div className="vrd-literature-columns">
          <RecordList store={store} onShowSidebar={() => setShowsSidebar(true)} />
          <RecordDetail store={store} />
        </div>
      </div>
      {/* A modal would block whichever page a notification has brought up. What was typed in it stays. */}
      <Activity mode={active ? 'visible' : 'hidden'}>
        <LiteratureDialogs store={store} />
      </Activity>
    </div>
  )
}
