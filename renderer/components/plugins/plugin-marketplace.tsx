/*
 * Lists the plugins beside the details of one of them. The store supplies their states and carries
 * out actions, while the view, the search and the choice are local to this component. The list is
 * filtered on each render, and the plugin shown is derived from that result, so the two cannot
 * disagree.
 */
import { useEffect, useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { Icon, SearchInput, Segmented } from '../../ui/index.ts'
import { listPlugins, type PluginView, phaseLabel, plugins } from './plugin-catalog.ts'
import { PluginDetail } from './plugin-detail.tsx'
import { type PluginId, PluginStore } from './plugin-store.ts'
import './plugins.css'

const views: { value: PluginView; label: string }[] = [
  { value: 'all', label: '全部' },
  { value: 'installed', label: '已安装' },
]

export function PluginMarketplace({ active }: { active: boolean }) {
  const store = useOwnedStore(() => new PluginStore(window.desktop))
  const states = useStore(store)
  const [view, setView] = useState<PluginView>('all')
  const [search, setSearch] = useState('')
  // Holds the user's last choice even while the filter hides it.
  const [chosen, setChosen] = useState<PluginId>()
  // A narrow pane has room for only one of the two.
  const [showsDetail, setShowsDetail] = useState(false)
  // The store watches only while the pane is active. What watch returns is the effect's cleanup,
  // so it runs when the pane turns inactive or goes away.
  useEffect(() => (active ? store.watch() : undefined), [active, store])

  const listed = listPlugins(states, view, search)
  // Falls back to the first listed plugin when the choice is filtered out. With Blender chosen, a
  // search for "python" shows the science plugin, and clearing the search brings Blender back. An
  // empty list leaves this undefined.
  const shown = listed.find(id => id === chosen) ?? listed[0]

  // Choosing the plugin already shown still matters in a narrow pane, where it switches from the
  // list to the details.
  function choose(id: PluginId) {
    setChosen(id)
    setShowsDetail(true)
  }

  // With nothing to show, a narrow pane goes back to the list side even if details were open, so
  // the line saying that nothing was found stays visible.
  return (
    <section className="vrd-pane vrd-plugins" aria-label="插件">
      <div className="vrd-tools">
        <Segmented aria-label="插件视图" options={views} value={view} onChange={setView} />
        <SearchInput
          aria-label="搜索插件"
          placeholder="搜索插件"
          value={search}
          onChange={event => setSearch(event.target.value)}
        />
      </div>
      <div className="vrd-split" data-narrow={shown && showsDetail ? 'main' : 'side'}>
        <div className="vrd-side">
          <nav className="vrd-side-scroll" aria-label="插件列表">
            {listed.map(id => (
              <button
                key={id}
                type="button"
                className="vrd-row"
                data-lines="2"
                aria-current={id === shown || undefined}
                onClick={() => choose(id)}
              >
                <Icon name={plugins[id].icon} size={20} tone="muted" />
                <span className="vrd-row-text">
                  <span>{plugins[id].name}</span>
                  <small>{phaseLabel(states[id].status)}</small>
                </span>
              </button>
            ))}
            {!shown && <p className="vrd-plugins-none">{search ? '没有匹配的插件' : '暂无已安装插件'}</p>}
          </nav>
        </div>
        <div className="vrd-splitter" />
        <div className="vrd-pane">
          {shown && (
            <PluginDetail
              id={shown}
              state={states[shown]}
              onAction={request => store.act(request)}
              onBack={() => setShowsDetail(false)}
            />
          )}
        </div>
      </div>
    </section>
  )
}
