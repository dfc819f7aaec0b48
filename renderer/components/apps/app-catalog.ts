import { BookText, Boxes, Puzzle } from 'lucide-react'
import type { ComponentType } from 'react'
import type { AppsLayoutApp } from '../../../common/workbench/index.ts'
import type { RegisterAppGuard } from '../../base/index.ts'
import { loadLiteratureLibraryPage } from '../../drive/index.ts'
import type { IconSource } from '../../ui/index.ts'

export type AppId = AppsLayoutApp

/** An app has at most one tab, so its id names that too. */
export type AppTabId = AppId | 'navigation'

export interface AppOpenRequest {
  appId: AppTabId
  section?: string
  /** Tells a request from the same one made again. */
  serial: number
}

/** What the workspace page hands through to every app. */
export interface AppContext {
  projectId?: string
  sessionId?: string
  threadId?: string
  onFile: (path: string) => void
  /** Puts a result into the conversation's draft. */
  onContinue: (text: string) => void
}

export interface AppPageProps extends AppContext {
  /** Its tab is the one on screen. */
  active: boolean
  openRequest?: AppOpenRequest
  registerGuard: RegisterAppGuard
}

export interface AppDefinition {
  appId: AppId
  title: string
  icon: IconSource
  requiresProject?: true
  description?: string
  entries: { label: string; section?: string }[]
  load: () => Promise<ComponentType<AppPageProps>>
}

export const appCatalog: readonly AppDefinition[] = [
  {
    appId: 'literature',
    title: '文献库',
    icon: 'BookOpen',
    description: '管理文献、原件、批注与阅读笔记',
    entries: [{ label: '打开' }],
    load: loadLiteratureLibraryPage,
  },
  {
    appId: 'plugins',
    title: '插件',
    icon: Puzzle,
    description: 'Office 预览组件、基础计算环境',
    entries: [{ label: '打开' }],
    load: async () => (await import('../plugins/plugin-marketplace.tsx')).PluginMarketplace,
  },
  {
    appId: 'sandbox',
    title: '沙盒应用',
    icon: Boxes,
    requiresProject: true,
    description: '远程计算任务与结果',
    entries: [{ label: '打开', section: 'jobs' }],
    load: async () => (await import('../sandbox/sandbox-application.tsx')).SandboxApplication,
  },
  {
    appId: 'skills',
    title: '技能',
    icon: BookText,
    entries: [{ label: '打开' }],
    load: async () => (await import('../skills/skills-page.tsx')).SkillsPage,
  },
]
