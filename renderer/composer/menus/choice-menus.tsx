/*
 * Builds the composer's pop-up menus for one choice out of several. `PermissionMenu` and
 * `EffortMenu` differ in their trigger and hand the rest to `ChoiceMenu`, which draws the options
 * as radio items. No selection is held here: a click reports through `onChange`, and the check
 * mark moves once the parent passes the new `value`.
 */
import type { ReactNode } from 'react'
import type { AgentEffort } from '../../../common/settings/index.ts'
import { FloatingMenu, Icon } from '../../ui/index.ts'
import { type Choice, normalizeReasoningEffort, reasoningEfforts } from './choices.ts'

interface ChoiceMenuProps<Value extends string> {
  label: string
  value: Value
  options: readonly Choice<Value>[]
  disabled?: boolean
  onChange: (value: Value) => void
  triggerClass?: string
}

export function PermissionMenu<Value extends string>(props: ChoiceMenuProps<Value>) {
  return (
    <ChoiceMenu {...props}>
      <Icon name="Shield" size={14} />
      <span>{labelOf(props.options, props.value)}</span>
    </ChoiceMenu>
  )
}

interface EffortMenuProps {
  value?: string
  disabled?: boolean
  onChange: (value: AgentEffort) => void
}

export function EffortMenu({ value, ...props }: EffortMenuProps) {
  // Trigger and check mark both use the normalised effort, so they agree for a missing value too.
  const effort = normalizeReasoningEffort(value)
  return (
    <ChoiceMenu label="推理强度" value={effort} options={reasoningEfforts} {...props}>
      <span>推理 · {labelOf(reasoningEfforts, effort)}</span>
      <Icon name="ChevronDown" size={14} />
    </ChoiceMenu>
  )
}

/**
 * `disabled` blocks the options but isn't passed to the trigger's menu. Choosing the option that
 * is already checked calls `onChange` again.
 */
function ChoiceMenu<Value extends string>(props: ChoiceMenuProps<Value> & { children: ReactNode }) {
  const { label, value, options, disabled, onChange } = props
  return (
    <FloatingMenu label={label} trigger={props.children} triggerClass={props.triggerClass} placement="above-start">
      <div className="vrd-menu-label">{label}</div>
      <div role="menu" aria-label={label}>
        {options.map(option => (
          <button
            key={option.value}
            type="button"
            role="menuitemradio"
            className="vrd-menu-item"
            aria-label={`${option.label} ${option.description}`}
            aria-checked={option.value === value}
            disabled={disabled}
            onClick={() => onChange(option.value)}
          >
            <span>
              {option.label}
              <small>{option.description}</small>
            </span>
          </button>
        ))}
      </div>
    </FloatingMenu>
  )
}

/**
 * Gives undefined for a value outside the options, which leaves the name in the trigger blank.
 */
function labelOf(options: readonly Choice<string>[], value: string): string | undefined {
  return options.find(option => option.value === value)?.label
}
