/*
 * Puts together an open conversation: the header, banners for errors and progress, the messages or
 * files, and a side panel that turns into a drawer when space is short. The view, panel and jumps
 * live in the `ConversationToolState` passed in, the preferences in a settings store made here.
 * Clicks in the header or in the results change those stores, and the component redraws from them.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import type { ConversationRef } from '../../../common/account/index.ts'
import type { CollaborationBootstrap } from '../../../common/collaboration/index.ts'
import { useMeasuredWidth, useStore } from '../../base/index.ts'
import { Button, IconButton, Notice } from '../../ui/index.ts'
import type { GallerySource } from '../gallery/gallery-source.ts'
import type { CollaborationFileEntry } from '../history/file-entries.ts'
import { actionErrorText } from '../service/failures.ts'
import type { ConversationPreferences } from '../service/preferences.ts'
import type { ConversationTool } from '../service/tool-pages.ts'
import { ConversationHeader } from './conversation-header.tsx'
import type { ConversationToolState, ToolPanelName } from './conversation-tool-state.ts'
import { ConversationToolResults } from './results/conversation-tool-results.tsx'
import { ConversationSettings } from './settings/conversation-settings.tsx'
import { DeleteFriend, type Friendship } from './settings/delete-friend.tsx'
import { useSettings } from './settings/use-settings.ts'
import type { MainView } from './tool-memory.ts'
import { ToolPanel } from './tool-panel.tsx'
import './tools.css'

/**
 * The width of the frame counts, not that of the window. At 839 the panel is a drawer, at 840 it
 * stands beside the messages.
 */
const narrowBelowPx = 840

interface ConversationToolsProps {
  conversation: ConversationRef
  title: string
  /** The title without a remark. */
  name: string
  subtitle?: ReactNode
  avatarPath?: string | null
  capabilities: CollaborationBootstrap['conversation_tools']
  active: boolean
  state: ConversationToolState
  onSaveDraft: () => Promise<void> | undefined
  onPreview: (file: CollaborationFileEntry, source?: GallerySource) => void
  onForward?: (messageId: string) => void
  /** A preference or a message's pin has been written. */
  onChanged: () => void
  onPreferences: (record: ConversationPreferences) => void
  /** Only for a group. */
  onMembers?: () => void
  /** Only for a direct conversation. */
  friendship?: Friendship
  /** The messages and their composer. */
  children: ReactNode
}

/**
 * Files have no entry, since they are drawn as a main view and not in a panel.
 */
const panelTitles = { 'message-pins': 'Pin 消息', search: '查找历史消息', settings: '会话设置' }

/**
 * What the service must offer for each tool. `draw` looks here first, so a new tool needs an
 * entry.
 */
const neededCapabilities = {
  files: 'files',
  search: 'history_search',
  'message-pins': 'message_pins',
  settings: 'preferences',
} as const

/** The frame of an open conversation: its header, its messages or its files, and a side panel. */
export function ConversationTools(props: ConversationToolsProps) {
  const { conversation, title, name, subtitle, avatarPath, capabilities, state, friendship, onMembers } = props
  const { view, panel, target, returnTo, locating, locateError } = useStore(state)
  const frame = useRef<HTMLDivElement>(null)
  const isNarrow = useMeasuredWidth(frame, narrowBelowPx) < narrowBelowPx
  // Only an open drawer covers the messages; a panel at the side leaves them usable.
  const isObscured = isNarrow && panel !== undefined
  const panels = usePanels(state)
  // Preferences need an active pane, a conversation that already has an id, and a service that
  // offers them. While `capabilities` is absent, this is false.
  const enabled = props.active && conversation.id !== '' && capabilities?.preferences === true
  const settings = useSettings(conversation, { ...props, enabled, isOpen: panel === 'settings' })
  const error = useStore(settings, ({ error }) => error)
  // A layout effect runs before the browser paints, so the state knows that the stream is covered
  // by the time the drawer is seen.
  useLayoutEffect(() => state.setObscured(isObscured), [state, isObscured])

  // The draft is saved first. If that fails, the view stays where it is and the reason appears in
  // the settings store's banner, which sits above the frame and so shows with no panel open.
  async function switchView(wanted: MainView): Promise<void> {
    try {
      await props.onSaveDraft()
      state.setView(wanted)
    } catch (failure) {
      settings.showError(actionErrorText(failure))
    }
  }

  // A drawer would hide the very message that was looked for, so it closes first. A panel at the
  // side stays, and the user can try the next result or go back from there.
  function locate(messageId: string): void {
    if (isObscured) panels.close()
    void state.locate(messageId)
  }

  // Draws the files view as well as the panels. When `capabilities` is absent, each tool counts as
  // unavailable and gets the notice.
  function draw(tool: ConversationTool | 'settings') {
    if (!capabilities?.[neededCapabilities[tool]])
      return <p className="collaboration-not-open">当前协作服务尚未开放此功能，请更新配对服务后重试。</p>
    // Settings use the store made above, while the results make one of their own for each
    // conversation. The filter is handed over from memory, so a reopened tool starts with the one
    // last kept.
    return tool === 'settings' ? (
      <ConversationSettings
        name={name}
        onMembers={onMembers}
        kind={conversation.kind}
        store={settings}
        onSearch={panels.searchFromSettings}
      >
        {friendship && capabilities.delete_friend && <DeleteFriend {...friendship} name={title} />}
      </ConversationSettings>
    ) : (
      <ConversationToolResults
        key={conversation.id}
        conversation={conversation}
        tool={tool}
        filter={state.filterOf(tool)}
        onFilter={filter => state.keepFilter(tool, filter)}
        onLocate={locate}
        onPreview={props.onPreview}
        onForward={props.onForward}
        onChanged={props.onChanged}
      />
    )
  }

  // A jump sets `returnTo` when it starts but `target` only once the message is found. Asking for
  // both keeps the way back from showing during the search.
  const panelActions = (
    <>
      {returnTo && target && (
        <Button variant="ghost" size="sm" onClick={() => state.returnToReading()}>
          返回原阅读位置
        </Button>
      )}
      {panels.cameFromSettings && <IconButton icon="ArrowLeft" label="返回设置" onClick={panels.backToSettings} />}
    </>
  )
  // The messages are hidden and not removed, so the list and the composer stay mounted while files
  // are shown; the files are drawn anew on each visit. `inert` keeps clicks and focus out of what
  // a drawer covers. The panel's `key` gives each tool a fresh panel.
  return (
    <>
      <ConversationHeader
        conversation={conversation}
        title={title}
        subtitle={subtitle}
        avatarPath={avatarPath}
        view={view}
        panel={panel}
        onView={switchView}
        onPanel={panels.toggle}
      />
      <ErrorBanner text={error} onClose={() => settings.showError('')} />
      <ErrorBanner text={locateError} onClose={() => state.clearTarget()} />
      {locating && <Notice flush>正在定位消息…</Notice>}
      <div ref={frame} className="collaboration-frame">
        <div className="vrd-pane" hidden={view !== 'messages'} inert={isObscured}>
          {props.children}
        </div>
        {view === 'files' && (
          <div className="vrd-pane" inert={isObscured}>
            {draw('files')}
          </div>
        )}
        {panel && (
          <ToolPanel
            key={panel}
            title={panelTitles[panel]}
            isDrawer={isNarrow}
            actions={panelActions}
            onClose={panels.close}
          >
            {draw(panel)}
          </ToolPanel>
        )}
      </div>
    </>
  )
}

/** Opening and closing the panel, which gives the focus back to the button that opened it. */
function usePanels(state: ConversationToolState) {
  // Set by the header's buttons alone. Going from the settings to the search leaves it, so closing
  // the search gives the focus to the settings button.
  const opener = useRef<HTMLElement>(undefined)
  const [cameFromSettings, setCameFromSettings] = useState(false)

  // `fromSettings` is false unless stated, so any other way of opening or closing removes the
  // arrow back to the settings.
  function show(panel: ToolPanelName | undefined, fromSettings = false): void {
    setCameFromSettings(fromSettings)
    state.setPanel(panel)
    // `preventScroll` keeps the page from moving to bring the button into view.
    if (!panel) opener.current?.focus({ preventScroll: true })
  }

  return {
    cameFromSettings,
    close: () => show(undefined),
    searchFromSettings: () => show('search', true),
    backToSettings: () => show('settings'),
    toggle(panel: ToolPanelName, button: HTMLElement) {
      opener.current = button
      // Pressing the button of the open panel closes it. The panel is read from the store at the
      // time of the click, not from the last render.
      show(panel === state.state.panel ? undefined : panel)
    },
  }
}

/**
 * Closing doesn't hide the banner itself: `onClose` has the owner clear its error, and the empty
 * text that follows draws nothing.
 */
function ErrorBanner({ text, onClose }: { text: string; onClose: () => void }) {
  if (!text) return null
  return (
    <Notice flush role="alert" className="collaboration-status">
      <span>{text}</span>
      <Button size="sm" onClick={onClose}>
        关闭
      </Button>
    </Notice>
  )
}
