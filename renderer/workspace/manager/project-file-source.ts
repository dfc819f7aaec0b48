/*
 * Gives the file browser one way to list folders and read files, whether they lie on this desktop
 * or on a cloud computer. Both makers return the same pair of methods, which ProjectFilesStore
 * calls without knowing which kind it holds.
 */
import type { DesktopApi } from '../../../common/bridge/index.ts'
import type { ProjectFileListPage } from '../../../common/files/index.ts'
import { askDesktop, DesktopRequestError, valueOrThrow } from '../../base/index.ts'
import { type CloudSessionTarget, cloudErrorText, pollCloudQuery } from '../../remote/index.ts'

export type Listing = Pick<ProjectFileListPage, 'entries' | 'nextOffset'>

/** Both reject with the words to show. */
export interface ProjectFileSource {
  /**
   * An offset of 0 asks for the first page; later pages pass the nextOffset of the page before,
   * until that is null.
   */
  list(path: string, offset: number, signal: AbortSignal): Promise<Listing>
  /**
   * A missing or null text makes the store show a hint in place of the contents.
   */
  read(path: string, signal: AbortSignal): Promise<{ text?: string | null }>
}

export const readFailure = '文件读取失败'

export function localFiles(desktop: DesktopApi, projectId: string): ProjectFileSource {
  return {
    // The signal is not taken here: an abort does not reach a desktop request that has been sent.
    list: (path, offset) =>
      askDesktop(() => desktop.fileAction({ kind: 'list', projectId, path, offset }), readFailure).then(valueOrThrow),
    read: path =>
      askDesktop(() => desktop.fileAction({ kind: 'read', projectId, path }), readFailure).then(valueOrThrow),
  }
}

export function cloudFiles(revision: number, target: CloudSessionTarget): ProjectFileSource {
  // Rejects again, so the call still fails; only a DesktopRequestError gets new words.
  const reword = (failure: unknown) =>
    Promise.reject(failure instanceof DesktopRequestError ? new Error(cloudErrorText(failure)) : failure)
  return {
    list: (path, offset, signal) =>
      pollCloudQuery<Listing>(revision, target, { kind: 'files.list', path, offset }, signal).catch(reword),
    async read(path, signal) {
      const query = { kind: 'files.read', path } as const
      const file = await pollCloudQuery<{ kind?: string; text?: string }>(revision, target, query, signal).catch(reword)
      // Without a text, a binary file ends in the store's hint.
      return file.kind === 'binary' ? {} : file
    },
  }
}
