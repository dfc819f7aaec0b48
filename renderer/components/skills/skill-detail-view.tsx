/*
 * Shows the current skill of the skills store: first the facts from its listed record, then the
 * text of its SKILL.md. The record and the text come by separate requests, so the facts can stand
 * while the text is still being read or has failed. Both are derived from the store's state
 * through its selectors, and the view keeps no state of its own.
 */
import type { SkillsSnapshot } from '../../../common/agent/index.ts'
import type { SkillRecord } from '../../../common/runtime/index.ts'
import { useStore } from '../../base/index.ts'
import { Button, Icon } from '../../ui/index.ts'
import { dependencyLines, joinPresent, scopeLabels, stateLabelOf, titleOf } from './skill-list.ts'
import { type SkillsStore, selectBody, selectCurrent } from './skills-store.ts'

export function SkillDetailView({ store }: { store: SkillsStore }) {
  const state = useStore(store)
  // With nothing chosen this is the first listed skill, so details show before any click. It is
  // undefined when the list is empty.
  const skill = selectCurrent(state)?.metadata
  // Null while no matching text is at hand; the page then says that it is unavailable if the store
  // holds an error, and otherwise that it is being read.
  const body = selectBody(state)
  return (
    // Another skill is read from its top.
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and may hold nothing else that takes the focus.
    <section key={skill?.path} className="vrd-pane vrd-skill-detail" aria-label="技能详情" tabIndex={0}>
      <Button variant="ghost" className="vrd-narrow" onClick={() => store.select(null)}>
        <Icon name="ChevronLeft" size={14} />
        返回技能列表
      </Button>
      {skill && state.snapshot ? (
        <>
          <SkillFacts skill={skill} snapshot={state.snapshot} />
          <h3>SKILL.md</h3>
          {body?.truncated && <small>正文超过 256 KiB，仅显示开头部分。</small>}
          <pre>{body?.markdown ?? (state.error ? '正文不可用' : '正在读取…')}</pre>
        </>
      ) : (
        <p className="vrd-app-hint">暂无详情</p>
      )}
    </section>
  )
}

function SkillFacts({ skill, snapshot }: { skill: SkillRecord; snapshot: SkillsSnapshot }) {
  // Empty when the record has no usable tool list, and the whole section with its heading is then
  // left out.
  const dependencies = dependencyLines(skill)
  return (
    <>
      <h2>{titleOf(skill)}</h2>
      <p>{skill.description}</p>
      <dl className="vrd-facts">
        <dt>名称</dt>
        <dd>{skill.name}</dd>
        <dt>原生状态</dt>
        <dd>{stateLabelOf(skill)}</dd>
        <dt>来源</dt>
        <dd>{joinPresent(scopeLabels[skill.scope], skill.pluginId)}</dd>
        <dt>上下文</dt>
        <dd>
          {snapshot.userContext ? '原生用户上下文' : '当前项目'}
          <br />
          {snapshot.cwd}
        </dd>
        <dt>路径</dt>
        <dd>{skill.path}</dd>
      </dl>
      {dependencies.length > 0 && (
        <section>
          <h3>原生依赖</h3>
          {dependencies.map(line => (
            <p key={line}>{line}</p>
          ))}
        </section>
      )}
    </>
  )
}
