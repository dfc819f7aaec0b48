/*
 * Lays out the skills page: a toolbar, notices, the list, and the detail view beside it. The page
 * owns one store and hands it to its parts, which each subscribe to it and report clicks and input
 * back to it. It also ties the store to the app: a change of project or session resets the
 * context, and the skills are watched while the page is active. The parts hold no state of their
 * own, so list and detail agree on the current skill.
 */
import { useEffect, useLayoutEffect } from 'react'
import type { SkillsSnapshot } from '../../../common/agent/index.ts'
import { useOwnedStore, useStore } from '../../base/index.ts'
import { CloseButton, Icon, IconButton, NativeSelect, Notice, SearchInput, Segmented } from '../../ui/index.ts'
import type { AppPageProps } from '../apps/app-catalog.ts'
import { SkillDetailView } from './skill-detail-view.tsx'
import { joinPresent, type SkillsViewState, scopeLabels, stateLabelOf, titleOf } from './skill-list.ts'
import { SkillsStore, selectCurrent, selectListed } from './skills-store.ts'
import './skills.css'

const stateFilters: { value: SkillsViewState['filter']; label: string }[] = [
  { value: 'all', label: '全部' },
  { value: 'enabled', label: '已启用' },
  { value: 'disabled', label: '已禁用' },
]

export function SkillsPage({ active, projectId, sessionId }: AppPageProps) {
  const store = useOwnedStore(() => new SkillsStore(window.desktop))
  // The narrow layout goes by `selected` itself, not by the first skill that stands in for it, so
  // the list is in front until the user chooses one. The back button in the detail view sets it to
  // null again.
  const { snapshot, error, selected, parseErrorsHidden } = useStore(store)
  // React runs layout effects before plain ones, so the context is in place when `watch` below
  // makes its first listing. In the other order the skills would be asked for under the former
  // project.
  useLayoutEffect(() => store.setContext({ projectId, sessionId }), [store, projectId, sessionId])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another context is listed anew.
  useEffect(() => (active ? store.watch() : undefined), [store, active, projectId, sessionId])

  return (
    <section className="vrd-pane vrd-skills" aria-label="技能">
      <Toolbar store={store} />
      {error && (
        <Notice role="alert" flush onClose={() => store.dismissError()}>
          {error}
        </Notice>
      )}
      {snapshot && !parseErrorsHidden && (
        <ParseErrors errors={snapshot.errors} onClose={() => store.hideParseErrors()} />
      )}
      <div className="vrd-split" data-narrow={selected ? 'main' : 'side'}>
        <SkillList store={store} />
        <div className="vrd-splitter" />
        <SkillDetailView store={store} />
      </div>
    </section>
  )
}

/**
 * The search and both filters go through `narrow`, which also drops the chosen skill. The refresh
 * button forces a reload, which the listings made by `watch` don't, and is disabled while a
 * listing runs.
 */
function Toolbar({ store }: { store: SkillsStore }) {
  const { query, filter, source, loading } = useStore(store)
  return (
    <div className="vrd-tools">
      <SearchInput
        aria-label="搜索技能"
        placeholder="搜索技能"
        value={query}
        onChange={event => store.narrow({ query: event.target.value })}
      />
      <Segmented
        aria-label="技能状态"
        options={stateFilters}
        value={filter}
        onChange={filter => store.narrow({ filter })}
      />
      <NativeSelect
        aria-label="技能来源"
        value={source}
        onChange={event => store.narrow({ source: event.target.value as SkillsViewState['source'] })}
      >
        <option value="all">全部来源</option>
        {Object.entries(scopeLabels).map(([scope, label]) => (
          <option key={scope} value={scope}>
            {label}
          </option>
        ))}
      </NativeSelect>
      <span className="vrd-spacer" />
      <IconButton label="刷新技能" disabled={loading} onClick={() => store.list(true)}>
        <Icon name="RefreshCw" data-spin={loading ? '' : undefined} />
      </IconButton>
    </div>
  )
}

/**
 * Closing the notice hides it until the next successful listing, which resets the flag in the
 * store and shows the errors again if there are any.
 */
function ParseErrors({ errors, onClose }: { errors: SkillsSnapshot['errors']; onClose: () => void }) {
  if (errors.length === 0) return null
  return (
    <Notice flush tone="warning" className="vrd-skills-parse-errors">
      <details>
        <summary>{errors.length} 个原生解析错误</summary>
        {errors.map(({ path, message }) => (
          <p key={path}>
            {path}：{message}
          </p>
        ))}
      </details>
      <CloseButton label="关闭解析错误" iconSize={14} onClick={onClose} />
    </Notice>
  )
}

function SkillList({ store }: { store: SkillsStore }) {
  const state = useStore(store)
  const listed = selectListed(state)
  // This may be a skill that the user never clicked: with nothing chosen, or with the chosen one
  // no longer listed, the first row is marked, in step with the detail view.
  const current = selectCurrent(state)
  return (
    <div className="vrd-side">
      <nav className="vrd-side-scroll" aria-label="技能列表">
        {listed.map(({ id, metadata: skill }) => (
          <button
            key={skill.path}
            type="button"
            className="vrd-row"
            aria-current={id === current?.id || undefined}
            onClick={() => store.select(skill.path)}
          >
            <span>{titleOf(skill)}</span>
            <small>{skill.shortDescription || skill.description}</small>
            <small>{joinPresent(scopeLabels[skill.scope], stateLabelOf(skill), skill.pluginId)}</small>
          </button>
        ))}
        {listed.length === 0 && <p className="vrd-app-hint">{emptyListText(state)}</p>}
      </nav>
    </div>
  )
}

/**
 * The order of the checks matters. Loading comes first, since there may be no snapshot yet; a
 * missing snapshot then means that the listing failed or hasn't begun. With a snapshot, an active
 * filter gives 没有匹配的技能, and no filter gives 暂无原生技能.
 */
function emptyListText({ loading, snapshot, query, filter, source }: SkillsStore['state']): string {
  if (loading) return '正在读取…'
  if (!snapshot) return '目录不可用'
  return query || filter !== 'all' || source !== 'all' ? '没有匹配的技能' : '暂无原生技能'
}
