import { Activity, useEffect, useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { LiteratureDialogs } from './dialogs/literature-dialogs.tsx'
import { FilterSidebar } from './list/filter-sidebar.tsx'
import { RecordDetail } from './list/record-detail.tsx'
import { RecordList } from './list/record-list.tsx'
import { LiteratureApi } from './literature-api.ts'
import { LiteratureStore } from './literature-store.ts'
import { LiteratureReader } from './reader/literature-reader.tsx'
import './literature.css'

export function LiteratureLibraryPage({ active = true }: { active?: boolean }) {
  const store = useOwnedStore(() => new LiteratureStore(new LiteratureApi()))
  const reading = useStore(store, state => state.reading)
  // Only a narrow window has to choose between the sidebar and the records.
  const [showsSidebar, setShowsSidebar] = useState(false)
  useEffect(() => store.setActive(active), [store, active])

  if (reading) return <LiteratureReader {...reading} api={store.api} onClose={page => store.closeReader(page)} />
  return (
    <div className="vrd-split" data-narrow={showsSidebar ? 'side' : 'main'}>
      <FilterSidebar store={store} onLeave={() => setShowsSidebar(false)} />
      <div className="vrd-pane">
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
