/*
 * Shows the sandbox apps as searchable cards, with the form of the opened app beside them. A
 * card's button asks the store to open the app, and the form appears once the store's state holds
 * one. The search text lives in this component and filters what the store has already loaded.
 */
import { useState } from 'react'
import type { SandboxApp } from '../../../common/components/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, Card, SearchInput } from '../../ui/index.ts'
import { FormCard } from './form-card.tsx'
import { isBusy, type SandboxStore } from './sandbox-store.ts'

export function AppsView({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  const { apps, form } = state
  const [search, setSearch] = useState('')
  // Matches anywhere in the name or description, whatever the case. An empty search lists all
  // apps. Spaces aren't trimmed, so they have to match as typed.
  const listed = apps.filter(({ name, description }) =>
    `${name} ${description}`.toLowerCase().includes(search.toLowerCase()),
  )

  return (
    <div className="vrd-split" data-narrow={form ? 'main' : 'side'}>
      <div className="vrd-sandbox-apps" data-beside-form={form ? '' : undefined}>
        <SearchInput
          aria-label="搜索沙盒应用"
          placeholder="搜索应用"
          value={search}
          onChange={event => setSearch(event.target.value)}
        />
        {listed.map(app => (
          <Card key={app.id} role="group" aria-label={app.name} aria-current={app.id === form?.app.id || undefined}>
            <h2>{app.name}</h2>
            <small>{app.description}</small>
            <footer>
              <AppState app={app} />
              <Button size="sm" disabled={isBusy(state)} onClick={() => store.openApp(app)}>
                查看应用
              </Button>
            </footer>
          </Card>
        ))}
      </div>
      {form && <FormCard store={store} form={form} />}
    </div>
  )
}

function AppState({ app: { active, supported } }: { app: SandboxApp }) {
  // Shown just for an active app, as 维护中 takes its place otherwise. An active app without support
  // gets this text but no success tone.
  const text = supported ? '可提交任务' : '专用表单将在后续接入'
  return (
    <span className="vrd-badge" data-tone={active && supported ? 'success' : undefined}>
      {active ? text : '维护中'}
    </span>
  )
}
