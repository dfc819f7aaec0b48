/*
 * Shows the menus below the composer's input side by side, each holding its choice in local state.
 * The three usage rings stand for 38 % of the window (48,640 of 128,000), an outdated 75 % and no
 * known usage.
 */
import { useState } from 'react'
import {
  CloudModelBadge,
  ContextUsageRing,
  cloudPermissionModes,
  EffortMenu,
  ModelMenu,
  PermissionMenu,
} from '../../renderer/composer/index.ts'
import { Section } from '../../renderer/ui/index.ts'

export function ComposerMenus() {
  // Model and effort start undefined, to show both menus before anything is chosen.
  const [model, setModel] = useState<string>()
  const [permission, setPermission] = useState('workspace')
  const [effort, setEffort] = useState<string>()
  return (
    <Section heading="输入框下的菜单">
      <div className="gallery-row">
        <ModelMenu value={model} onChange={setModel} />
        <CloudModelBadge />
        <PermissionMenu label="执行权限" options={cloudPermissionModes} value={permission} onChange={setPermission} />
        <EffortMenu value={effort} onChange={setEffort} />
        <ContextUsageRing usage={{ used: 48_640, window: 128_000 }} />
        <ContextUsageRing usage={{ used: 96_000, window: 128_000 }} stale />
        <ContextUsageRing />
      </div>
    </Section>
  )
}
