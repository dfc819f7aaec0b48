/*
 * Shows the model picker and reports a newly picked id through `onChange`; the choice itself stays
 * with the parent. A store supplies the catalogue, `describeModelChoice` turns it and `value` into
 * the caption, and opening the menu refreshes the list. After a failure the old list stays visible
 * but can't be picked from until a retry succeeds.
 */
import { useId, useState } from 'react'
import { useOwnedStore, useStore } from '../../base/index.ts'
import {
  Button,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
  Icon,
} from '../../ui/index.ts'
import { describeModelChoice, ModelCatalogStore, systemDefaultLabel, systemDefaultModel } from './model-choice.ts'
import './menus.css'

interface ModelMenuProps {
  value?: string
  disabled?: boolean
  /** Becomes the tooltip. */
  disabledReason?: string
  /** What the catalogue belongs to: an account revision, a session. */
  scopeKey?: string
  /** Offers to follow the system's default, as a setting does. */
  defaultOption?: boolean
  onChange: (id: string) => void
}

export function ModelMenu({ scopeKey, ...props }: ModelMenuProps) {
  // React drops a component's state when its key changes, so a new scope starts with a new store
  // and a closed menu instead of the former scope's catalogue.
  return <ScopedModelMenu key={scopeKey} {...props} />
}

function ScopedModelMenu({ value, disabled = false, disabledReason, defaultOption = false, onChange }: ModelMenuProps) {
  const store = useOwnedStore(() => new ModelCatalogStore(window.desktop))
  const state = useStore(store)
  const [open, setOpen] = useState(false)
  // Setting state during the render makes React render again at once, so a menu that gets disabled
  // while open closes, and stays closed when it is enabled again.
  if (open && disabled) setOpen(false)
  // A menu may hold no live region, so its remarks reach a screen reader as its description.
  const remarksId = useId()

  const { catalog, loading, failed } = state
  const { id, label, unavailable } = describeModelChoice(value, defaultOption, state)
  const caption = unavailable ? `${label}（暂不可用）` : label
  // Goes ahead of the catalogue's models as an ordinary radio item. Picking it passes
  // `systemDefaultModel` to `onChange`, so whoever sets `defaultOption` must handle that id.
  const systemDefault = defaultOption ? [{ id: systemDefaultModel, label: systemDefaultLabel, description: '' }] : []

  function onOpenChange(opens: boolean) {
    // A load that is already running is left to finish; its reply updates the open menu.
    if (opens && !loading) void store.load()
    setOpen(opens)
  }

  // The trigger is blocked during a load only while there is neither a catalogue nor a failure to
  // show. After a failed first load it must stay usable, because the retry entry is inside the
  // menu. That entry doesn't close the menu, so the result of the retry appears in place. A pick
  // is compared with `value`, not with the displayed `id`, which may be a mere default.
  return (
    <DropdownMenu open={open} onOpenChange={onOpenChange}>
      <DropdownMenuTrigger
        render={<Button variant={defaultOption ? 'secondary' : 'ghost'} className="vrd-model-trigger" />}
        aria-label={`${defaultOption ? '新会话默认模型' : '选择模型'}，当前${label}`}
        title={disabledReason ?? `当前模型：${caption}`}
        disabled={disabled || (loading && !catalog && !failed)}
      >
        <span>{caption}</span>
        <Icon name="ChevronDown" size={14} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        className="vrd-model-menu"
        aria-label="选择模型"
        aria-busy={loading}
        aria-describedby={remarksId}
        side="top"
        align="end"
        sideOffset={8}
        collisionPadding={12}
      >
        <div id={remarksId}>
          {failed && <p>模型列表暂时无法加载。已保留当前选择，请重试。</p>}
          {unavailable && <p>当前模型暂不可用，请选择其他模型后发送。</p>}
        </div>
        {catalog && (
          <DropdownMenuRadioGroup value={id ?? null} onValueChange={chosen => chosen !== value && onChange(chosen)}>
            {[...systemDefault, ...catalog.models].map(model => (
              <DropdownMenuRadioItem key={model.id} value={model.id} disabled={failed}>
                <span>
                  {model.label}
                  {model.description && <small>{model.description}</small>}
                </span>
              </DropdownMenuRadioItem>
            ))}
          </DropdownMenuRadioGroup>
        )}
        {catalog?.models.length === 0 && !failed && <p>当前账号暂无可用模型</p>}
        {failed && (
          <DropdownMenuItem closeOnClick={false} onClick={() => store.load()}>
            <Icon name="RefreshCw" spin={loading} />
            <span>重试</span>
          </DropdownMenuItem>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Stands where the model menu would, in a cloud computer's session. */
export function CloudModelBadge() {
  return (
    <Button variant="ghost" disabled aria-label="云端默认模型，暂不支持切换" title="当前云电脑暂不支持切换模型">
      云端默认模型
    </Button>
  )
}
