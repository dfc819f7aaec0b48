/*
 * Holds the fixed texts of the plugins and picks those that a view and a search leave in the list.
 * The live phase comes from the plugin store's states; the catalog says which phase counts as
 * installed.
 */
import type { ComponentPhase, ComponentStatus } from '../../../common/components/index.ts'
import type { IconName } from '../../ui/index.ts'
import type { PluginId, PluginState } from './plugin-store.ts'

interface Plugin {
  name: string
  icon: IconName
  description: string
  origin: string
  keywords: string
  /**
   * Differs between plugins: Blender counts as installed once its package is "downloaded", the
   * others when they are "ready".
   */
  installedPhase: ComponentPhase
}

export const plugins: Record<PluginId, Plugin> = {
  office: {
    name: 'Office 预览组件',
    icon: 'FileText',
    description: 'Word、Excel 与 PowerPoint 本地预览',
    origin: '官方组件',
    keywords: 'Office 预览组件 LibreOffice Word Excel PowerPoint 文档 表格 演示 ppt',
    installedPhase: 'ready',
  },
  blender: {
    name: 'Blender',
    icon: 'Box',
    description: '官方 3D 创作套件，可用于结构建模与 3D 打印准备',
    origin: '官方安装包',
    keywords: 'Blender 3D 建模 渲染 动画 三维 打印 STL 结构 blender.org',
    installedPhase: 'downloaded',
  },
  science: {
    name: '基础计算环境',
    icon: 'FlaskConical',
    description: 'Python、R、数据分析与科研绘图',
    origin: '官方组件',
    keywords: '基础计算环境 science-base Python R 数据分析 科研绘图 文档 本地计算',
    installedPhase: 'ready',
  },
}

/**
 * The record type demands a label for each phase, so adding a phase without one fails to compile.
 */
const componentPhaseLabels: Record<ComponentPhase, string> = {
  missing: '未安装',
  absent: '未安装',
  checking: '检查中',
  downloading: '下载中',
  installing: '安装中',
  ready: '已安装',
  downloaded: '已下载',
  error: '准备失败',
  unavailable: '暂未提供',
  cancelled: '已取消',
}

export const phaseLabel = (status?: ComponentStatus): string => (status ? componentPhaseLabels[status.phase] : '读取中')

export type PluginView = 'all' | 'installed'

export function listPlugins(states: Record<PluginId, PluginState>, view: PluginView, search: string): PluginId[] {
  // A blank search gives a single empty word, which every text contains, so nothing is filtered
  // out.
  const words = search.trim().toLowerCase().split(/\s+/)
  return (Object.keys(plugins) as PluginId[]).filter(id => {
    const { installedPhase, keywords } = plugins[id]
    const isInView = view === 'all' || states[id].status?.phase === installedPhase
    // All words must occur, in any order and also inside longer ones: "python 绘图" finds only the
    // science plugin.
    return isInView && words.every(word => keywords.toLowerCase().includes(word))
  })
}
