/*
 * Draws the row of controls under the cloud message field. Capabilities and busy states come from
 * the session view's conditions, while the permission in effect and the context usage come from
 * the open session's refresh store. Choices go back through `view.choose`, which is handed effort
 * and permission together, so each menu passes the other's present value along.
 */
import { memo } from 'react'
import { useStore } from '../../base/index.ts'
import {
  AddFilesButton,
  CloudModelBadge,
  ContextUsageRing,
  cloudPermissionModes,
  EffortMenu,
  PermissionMenu,
} from '../../composer/index.ts'
import type { OfSession } from '../conversation/cloud-item.tsx'
import type { ComposerSettings } from '../drafts/draft-rules.ts'

/** None of it depends on the typed text, and its menus would be most of what a key costs. */
export const CloudComposerControls = memo(function CloudComposerControls(props: OfSession & ComposerSettings) {
  const { view, open, effort, permission } = props
  // An archived session, or one without `chat_controls`, disables the file button and both menus.
  // A running upload stops only the adding of files.
  const { allows, disabled, mayAdd, active, isReady } = useStore(view, ({ conditions }) => ({
    allows: conditions.allows,
    disabled: conditions.archived || !conditions.capabilities.chat_controls,
    mayAdd: conditions.mayUpload && !conditions.uploading,
    active: conditions.active,
    isReady: conditions.isReady,
  }))
  // Without a snapshot `inEffect` is undefined, and the note about the next message stays away.
  // The usage ring counts as stale after a failed refresh or while the session isn't ready.
  const { inEffect, usage, hasFailed } = useStore(open.refresh, ({ snapshot, error }) => ({
    inEffect: snapshot?.permission,
    usage: snapshot?.contextUsage,
    hasFailed: error !== '',
  }))

  return (
    <>
      {allows.attachments && (
        <AddFilesButton
          title="添加图片或文件（最多 8 个，单个 20 MiB）"
          disabled={disabled || !mayAdd}
          onFiles={files => view.addAttachments(files)}
        />
      )}
      {allows.permissions && (
        <PermissionMenu
          label="云端执行权限"
          value={permission}
          options={cloudPermissionModes}
          disabled={disabled}
          triggerClass={permission === 'workspace_auto' ? 'vrd-wider-permission' : undefined}
          onChange={value => view.choose({ effort, permission: value })}
        />
      )}
      {allows.permissions && active && inEffect && inEffect !== permission && <small>权限将在下一条消息生效</small>}
      <span className="vrd-spacer" />
      <CloudModelBadge />
      <EffortMenu value={effort} disabled={disabled} onChange={value => view.choose({ effort: value, permission })} />
      {allows.contextUsage && <ContextUsageRing usage={usage} stale={hasFailed || !isReady} />}
    </>
  )
})
