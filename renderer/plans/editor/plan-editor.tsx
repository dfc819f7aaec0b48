/*
 * Shows the side panel in which a plan is created or edited, and saves it on submit. The draft
 * lives in the store's `editor`: fields send patches there and the panel renders what comes back,
 * along with the saving state and the computers from the store. If the cloud holds a newer
 * revision than the draft was based on, a notice offers to overrule it. Two hooks look after the
 * keyboard: one returns the focus after closing, the other closes on Escape.
 */
import { type FocusEvent, type RefObject, type SyntheticEvent, useEffect, useEffectEvent, useRef } from 'react'
import { type CloudPlan, isConfigEdited, type PlanEditState } from '../../../common/plans/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, CloseButton, isComposing, Notice, NoticeFooter } from '../../ui/index.ts'
import { PlanNotices } from '../parts/plan-notices.tsx'
import { type PlansStore, selectLocked } from '../store/plans-store.ts'
import { PlanFields } from './plan-fields.tsx'
import { PlanResultsEditor } from './plan-results-editor.tsx'
import './editor.css'

/**
 * The focus hook sits here and not in the panel, because it has to act after the panel is gone.
 * This component stays mounted when `edit` becomes null.
 */
export function PlanEditor({ page }: { page: PlansStore }) {
  const { edit } = useStore(page.editor)
  const { saving } = useStore(page)
  const keepOpener = useReturnToOpener(edit !== null || saving)
  return edit && <EditorPanel page={page} edit={edit} onFocus={keepOpener} />
}

interface PanelProps {
  page: PlansStore
  edit: PlanEditState
  onFocus: (event: FocusEvent) => void
}

function EditorPanel({ page, edit, onFocus }: PanelProps) {
  const state = useStore(page)
  const { saving, snapshot } = state
  const panel = useRef<HTMLFormElement>(null)
  const title = edit.id ? '编辑计划' : '新建计划'
  const latest = page.findPlan(edit.id)
  // A plan that is incomplete may still have its results corrected.
  const validatePlan = isConfigEdited(edit)
  // The browser's `required` accepts a title of blanks, such as three spaces, so the trimmed title
  // is checked here. An unedited plan skips this along with the form's validation.
  const cannotSave = selectLocked(state) || (validatePlan && !edit.config.title.trim())
  // Closing is refused during a save. Escape comes through here too, where no disabled button
  // would stop it.
  const close = () => !saving && page.closeEditor()
  useEscape(panel, close)

  function save(event: SyntheticEvent) {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault()
    void page.saveEdit()
  }

  return (
    <div className="vrd-side vrd-plan-editor" role="dialog" aria-label={title}>
      <form ref={panel} noValidate={!validatePlan} onFocus={onFocus} onSubmit={save}>
        <div className="vrd-bar">
          <h2>{title}</h2>
          <span className="vrd-spacer" />
          <CloseButton label="关闭编辑" disabled={saving} onClick={close} />
        </div>
        <PlanNotices page={page} />
        {latest && latest.revision > edit.revision && <ConflictNotice page={page} latest={latest} />}
        <div className="vrd-plan-editor-scroll">
          <fieldset disabled={saving}>
            <div className="vrd-form">
              <PlanFields
                config={edit.config}
                targets={snapshot.targets}
                onChange={patch => page.editor.changeConfig(patch)}
              />
            </div>
            {edit.id && <PlanResultsEditor page={page} results={edit.results} />}
          </fieldset>
        </div>
        <div className="vrd-plan-editor-footer">
          <small>保存到云端，所有设备同步</small>
          <Button disabled={saving} onClick={close}>
            取消
          </Button>
          <Button type="submit" variant="primary" disabled={cannotSave}>
            {saving ? '正在保存…' : edit.id ? '保存修改' : '保存计划'}
          </Button>
        </div>
      </form>
    </div>
  )
}

function ConflictNotice({ page, latest: { config, revision } }: { page: PlansStore; latest: CloudPlan }) {
  // The cloud's title and note are shown before anything is decided. Only a confirmed dialog
  // passes the newer revision to the draft; cancelling leaves both as they were.
  const question = `云端最新内容：\n${config.title}\n${config.note}\n\n确认保留当前草稿，下一次保存将覆盖云端配置？`
  return (
    <Notice flush tone="warning" icon="CircleAlert">
      <span>云端已有更新，当前输入仍保留。</span>
      <NoticeFooter>
        <Button size="sm" onClick={() => window.confirm(question) && page.editor.overrule(revision)}>
          核对最新版本
        </Button>
      </NoticeFooter>
    </Notice>
  )
}

/** For `onFocus`: once the editor is closed and all is saved, what had the focus before gets it back. */
function useReturnToOpener(isInUse: boolean): (event: FocusEvent) => void {
  const opener = useRef<EventTarget>(null)
  useEffect(() => {
    if (isInUse) return
    // The focus is on the body when the element that had it was removed. If it is anywhere else,
    // the user has moved on and it must not be pulled back.
    const isAdrift = document.activeElement === document.body
    if (isAdrift && opener.current instanceof HTMLElement) opener.current.focus({ preventScroll: true })
    // Cleared for the next opening, which may come from another element.
    opener.current = null
  }, [isInUse])
  return event => {
    // Only the first focus event with a previous element counts. Later moves between the panel's
    // own inputs must not replace the opener.
    opener.current ??= event.relatedTarget
  }
}

/** The page beside the editor stays in use and keeps its own Escape. A disabled button drops the focus to the body. */
function useEscape(panel: RefObject<HTMLElement | null>, onEscape: () => void): void {
  // An effect event sees the current `onEscape`, and with it the current saving state, while the
  // listener is added to the document just once.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // During composition Escape belongs to the input method, and a panel that is not visible must
    // not react.
    if (event.key !== 'Escape' || isComposing(event) || !panel.current?.checkVisibility()) return
    // With the focus on the body, Escape counts as the editor's own, unless a modal dialog is open
    // above it.
    const isAdrift = document.activeElement === document.body && !document.querySelector('dialog:modal')
    if (isAdrift || panel.current.contains(document.activeElement)) onEscape()
  })
  useEffect(() => {
    document.addEventListener('keydown', onKeyDown)
    return () => document.removeEventListener('keydown', onKeyDown)
  }, [])
}
