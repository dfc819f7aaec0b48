/** What the question before quitting can name, in the order in which it does. */
export const workLabels = {
  session: '会话',
  'session-command': '后台命令',
  'single-task': '正在执行的任务',
  'web-task': '网页任务',
  'desktop-operation': '文件或桌面操作',
  office: 'Office 操作',
  blender: 'Blender 下载',
  'science-install': '环境安装',
  'single-task-command': '后台命令',
} as const

export type WorkKind = keyof typeof workLabels

/** Whether work of this kind is running, or the ids of the sessions in which it is. */
type WorkProbe = () => boolean | string[] | Promise<boolean | string[]>

const shownIdLength = 8

/** Knows whom to ask what a quit would interrupt. */
export class RunningWork {
  private readonly probes: { kind: WorkKind; probe: WorkProbe }[] = []

  add(kind: WorkKind, probe: WorkProbe): void {
    this.probes.push({ kind, probe })
  }

  async labels(): Promise<string[]> {
    const ordered = Object.keys(workLabels).flatMap(kind => this.probes.filter(entry => entry.kind === kind))
    const labels = await Promise.all(ordered.map(async ({ kind, probe }) => labelsOf(workLabels[kind], await probe())))
    return [...new Set(labels.flat())]
  }
}

function labelsOf(label: string, running: boolean | string[]): string[] {
  if (Array.isArray(running)) return running.map(id => `${label} ${id.slice(0, shownIdLength)}`)
  return running ? [label] : []
}
