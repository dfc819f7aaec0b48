/*
 * Replaces the list of project files linked to a session. The caller names the revision it last
 * saw, so a change based on an outdated list is refused, and the new list is stored only after
 * each path has been checked on disk.
 */
import { lstat } from 'node:fs/promises'
import { DesktopError, invalidInput } from '../../../common/errors/index.ts'
import { isProjectArchived, isRelativePathList } from '../../../common/projects/index.ts'
import { isIntegerBetween } from '../../../lib/pure/records.ts'
import { ProjectFiles, withEntry } from '../../files/index.ts'
import { scopedSession } from '../lists/scoped-session.ts'
import type { Commands } from './kind-handlers.ts'

export const topicKinds = {
  async topicFiles(context, { id, projectId, expectedRevision, paths }) {
    const { data } = context
    const fence = context.fence()
    await scopedSession(context, id, projectId, false)
    if (!isIntegerBetween(expectedRevision, 0) || !isRelativePathList(paths)) {
      throw invalidInput('请选择最多 100 个不同的项目文件。')
    }
    // A session without links counts as revision 0, so its first list must expect 0 and is stored
    // as revision 1. A second request that still expects 0 then gets the conflict.
    if (expectedRevision !== (data.topicFiles?.[id]?.revision ?? 0)) {
      throw new DesktopError('TOPIC_FILES_CONFLICT', '会话关联已更新，请刷新后重试。')
    }
    const project = context.readProject(projectId)
    if (isProjectArchived(project)) throw new DesktopError('PROJECT_ARCHIVED', '请先恢复项目。')

    const files = new ProjectFiles({ readProject: () => project })
    for (const path of paths) {
      // `lstat` describes a link itself, not what it points to, so a symbolic link at this place
      // isn't a regular file and is refused, as folders are.
      const status = await fence.after(files.path(projectId, path).then(entry => withEntry(entry, at => lstat(at))))
      if (!status.isFile()) throw invalidInput('关联项必须是项目内的普通文件。')
    }
    // The paths are copied, so the stored record doesn't share the request's array.
    data.topicFiles = { ...data.topicFiles, [id]: { revision: expectedRevision + 1, paths: [...paths] } }
    context.events.emit('change')
  },
} satisfies Commands
