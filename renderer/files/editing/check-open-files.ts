import type { DocumentStore } from '../documents/document-store.ts'
import type { OpenFileTab } from '../documents/open-tab.ts'
import type { FileAccess } from '../file-access.ts'

/** Brings clean tabs up to what is on disk, and marks those whose file changed under unsaved edits. */
export async function checkOpenFiles(access: FileAccess, documents: DocumentStore): Promise<void> {
  for (const tab of documents.state.tabs) {
    if (!tab.attachment && !access.ended) await checkTab(tab, access, documents)
  }
}

async function checkTab(seen: OpenFileTab, access: FileAccess, documents: DocumentStore): Promise<void> {
  const { path } = seen

  /** A save or a reload in the meantime wins over what this check has found. */
  function unchangedTab(): OpenFileTab | undefined {
    const tab = documents.findTab(path)
    return tab?.version === seen.version && tab.diskStamp === seen.diskStamp ? tab : undefined
  }

  function mark(flag: 'conflict' | 'refreshError', value: boolean): void {
    if (unchangedTab()?.[flag] === !value) documents.changeTab(path, { [flag]: value })
  }

  try {
    const { diskStamp } = await access.requestFileAction('stat', { path })
    if (diskStamp === seen.diskStamp) {
      // The file may be back as it was, for instance with its drive.
      mark('conflict', false)
      return mark('refreshError', false)
    }
    if (seen.conflict && unchangedTab()?.dirty !== false) return
    // A renamed file has no stamp yet, and a sync may change no more than the time, so the content has to tell.
    const file = await access.requestFileAction('read', { path })
    const tab = unchangedTab()
    if (tab?.dirty === false) documents.replaceContent(path, file)
    else if (tab?.version === file.version) documents.changeTab(path, { diskStamp: file.diskStamp })
    else mark('conflict', true)
  } catch {
    mark(unchangedTab()?.dirty ? 'conflict' : 'refreshError', true)
  }
}
