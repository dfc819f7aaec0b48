/*
 * Shows one plugin with its phase, progress, facts and actions. What is offered is worked out
 * elsewhere from the plugin's state and the platform; this component only lays it out and hands a
 * pressed action back to its host. It keeps no state of its own.
 */
import { Fragment } from 'react'
import { Button, Icon, InlineError } from '../../ui/index.ts'
import { phaseLabel, plugins } from './plugin-catalog.ts'
import { offerFor, type PluginAction } from './plugin-offers.ts'
import type { PluginId, PluginRequest, PluginState } from './plugin-store.ts'

interface PluginDetailProps {
  id: PluginId
  state: PluginState
  onAction: (request: PluginRequest) => void
  onBack: () => void
}

export function PluginDetail({ id, state, onAction, onBack }: PluginDetailProps) {
  const { name, icon, description, origin } = plugins[id]
  const { status } = state
  // Computed anew on each render, so the buttons follow the state. The platform is read from the
  // root element and becomes an empty string when the attribute is not set.
  const { main, progress, facts, message, further } = offerFor(
    id,
    state,
    document.documentElement.dataset.platform ?? '',
  )
  // The failure of an action hides that of polling, so only one error is shown at a time.
  const error = state.actionError || state.pollError
  // The offered action is itself the request that goes to the host, so label and effect cannot
  // drift apart.
  const buttonFor = (offered: PluginAction, variant: 'primary' | 'secondary') => (
    <Button variant={variant} disabled={offered.disabled} onClick={() => onAction(offered)}>
      {offered.label}
    </Button>
  )
  // The percentage is rounded down: 199 of 200 shows 99%, and 100% appears only when the value
  // reaches the maximum. The main button loses its emphasis when the action it offers is "cancel".
  return (
    <section className="vrd-plugin-detail" aria-label={name}>
      <Button className="vrd-narrow" variant="ghost" onClick={onBack}>
        <Icon name="ChevronLeft" size={14} />
        插件列表
      </Button>
      <header>
        <Icon name={icon} size={28} tone="muted" />
        <div>
          <h2>{name}</h2>
          <small>{description}</small>
          <small>{status?.version ? `${origin} · ${status.version}` : origin}</small>
        </div>
        {main && buttonFor(main, main.action === 'cancel' ? 'secondary' : 'primary')}
      </header>
      <div className="vrd-plugin-phase">
        <span role="status">{phaseLabel(status)}</span>
        {progress?.max && <span aria-hidden>{Math.floor((progress.value / progress.max) * 100)}%</span>}
        {progress && <progress aria-label={progress.label} max={progress.max} value={progress.value} />}
        <small>{message}</small>
        {Boolean(status?.activeSessions) && <small>{status?.activeSessions} 个会话正在使用计算环境</small>}
      </div>
      {error && <InlineError>{error}</InlineError>}
      <dl className="vrd-facts">
        {facts.map(([fact, value]) => (
          <Fragment key={fact}>
            <dt>{fact}</dt>
            <dd>{value}</dd>
          </Fragment>
        ))}
      </dl>
      <footer>
        {further.map(offered => (
          <Fragment key={offered.action}>{buttonFor(offered, 'secondary')}</Fragment>
        ))}
      </footer>
    </section>
  )
}
