/*
 * Lets the user pick a cloud computer, see its details and start power changes. The list and any
 * error come from the computers store, while the selection belongs to the parent and returns as
 * `computerId`. A wish from the detail pane opens one of two dialogs, and closing it refreshes the
 * store, so the page follows what the dialog did.
 */
import { useState } from 'react'
import { useStore } from '../../base/index.ts'
import { Button, EmptyState, Icon, Notice, RetryNotice, RowButton } from '../../ui/index.ts'
import { type CloudComputer, type PowerAction, stateLabelOf } from '../client/index.ts'
import type { CloudComputersStore } from '../computers/cloud-computers-store.ts'
import { findWorkspace } from '../computers/cloud-picture.ts'
import { ComputerDetail, type ProjectActions } from './computer-detail.tsx'
import { CloudPowerDialog } from './power-dialog.tsx'
import { ScheduledShutdownDialog } from './shutdown-dialog.tsx'
import './manager.css'

interface CloudComputerManagerProps extends ProjectActions {
  cloud: CloudComputersStore
  /** Without one, the first is shown. */
  computerId?: string
  onSelect: (computerId: string) => void
  onBack: () => void
}

export function CloudComputerManager({ cloud, computerId, onSelect, onBack, ...actions }: CloudComputerManagerProps) {
  const picture = useStore(cloud)
  // Keeps the computer as it was when the wish was made. A refresh or another selection meanwhile
  // neither swaps the dialog's computer nor closes the dialog.
  const [dialog, setDialog] = useState<{ computer: CloudComputer; wish: PowerAction | 'shutdown' }>()
  // `toSorted` returns a copy, so the array held by the store keeps its order.
  const computers = picture.computers.toSorted((a, b) => a.name.localeCompare(b.name))
  // An id that isn't in the list gives undefined instead of falling back to the first computer.
  // The page then says that this one is gone, and the user doesn't act on another by mistake.
  const chosen = computerId ? computers.find(({ id }) => id === computerId) : computers[0]
  // Both dialogs take these props. `cloud.accept` is handed over without its object, as
  // `cloud.refresh` is below, so neither may depend on how it is called.
  const ofDialog = { revision: cloud.revision, onCatalog: cloud.accept, onClose: closeDialog }

  // Refreshes after a cancelled dialog as well, since closing doesn't tell whether anything was
  // changed.
  function closeDialog() {
    setDialog(undefined)
    cloud.refresh()
  }

  // An error doesn't hide computers read earlier; the notice stands above them. With an empty
  // list, an error before the first successful read shows the notice alone, because neither
  // "loading" nor "no computers" would be true. Once loaded, an empty list shows the offer to
  // create a project.
  return (
    <section className="vrd-pane vrd-computer-manager" aria-label="云端电脑管理">
      <header className="vrd-bar">
        <h1>云端电脑</h1>
        <small className="vrd-bar-note">管理电脑、运行状态和项目</small>
        <Button variant="ghost" onClick={cloud.refresh}>
          刷新
        </Button>
        <Button variant="ghost" onClick={onBack}>
          返回对话
        </Button>
      </header>
      {picture.error && (
        <RetryNotice flush onRetry={cloud.refresh}>
          {picture.error}，已保留上次读取的内容。
        </RetryNotice>
      )}
      {computers.length === 0 ? (
        (picture.loaded || !picture.error) && (
          <NoComputers loaded={picture.loaded} onCreateProject={actions.onCreateProject} />
        )
      ) : (
        <div className="vrd-computer-manager-body">
          <nav aria-label="云端电脑列表">
            {computers.map(computer => (
              <RowButton
                key={computer.id}
                data-lines="2"
                mark={<Icon name="Cloud" />}
                current={computer === chosen}
                onClick={() => onSelect(computer.id)}
              >
                <span>{computer.name}</span>
                <small>{stateLabelOf(computer)}</small>
              </RowButton>
            ))}
          </nav>
          {chosen ? (
            <ComputerDetail
              {...actions}
              computer={chosen}
              workspace={findWorkspace(picture, chosen.id)}
              isStale={picture.staleComputerIds.includes(chosen.id)}
              onAsk={wish => setDialog({ computer: chosen, wish })}
            />
          ) : (
            <Notice>这台电脑已不在当前账号的列表中，请选择其他电脑或刷新。</Notice>
          )}
        </div>
      )}
      {dialog?.wish === 'shutdown' && <ScheduledShutdownDialog {...ofDialog} computer={dialog.computer} />}
      {dialog && dialog.wish !== 'shutdown' && (
        <CloudPowerDialog {...ofDialog} computer={dialog.computer} action={dialog.wish} onChanged={cloud.refresh} />
      )}
    </section>
  )
}

function NoComputers({ loaded, onCreateProject }: { loaded: boolean } & Pick<ProjectActions, 'onCreateProject'>) {
  if (!loaded) return <EmptyState role="status" heading="正在读取云端电脑…" />
  // The handler is wrapped so that the click event isn't passed as `computerId`. Called without an
  // id, it asks for a project on a new computer.
  return (
    <EmptyState icon="Cloud" heading="暂无云端电脑">
      <p>新建云端项目时，可以同时创建电脑。</p>
      <Button variant="primary" onClick={() => onCreateProject()}>
        新建云端项目
      </Button>
    </EmptyState>
  )
}
