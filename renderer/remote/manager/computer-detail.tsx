/*
 * Shows one cloud computer: its state, hardware, planned shutdown and projects. It changes nothing
 * itself: power buttons only report a wish through `onAsk`, and project buttons call the handlers
 * passed down. The computer and its workspace arrive separately, so the details can be drawn while
 * the project list is unavailable.
 */
import { Button, Icon, RowButton } from '../../ui/index.ts'
import {
  type CloudComputer,
  type CloudSessionTarget,
  type CloudWorkspace,
  canBeStarted,
  type PowerAction,
  stateLabelOf,
} from '../client/index.ts'
import { shutdownSummaryText } from './shutdown-texts.ts'

export interface ProjectActions {
  onOpenProject: (target: CloudSessionTarget) => void
  /** Without a computer, on a new one. */
  onCreateProject: (computerId?: string) => void
}

interface ComputerDetailProps extends ProjectActions {
  computer: CloudComputer
  /**
   * Undefined when no project list is at hand, which is not the same as a list without projects.
   */
  workspace: CloudWorkspace | undefined
  isStale: boolean
  onAsk: (wish: PowerAction | 'shutdown') => void
}

export function ComputerDetail(props: ComputerDetailProps) {
  const { computer, onAsk } = props
  const { name, state, service, shutdown } = computer
  // Memory arrives in MiB and is divided without rounding, so 1536 shows as 1.5 GiB. The GPU row
  // is left out when there is none.
  const specs = [
    ['处理器', `${service.cpu} 核`],
    ['内存', `${service.memory_mib / 1024} GiB`],
    ['项目磁盘', `${service.disk_gib} GiB`],
    ...(service.gpu ? [['GPU', service.gpu]] : []),
  ]
  // Start and stop share one place. A computer that can't be started gets the stop button,
  // disabled while it is already stopping. Timed shutdown is offered only in the ready state and
  // where the computer supports it.
  return (
    <section className="vrd-computer-detail" aria-label={`电脑详情 ${name}`}>
      <header>
        <h2>{name}</h2>
        <span className="vrd-badge" data-tone={state === 'ready' ? 'success' : undefined}>
          {stateLabelOf(computer)}
        </span>
        <span className="vrd-spacer" />
        {state === 'ready' && shutdown?.supported && <Button onClick={() => onAsk('shutdown')}>定时关机</Button>}
        {canBeStarted(computer) ? (
          <Button variant="primary" onClick={() => onAsk('start')}>
            开机
          </Button>
        ) : (
          <Button disabled={state === 'stopping'} onClick={() => onAsk('stop')}>
            {state === 'stopping' ? '关机中…' : '关机'}
          </Button>
        )}
      </header>
      <dl>
        {specs.map(([term, value]) => (
          <div key={term}>
            <dt>{term}</dt>
            <dd>{value}</dd>
          </div>
        ))}
      </dl>
      {shutdown?.stop_at && (
        <p className="vrd-computer-shutdown">
          <Icon name="Clock" size={14} />
          {shutdownSummaryText(computer)}
        </p>
      )}
      <Projects {...props} />
    </section>
  )
}

function Projects({ computer, workspace, isStale, onOpenProject, onCreateProject }: ComputerDetailProps) {
  const projects = workspace?.projects.filter(({ archived }) => !archived) ?? []
  // Archived sessions don't count, just as archived projects aren't listed. The count is undefined
  // only without a workspace, and then there are no rows to show it.
  const sessionCountOf = (projectId: string) =>
    workspace?.sessions.filter(({ project_id, archived }) => project_id === projectId && !archived).length
  // An empty list has two messages: with a workspace there are no unarchived projects, without one
  // the list couldn't be read. The stale notice needs a workspace too, as it speaks of content
  // still on show.
  return (
    <section className="vrd-computer-projects">
      <header>
        <h3>
          项目 <small>{projects.length}</small>
        </h3>
        <span className="vrd-spacer" />
        <Button size="sm" disabled={computer.state === 'stopping'} onClick={() => onCreateProject(computer.id)}>
          ＋ 新建项目
        </Button>
      </header>
      {isStale && workspace && <small role="status">项目列表暂未更新，正在显示上次的内容。</small>}
      {projects.map(({ id, name }) => (
        <RowButton
          key={id}
          data-lines="2"
          aria-label={`打开项目 ${name}`}
          mark={<Icon name="Folder" />}
          value="打开"
          onClick={() => onOpenProject({ computerId: computer.id, projectId: id })}
        >
          <span>{name}</span>
          <small>{sessionCountOf(id)} 个会话</small>
        </RowButton>
      ))}
      {projects.length === 0 && <p>{workspace ? '这台电脑还没有项目。' : '项目列表暂时无法读取，请刷新重试。'}</p>}
    </section>
  )
}
