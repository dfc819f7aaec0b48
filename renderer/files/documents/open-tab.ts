import type { ProjectPreviewFile } from '../../../common/files/index.ts'
import { isHtmlPath, nameOf, renamedPath } from '../../../lib/pure/text/project-paths.ts'

export interface AttachmentAddress {
  sessionId: string
  itemId: string
  attachmentId: string
}

export interface FileOpenRequest {
  /** Within the project, or `attachment:<id>`. */
  path: string
  /** Differs with each request, so that the same file can be asked for again. */
  serial: number
  attachment?: AttachmentAddress
}

export interface OpenFileTab extends ProjectPreviewFile {
  attachment?: AttachmentAddress
  /** The text being edited. */
  buffer: string
  dirty: boolean
  /** False for a preview, which the next opened file replaces. */
  fixed: boolean
  mode: 'render' | 'edit'
  /** The file on disk changed under unsaved edits. */
  conflict: boolean
  /** The last automatic refresh failed. */
  refreshError: boolean
}

type TabPlace = Pick<OpenFileTab, 'path' | 'fixed' | 'mode' | 'attachment'>

/** A tab that shows what was just read. Nothing of an earlier content is kept. */
export function cleanTab(file: ProjectPreviewFile, { path, fixed, mode, attachment }: TabPlace): OpenFileTab {
  const edits = { buffer: file.text, dirty: false, conflict: false, refreshError: false }
  return { ...file, ...edits, path, fixed, mode, attachment }
}

export function withOpenedTab(tabs: OpenFileTab[], opened: OpenFileTab): OpenFileTab[] {
  const kept = tabs.filter(tab => tab.dirty || (tab.fixed && tab.path !== opened.path))
  // Recovered edits may have arrived while the file was being read.
  return kept.some(tab => tab.path === opened.path) ? kept : [...kept, opened]
}

/** The tab of a deleted file may still hold the new name. It gives way, unless edits would go with it. */
export function withRenamedTabs(tabs: OpenFileTab[], from: string, to: string): OpenFileTab[] {
  const arrived = new Set<string>()
  const renamed = tabs.map(tab => {
    const path = renamedPath(tab.path, from, to)
    if (path === tab.path || tabs.some(other => other.path === path && other.dirty)) return tab
    arrived.add(path)
    // The name decides how a file is read, and a sequence's grant holds for its old path only. The next check reads it
    // again, and tells a conflict from a check that found the old name gone.
    return { ...tab, path, name: nameOf(path), diskStamp: '', sequence: undefined, conflict: false }
  })
  return renamed.filter(tab => !(tabs.includes(tab) && arrived.has(tab.path)))
}

/** An HTML file of the project, which has a preview and a source. */
export function isProjectPage({ attachment, kind, path }: OpenFileTab): boolean {
  return !attachment && kind !== 'binary' && isHtmlPath(path)
}
