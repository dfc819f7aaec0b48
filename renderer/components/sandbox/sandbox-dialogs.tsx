/*
 * Holds the two dialogs of the sandbox page: one picks a shared file for a form field, the other
 * confirms a submission. Neither keeps state of its own. Each is drawn while the store's state
 * calls for it, and closing it means asking the store to change that state. The confirmation is
 * the step between the form's submit button and `store.submit`.
 */
import { Fragment } from 'react'
import { type SandboxAssetScope, sandboxAssetPageSize } from '../../../common/components/index.ts'
import { useStore } from '../../base/index.ts'
import {
  Button,
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
  Icon,
  NativeSelect,
  PageTurner,
  RowButton,
} from '../../ui/index.ts'
import { summaryOf } from './sandbox-form.ts'
import { isBusy, type SandboxStore } from './sandbox-store.ts'

/**
 * The order here is the order of the options in the picker. The type demands a label for each
 * scope.
 */
const scopeLabels: Record<SandboxAssetScope, string> = { library: '资源库', knowledge: '知识库', database: '数据库' }

export function AssetPicker({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  if (!state.picker) return null
  // `fieldKey` names the form field that asked for a file. It goes along with each request for a
  // page and with the chosen file, which would otherwise have no field to go to.
  const { fieldKey, items, page, total } = state.picker
  const busy = isBusy(state)
  // Pressing Escape or clicking outside has no effect while busy. Another scope starts at page 1,
  // since the current page may not exist there. There is a next page as long as the pages so far
  // don't cover the total: with 20 to a page and 40 files, page 2 is the last, as 2 × 20 isn't
  // below 40.
  return (
    <Dialog open onOpenChange={() => !busy && store.closePicker()}>
      <DialogContent showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>选择共享文件</DialogTitle>
        </DialogHeader>
        <NativeSelect
          aria-label="资源范围"
          value={state.scope}
          disabled={busy}
          onChange={event => store.showAssets(fieldKey, 1, event.target.value as SandboxAssetScope)}
        >
          {Object.entries(scopeLabels).map(([scope, label]) => (
            <option key={scope} value={scope}>
              {label}
            </option>
          ))}
        </NativeSelect>
        <div className="vrd-sandbox-assets">
          {items.map(asset => (
            <RowButton
              key={asset.id}
              mark={<Icon name="FileText" />}
              disabled={busy}
              onClick={() => store.setAsset(fieldKey, asset)}
            >
              {asset.name}
            </RowButton>
          ))}
        </div>
        <div className="vrd-sandbox-line">
          <PageTurner
            hasPrevious={!busy && page > 1}
            hasNext={!busy && page * sandboxAssetPageSize < total}
            onTurn={step => store.showAssets(fieldKey, page + step)}
          >
            <small>
              第 {page} 页 · {total} 个文件
            </small>
          </PageTurner>
          <span className="vrd-spacer" />
          <Button disabled={busy} onClick={() => store.closePicker()}>
            关闭
          </Button>
        </div>
      </DialogContent>
    </Dialog>
  )
}

export function SubmissionDialog({ store }: { store: SandboxStore }) {
  const state = useStore(store)
  const { form, projects, projectId } = state
  // Set by the form's submit handler. Going back clears this mark alone, so the entered values are
  // still there to edit.
  if (!form?.confirming) return null
  // The summary leaves out fields without text and cuts those over 1000 characters. That concerns
  // the display: `submissionOf` takes the values uncut, but leaves out those still at their
  // default, which the summary does show.
  return (
    <Dialog open onOpenChange={() => store.setConfirming(false)}>
      <DialogContent aria-label="确认沙盒提交" aria-labelledby={undefined} showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>确认提交到 沙盒应用</DialogTitle>
        </DialogHeader>
        <div>
          <p>项目：{projects.find(({ id }) => id === projectId)?.name}</p>
          <p>应用：{form.app.name}</p>
          <small>{form.app.pricing}</small>
        </div>
        <dl className="vrd-facts vrd-sandbox-summary">
          {summaryOf(form).map(({ key, label, text }) => (
            <Fragment key={key}>
              <dt>{label}</dt>
              <dd>{text}</dd>
            </Fragment>
          ))}
        </dl>
        <DialogDescription>提交后会在 VL 网页与桌面显示同一任务，并按服务规则计费。</DialogDescription>
        <DialogFooter>
          <Button disabled={isBusy(state)} onClick={() => store.setConfirming(false)}>
            返回修改
          </Button>
          <Button variant="primary" disabled={isBusy(state)} onClick={() => store.submit()}>
            确认提交
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
