/*
 * Draws the two settings that are typed as numbers. Typing changes only a draft in the row.
 * Leaving the field or pressing Enter commits it: a valid number goes to the store, and another
 * marks the draft as refused, which shows the error. The draft lies over the stored value, so
 * dropping it brings the stored one back.
 */
import { type ComponentProps, useState } from 'react'
import { hitlTimeoutLimits, isHitlTimeout, isSubagentLimit, subagentLimits } from '../../../common/settings/index.ts'
import { useStore } from '../../base/index.ts'
import { Input, isEnter, SettingRow } from '../../ui/index.ts'
import { type AppSettingsStore, shownSettings } from './app-settings-store.ts'
import { Setting } from './setting.tsx'

export function SubagentLimitRow({ store }: { store: AppSettingsStore }) {
  const label = '最多同时运行的子智能体数量'
  const { text, refused, saving, setDraft, save } = useDraft(store, 'maxConcurrentSubagents')

  function commit() {
    const limit = Number(text)
    // A refused entry stays in the field to be corrected, unlike in `WaitTimeRow`, which puts the
    // stored number back. An emptied field counts as 0.
    if (isSubagentLimit(limit)) void save(limit)
    else setDraft({ text, refused: true })
  }

  return (
    <Setting
      store={store}
      name="maxConcurrentSubagents"
      label={label}
      note="主智能体将按任务需要调用子智能体。默认最多同时运行 10 个，可设置为 1–20 个，对新建对话生效。"
      error={refused && '子智能体数量必须为 1–20 的整数。'}
    >
      {() => (
        <NumberField
          aria-label={label}
          aria-invalid={refused}
          min={subagentLimits.min}
          max={subagentLimits.max}
          readOnly={saving}
          value={text}
          onChange={event => setDraft({ text: event.target.value, refused: false })}
          onBlur={commit}
        />
      )}
    </Setting>
  )
}

export function WaitTimeRow({ store }: { store: AppSettingsStore }) {
  const { stored, text, refused, saving, setDraft, save } = useDraft(store, 'hitlTimeoutSeconds')
  const typed = Number(text)
  // The slider follows the field only while the typed number is valid. On the way to 120, the lone
  // 1 is too small, and the slider stays at the stored value.
  const seconds = isHitlTimeout(typed) ? typed : stored

  function commit() {
    if (isHitlTimeout(typed)) void save(typed)
    else setDraft({ text: String(stored), refused: true })
  }

  const shared: ComponentProps<'input'> = {
    min: hitlTimeoutLimits.minSeconds,
    max: hitlTimeoutLimits.maxSeconds,
    // `readOnly` has no effect on a range input, so the slider needs this check to hold still
    // during a save.
    onChange: event => !saving && setDraft({ text: event.target.value, refused: false }),
    onBlur: commit,
  }

  return (
    <SettingRow label="等待时长" error={refused && '等待时长须为 10 至 3600 秒的整数。'}>
      <div className="vrd-wait-time">
        <input
          type="range"
          aria-label="等待时长（秒）"
          step={10}
          value={seconds}
          onPointerUp={commit}
          onKeyUp={commit}
          {...shared}
        />
        <NumberField aria-label="等待时长秒数" readOnly={saving} value={text} {...shared} />秒
      </div>
    </SettingRow>
  )
}

/** Commits when it loses the focus, which Enter makes it do. */
function NumberField(attributes: ComponentProps<'input'>) {
  return (
    <Input type="number" step={1} onKeyDown={event => isEnter(event) && event.currentTarget.blur()} {...attributes} />
  )
}

/** What was typed, until the stored value changes or its save has ended: a number that was dropped must not stay. */
function useDraft(store: AppSettingsStore, name: 'maxConcurrentSubagents' | 'hitlTimeoutSeconds') {
  const { stored, saving } = useStore(store, state => ({ stored: shownSettings(state)?.[name], saving: state.saving }))
  const [draft, setDraft] = useState<{ text: string; refused: boolean }>()
  const [filledFrom, setFilledFrom] = useState(stored)
  // Setting state during the render makes React render again at once, so the outdated draft is
  // never painted.
  if (filledFrom !== stored) {
    setFilledFrom(stored)
    setDraft(undefined)
  }

  async function save(value: number) {
    if (saving) return
    // Pointer, key and blur can each commit the same number, so one that is already stored is not
    // sent.
    if (value !== stored) await store.save({ [name]: value })
    // Drops only the draft that this save was made from; a newer one stays. If 15 was typed over a
    // stored 10 and the save fails, the field returns to 10.
    setDraft(newest => (newest === draft ? undefined : newest))
  }

  // The draft is spread after the stored text and so wins over it while there is one.
  return { stored, saving, text: String(stored), refused: false, ...draft, setDraft, save }
}
