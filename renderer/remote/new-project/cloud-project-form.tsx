/*
 * Renders the choices for a cloud project: which computer, what name and, for a new computer,
 * which offer. Each edit goes to `CloudProjectStore.change` and comes back through the state, so
 * the form holds no values of its own. Whether a project can be created is asked of
 * `createRequestOf`, the same function the store uses to build the request, so button and store
 * can't disagree. Once a request exists the inputs are locked, and an error then adds a button
 * that posts the same request again.
 */
import { useId } from 'react'
import { useStore } from '../../base/index.ts'
import { Button, DialogFooter, Field, InlineError, Input, isEnter, NativeSelect } from '../../ui/index.ts'
import type { CloudOffer } from '../client/index.ts'
import { createRequestOf, offersOf, statusLineOf } from './cloud-project-rules.ts'
import type { CloudProjectStore } from './cloud-project-store.ts'

/**
 * Enter in the name field calls `create` without regard to the disabled button. That does no harm,
 * because `create` returns when `createRequestOf` gives nothing.
 */
export function CloudProjectForm({ project, onCancel }: { project: CloudProjectStore; onCancel: () => void }) {
  const state = useStore(project)
  const { computerId, computers, catalog, name, request, blocked, error } = state
  const computer = computers.find(({ id }) => id === computerId)
  // Stays true after an error for as long as the request is held, so what is shown remains what
  // was sent.
  const busy = request !== undefined
  const statusId = useId()

  return (
    <>
      <Field label="绑定电脑">
        {control => (
          <NativeSelect
            {...control}
            value={computerId}
            disabled={busy}
            onChange={event => project.change({ computerId: event.target.value })}
          >
            {computerId && !computer && <option value={computerId}>云端电脑</option>}
            {computers.map(({ id, name }) => (
              <option key={id} value={id}>
                云端电脑 · {name}
              </option>
            ))}
            <option value="">{catalog?.enabled === false ? '云端电脑（暂未开放）' : '新建云端电脑…'}</option>
          </NativeSelect>
        )}
      </Field>
      <Field label="项目名称">
        {control => (
          <Input
            {...control}
            autoFocus
            data-project-name
            maxLength={100}
            placeholder="为这次工作起个名字"
            value={name}
            disabled={busy}
            onChange={event => project.change({ name: event.target.value })}
            onKeyDown={event => isEnter(event) && project.create()}
          />
        )}
      </Field>
      {computer && <small>项目将保存在「{computer.name}」，可从项目列表直接进入。</small>}
      {!computerId && <Offers project={project} />}
      <small id={statusId} role="status">
        {statusLineOf(state)}
      </small>
      {(blocked || error) && <InlineError>{blocked || error}</InlineError>}
      <DialogFooter>
        {busy && error && <Button onClick={() => project.post()}>查询并重试原操作</Button>}
        <Button variant="secondary" onClick={onCancel}>
          {busy ? '关闭' : '取消'}
        </Button>
        <Button
          variant="primary"
          aria-describedby={statusId}
          disabled={!createRequestOf(state)}
          onClick={() => project.create()}
        >
          {busy ? '正在创建…' : '创建项目'}
        </Button>
      </DialogFooter>
    </>
  )
}

function Offers({ project }: { project: CloudProjectStore }) {
  // `chosen` falls back to the first standard offer when `offerId` is empty or no longer listed. A
  // radio is therefore checked before the user has picked one, and creating would use that offer.
  const { offers, chosen } = useStore(project, offersOf)
  const busy = useStore(project, ({ request }) => request !== undefined)
  // Radio buttons of one name exclude each other across the form they are in, so the name has to
  // be unique to this group.
  const group = useId()
  return (
    <fieldset className="vrd-cloud-offers" disabled={busy}>
      <legend>资源规格</legend>
      {offers.length === 0 && <small>暂无可用规格</small>}
      {offers.map(({ id, name, cpu, memory_mib, disk_gib }) => (
        <label key={id}>
          <input
            type="radio"
            name={group}
            checked={id === chosen?.id}
            onChange={() => project.change({ offerId: id })}
          />
          <b>{name}</b>
          <small>
            {cpu} 核 · {memory_mib / 1024}G 内存
            <br />
            {disk_gib}G 项目盘
          </small>
        </label>
      ))}
      {chosen && <small>独立工作空间，资源繁忙时需要等待。{chosen.environment}</small>}
      {chosen && !chosen.billing && <UnmeteredTerms offer={chosen} />}
    </fieldset>
  )
}

/**
 * Shown for an offer without `billing`, where its own `terms` text stands in for metered rules.
 * Memory is converted from MiB, so 8192 reads as 8 GiB.
 */
function UnmeteredTerms({ offer: { cpu, memory_mib, disk_gib, gpu, terms } }: { offer: CloudOffer }) {
  return (
    <small>
      {cpu} 核 · {memory_mib / 1024} GiB 内存 · {disk_gib} GiB 存储{gpu && ` · ${gpu}`}
      <br />
      {terms}
    </small>
  )
}
