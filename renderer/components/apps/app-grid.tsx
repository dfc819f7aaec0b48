/*
 * Draws a card for each app with a button for each of its entries, and hands a click on as the
 * app's id and the entry's section. A status line below tells why the buttons can't be used yet.
 */
import { Button, Card, Icon } from '../../ui/index.ts'
import type { AppDefinition, AppId } from './app-catalog.ts'

interface AppGridProps {
  apps: readonly AppDefinition[]
  status: 'loading' | 'ready' | 'unavailable'
  hasProject: boolean
  onOpen: (appId: AppId, section?: string) => void
}

/**
 * The ready text is empty, so the status element stays in the page and a later text is a change
 * inside it.
 */
const statusTexts = { loading: '正在读取应用…', ready: '', unavailable: '当前项目已不可用，请选择其他项目。' }

export function AppGrid({ apps, status, hasProject, onOpen }: AppGridProps) {
  return (
    <>
      <div className="vrd-tiles">
        {apps.map(({ appId, icon, title, description, requiresProject, entries }) => {
          // Holds back only the apps that require a project. The others open without one as soon
          // as the status is ready.
          const lacksProject = requiresProject && !hasProject
          return (
            <Card key={appId} role="group" aria-label={title} className="vrd-app-card">
              <h2>
                <Icon name={icon} tone="brand" />
                {title}
              </h2>
              <small>{description}</small>
              {lacksProject && <span className="vrd-badge">未选择项目</span>}
              {entries.map(({ label, section }) => (
                <Button
                  key={label}
                  disabled={status !== 'ready' || lacksProject}
                  onClick={() => onOpen(appId, section)}
                >
                  {label}
                </Button>
              ))}
            </Card>
          )
        })}
      </div>
      <p role="status">{statusTexts[status]}</p>
    </>
  )
}
