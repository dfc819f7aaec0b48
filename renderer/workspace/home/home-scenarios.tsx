/*
 * Shows a strip of scenes with either the example prompts of the chosen scene or the project's
 * past sessions beneath it. The history tab comes after the last prompt group, so its index finds
 * no group, and that absence is what selects the history. An example fills the draft in the home
 * store, and a session is opened through it. The strip's scroll position decides which arrows are
 * shown.
 */
import { type FocusEvent, useEffect, useRef, useState } from 'react'
import { useStore, watchScroller } from '../../base/index.ts'
import { useMessages } from '../../i18n/index.ts'
import { Button, Icon, IconButton } from '../../ui/index.ts'
import { isLocked } from './home-state.ts'
import type { HomeStore } from './home-store.ts'
import type { RecentSessionsStore } from './recent-sessions-store.ts'
import { homePromptGroups } from './starting-points.ts'

const scrollStepPx = 260
/**
 * Matched to the prompt groups by position, so a change in the order of the groups needs the same
 * change in the messages. A group past the last key gets the label of the first.
 */
const sceneKeys = ['0', '1', '2', '3', '4', '5', '6'] as const

interface ScenarioProps {
  home: HomeStore
  recent: RecentSessionsStore
}

export function HomeScenarios({ home, recent }: ScenarioProps) {
  const { translate, language } = useMessages('shell')
  const [selected, select] = useState(0)
  const { strip, overflow, scroll } = useOverflow(language)
  // With seven groups, index 7 is the history tab and gives undefined here.
  const group = homePromptGroups[selected]
  // The icon names serve as React keys in the strip, so no two groups may share one, and none may
  // use History.
  const tabs = [
    ...homePromptGroups.map(({ icon }, index) => ({
      icon,
      label: translate(`home.scenes.${sceneKeys[index] ?? '0'}`),
    })),
    { icon: 'History' as const, label: translate('home.history') },
  ]
  return (
    <div className="vrd-home-scenarios">
      <div className="vrd-scenes-bar">
        {overflow.before && (
          <IconButton icon="ChevronLeft" label={translate('home.previousShortcuts')} onClick={() => scroll(-1)} />
        )}
        <fieldset ref={strip} className="vrd-scenes" aria-label="科研场景" onFocus={showWhole}>
          {tabs.map(({ icon, label }, index) => (
            <button key={icon} type="button" aria-pressed={index === selected} onClick={() => select(index)}>
              <Icon name={icon} size={20} />
              {label}
            </button>
          ))}
        </fieldset>
        {overflow.after && (
          <IconButton icon="ChevronRight" label={translate('home.nextShortcuts')} onClick={() => scroll(1)} />
        )}
      </div>
      {group ? (
        <section className="vrd-examples" aria-label="任务示例">
          {Object.entries(group.examples).map(([tag, example]) => (
            <button key={tag} type="button" onClick={() => home.fill(example)}>
              <small>{tag}</small>
              <span>{example}</span>
            </button>
          ))}
        </section>
      ) : (
        <History home={home} recent={recent} />
      )}
    </div>
  )
}

function History({ home, recent }: ScenarioProps) {
  const { sessions, error } = useStore(recent)
  const { locked, loaded } = useStore(home, state => ({ locked: isLocked(state), loaded: state.loaded }))
  // The property names become the headings and their order puts pinned sessions first. Each part
  // is cut to three after the split: five pinned and two others show as three and two.
  const rows = { 置顶会话: sessions.filter(({ pinned }) => pinned), 最近会话: sessions.filter(({ pinned }) => !pinned) }
  // Shown only for an empty list without an error. Until the projects are loaded, an empty list
  // does not yet mean that there is no history.
  const whyEmpty = loaded ? '当前项目暂无历史任务' : '正在读取项目…'
  return (
    <section className="vrd-home-history" aria-label="历史任务">
      {Object.entries(rows).map(([title, listed]) => (
        <div key={title}>
          <small>{title}</small>
          {listed.slice(0, 3).map(({ id, name }) => (
            <Button
              key={id}
              variant="ghost"
              size="sm"
              title={name}
              disabled={locked}
              onClick={() => home.actions.open(id)}
            >
              <span>{name}</span>
            </Button>
          ))}
        </div>
      ))}
      {sessions.length === 0 && <small role="status">{error ? '历史任务暂时无法读取' : whyEmpty}</small>}
    </section>
  )
}

/** The browser is content when a few pixels of what Tab has reached can be seen. */
function showWhole({ target }: FocusEvent) {
  // A pressed button must stay under the pointer, or its click is lost.
  if (target.matches(':focus-visible')) target.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

function useOverflow(language: string) {
  const strip = useRef<HTMLFieldSetElement>(null)
  // Scroll positions can be fractions, so up to two pixels count as the edge. With content 900
  // wide in a strip of 640, position 0 leaves 260 to the right and shows only the right arrow; one
  // step of 260 reaches the end and shows only the left one.
  const [overflow, setOverflow] = useState({ before: false, after: false })
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names of another language take other room.
  useEffect(() => {
    const element = strip.current
    // The watcher's return value becomes the effect's cleanup, so a change of language ends the
    // old watch before a new one begins.
    if (!element) return
    return watchScroller(element, () =>
      setOverflow({
        before: element.scrollLeft > 2,
        after: element.scrollWidth - element.clientWidth - element.scrollLeft > 2,
      }),
    )
  }, [language])
  // The direction is -1 or 1, which gives a step to the left or to the right.
  return { strip, overflow, scroll: (direction: number) => strip.current?.scrollBy({ left: direction * scrollStepPx }) }
}
