/*
 * Connects project file actions to the shell, the session manager and the account, and answers
 * their channel. A payload is reduced to its fields, then goes either to session recovery or to
 * `ProjectFiles`. Reads pass through an observer on the way.
 */
import { join } from 'node:path'
import type { DeclaredAnswerOf } from '../../common/bridge/index.ts'
import { standardError } from '../../common/errors/index.ts'
import type { EditRecoveryDocuments } from '../../common/files/index.ts'
import { fieldsOf } from '../../lib/pure/records.ts'
import type { AccountClient } from '../account/index.ts'
import type { DesktopCore } from '../core/index.ts'
import type { ProjectFileRequest } from './actions/file-actions.ts'
import { observeRead } from './observe-read.ts'
import type { ConvertOffice } from './office-format.ts'
import { ProjectFiles, type ProjectFilesDependencies } from './project-files.ts'
import type { SequencePreviewHost } from './sequences/sequence-preview-host.ts'

interface StartDependencies extends Pick<DesktopCore, 'shell' | 'paths' | 'registerHandler'> {
  account: AccountClient
  sequencePreviews: SequencePreviewHost
  convertOfficeForAccount: ConvertOffice
  sessionManager: {
    project: ProjectFilesDependencies['readProject']
    recovery(projectId: unknown, documents: unknown): Promise<EditRecoveryDocuments>
  }
}

export function startProjectFiles(dependencies: StartDependencies) {
  const { shell, paths, account, sessionManager, sequencePreviews, registerHandler } = dependencies
  const projectFiles = new ProjectFiles({
    readProject: projectId => sessionManager.project(projectId),
    // Looked up at each call, so a revision that changes after the start is seen.
    generation: () => account.state().revision,
    sortWorkerPath: join(paths.code, 'workers/sort-folder.js'),
    previewSequence: sequencePreviews.grant,
    office: dependencies.convertOfficeForAccount,
    reveal: path => shell.system.showInFolder(path),
    external: path => shell.system.openPath(path),
    // The dialog may stay open for long, so `check` runs after the answer and right before the
    // move. If the user declines or `check` rejects, nothing is moved.
    async trash(path, check) {
      await confirmTrash(shell, path)
      await check()
      await shell.system.moveToTrash(path)
    },
  })

  function serve(fields: Record<string, unknown>): Promise<unknown> {
    if (fields.kind === 'recovery') return sessionManager.recovery(fields.projectId, fields.documents)
    // Each action checks the fields that it uses.
    const act = () => projectFiles.action(fields as ProjectFileRequest)
    // The observer gets `act` uncalled and so controls when the read starts. `String` turns a
    // missing path into the text `undefined`.
    return fields.kind === 'read' ? observeRead(String(fields.path), act) : act()
  }
  registerHandler(
    'vrd:file-action',
    payload => serve(fieldsOf(payload)) as Promise<DeclaredAnswerOf<'vrd:file-action'>>,
  )
  return { projectFiles }
}

async function confirmTrash({ dialogs }: DesktopCore['shell'], path: string): Promise<void> {
  const buttons = ['取消', '移到废纸篓']
  const pressed = await dialogs.showMessageBox({ type: 'warning', message: '移到系统废纸篓？', detail: path, buttons })
  // The number is an index into `buttons`: 1 is the move, and any other answer counts as
  // cancelling.
  if (pressed !== 1) throw standardError('CANCELLED')
}
