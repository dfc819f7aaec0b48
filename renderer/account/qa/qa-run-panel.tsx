/*
 * Draws the collapsible QA panel, where a tester pairs the device, joins a run and reads its codes
 * and setup results. `QaRunPanel` owns the `QaPanelStore` and draws nothing until the store has an
 * experience. `Pairing` and `Run` receive that same store, so the busy state of one action
 * disables the buttons of both. Navigation after joining is left to the store, which gets the
 * guarded `navigate`.
 */
import { Fragment, useState } from 'react'
import type { EnabledQaExperience, QaRun } from '../../../common/account/index.ts'
import { useCopy, useGuardedNavigate, useOwnedStore, useStore } from '../../base/index.ts'
import { Button, Field, IconButton, InlineError, Textarea } from '../../ui/index.ts'
import { QaPanelStore } from './qa-panel-store.ts'
import './qa-run-panel.css'

/**
 * Run states, setup stages and stage statuses share this table, so a key must mean the same in all
 * three. Being a `Map`, it has no inherited entries, so a key such as `constructor` finds nothing.
 */
const qaLabels = new Map(
  Object.entries({
    prepared: '待注册',
    registered: '已注册',
    experiencing: '体验中',
    closing: '正在停止资源',
    closed: '已保留',
    destroyed: '已销毁',
    account: '账号',
    agreements: '协议回执',
    rule: '注册规则',
    benefit: '赠送权益',
    principal: '协作身份',
    official_contact: '官方联系人',
    conversation: '欢迎会话',
    welcome: '欢迎消息',
    pending: '待确认',
    succeeded: '已核对',
    failed: '失败',
    not_applicable: '不适用',
    unconfirmed: '未确认',
  }),
)

/**
 * An unlisted key is shown as it came: `pending` becomes 待确认, while `archived` would stay
 * `archived`.
 */
const labelOf = (key: string) => qaLabels.get(key) ?? key

/** Draws nothing in a build without QA. */
export function QaRunPanel() {
  const navigate = useGuardedNavigate()
  const store = useOwnedStore(() => new QaPanelStore(navigate))
  const { experience, error } = useStore(store)
  // Collapsing unmounts the section, but a hand-over code being typed survives because it lives in
  // the store, not in the field.
  const [expanded, setExpanded] = useState(false)
  // This return has to stay below the hooks, since React needs them called in the same order on
  // each render.
  if (!experience) return null
  return (
    <aside className="vrd-qa" aria-label="QA">
      <Button size="sm" aria-expanded={expanded} onClick={() => setExpanded(!expanded)}>
        本轮测试 · QA
      </Button>
      {expanded && (
        <section aria-label="本轮测试">
          <header>
            <b>{experience.environment}</b>
            <IconButton label="收起本轮测试" icon="ChevronUp" onClick={() => setExpanded(false)} />
          </header>
          {error && <InlineError>{error}</InlineError>}
          <Pairing store={store} pairing={experience.pairing} />
          {experience.run && <Run store={store} run={experience.run} codes={experience.codes} />}
        </section>
      )}
    </aside>
  )
}

/**
 * The pairing text goes out to the QA back office and a hand-over code comes back. The first field
 * is therefore read-only, and the second is controlled by the store, which empties it after a
 * successful join.
 */
function Pairing({ store, pairing }: { store: QaPanelStore; pairing: string }) {
  const { handOverCode, busy } = useStore(store)
  // A failed copy is reported on the pairing field, apart from the store's error, which the panel
  // shows above.
  const { copy, failure } = useCopy()
  // A field with nothing but whitespace counts as empty and keeps the join button disabled.
  return (
    <>
      <small>复制设备配对信息到 QA 运营后台，再粘贴生成的交接码。</small>
      <Field label="设备配对信息" error={failure}>
        {control => <Textarea {...control} readOnly rows={2} value={pairing} />}
      </Field>
      <Button onClick={() => copy(pairing)}>复制配对信息</Button>
      <Field label="一次性交接码">
        {control => (
          <Textarea
            {...control}
            rows={2}
            placeholder="粘贴交接码"
            value={handOverCode}
            onChange={event => store.edit(event.currentTarget.value)}
          />
        )}
      </Field>
      <Button variant="primary" disabled={busy || !handOverCode.trim()} onClick={() => store.join()}>
        加入本轮
      </Button>
    </>
  )
}

/**
 * `codes` is absent until the inbox has been read and again after the run changes; the default
 * lets the list below render as empty.
 */
function Run({ store, run, codes = [] }: { store: QaPanelStore; run: QaRun } & Pick<EnabledQaExperience, 'codes'>) {
  const busy = useStore(store, state => state.busy)
  // Ids `u1` and `u2` give `u1、u2`. With no accounts the result is an empty string, which makes
  // the line below ask for registration instead.
  const accounts = run.accounts.map(({ user_id }) => user_id).join('、')
  // The key of a code includes its expiry time, so the same digits issued twice with different
  // expiries remain separate elements. Each setup stage gives one term and one status, and the raw
  // status also goes into `data-state`.
  return (
    <>
      <h2>{run.phone || '测试账号'}</h2>
      <p>{`${labelOf(run.state)} · ${accounts || '请在正常注册页完成注册'}`}</p>
      <Button disabled={busy} onClick={() => store.readInbox()}>
        查看验证码与注册结果
      </Button>
      {codes.map(({ code, expires_at }) => (
        <samp key={`${code}:${expires_at}`}>{code}</samp>
      ))}
      <small>收件箱仅用于 QA，不代表真实短信送达。</small>
      <dl className="vrd-facts">
        {Object.entries(run.initialization).map(([stage, { status }]) => (
          <Fragment key={stage}>
            <dt>{labelOf(stage)}</dt>
            <dd data-state={status}>{labelOf(status)}</dd>
          </Fragment>
        ))}
      </dl>
    </>
  )
}
