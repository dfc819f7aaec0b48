/*
 * Brings one finished artifact of a linked job into a folder of the local workspace. The bytes go
 * to a temporary file while they are hashed and counted, and only a complete file gets its final
 * name, by a hard link. The download is then recorded on the tracked job, and the temporary name
 * is removed whether or not this worked.
 */
import { createHash } from 'node:crypto'
import { link, open, realpath, rm } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import type { SandboxArtifact, SandboxDownload } from '../../../../common/components/index.ts'
import { DesktopError } from '../../../../common/errors/index.ts'
import { newId } from '../../../../lib/pure/clock.ts'
import { hasErrorCode } from '../../../../lib/system-error.ts'
import { readLinkedJob } from './job-tools.ts'
import { resolveProjectOutputFolder } from './output-folder.ts'
import { invalidPath, realWorkspaceOf, type ToolCall } from './tool-call.ts'

/**
 * The plain name comes first, then 1- to 100-, which makes 101 tries.
 */
const mostNumberedCopies = 100

interface DownloadArguments {
  jobId: string
  artifactId: string
  directory?: string
}

export async function downloadArtifact(call: ToolCall, args: DownloadArguments): Promise<SandboxDownload> {
  const { jobId, artifactId, directory = `outputs/sandbox/${jobId}` } = args
  const { tracked, address } = await readLinkedJob(call, jobId)
  const { artifacts } = await call.after(call.jobs.query({ kind: 'detail', ...address }))
  const artifact = artifacts.find(({ id }) => id === artifactId)
  if (!artifact?.ready) throw new DesktopError('SANDBOX_ARTIFACT', '产物不存在或尚未就绪。')
  const workspace = await realWorkspaceOf(call)
  const folder = await resolveProjectOutputFolder(workspace, directory)
  const { name } = artifact
  // The name comes from the service and becomes part of a local path. Empty, '.', '..' and names
  // with a slash, backslash or NUL are refused.
  if (/^\.{0,2}$|[/\\\0]/.test(name) || basename(name) !== name) throw invalidPath('产物名称不安全。')

  // Placed in the target folder because a hard link can't cross file systems.
  const temporary = join(folder, `.vrd-${newId()}`)
  try {
    const content = await call.after(receive(call, jobId, artifact, temporary))
    // The download may take long, and the folder could meanwhile have been replaced by a link to
    // somewhere else.
    if ((await realpath(folder)) !== folder) throw invalidPath('输出目录在下载期间已变化。')
    const download = { path: relative(workspace, await publish(temporary, folder, name)), ...content }
    tracked.files = [...(tracked.files ?? []), download]
    await call.save()
    return download
  } finally {
    // After publishing, this drops only the second name; the content stays under the final one.
    await rm(temporary, { force: true })
  }
}

async function receive({ requests, check }: ToolCall, jobId: string, artifact: SandboxArtifact, path: string) {
  // 'wx' fails if the path exists, and only the owner may read or write the file.
  const file = await open(path, 'wx', 0o600)
  try {
    const hash = createHash('sha256')
    const consume = (chunk: Uint8Array) => {
      hash.update(chunk)
      // On an open handle this writes from the current position, so chunks follow one another.
      return file.writeFile(chunk)
    }
    const size = await requests.sandboxDownload(jobId, artifact.id, consume, check)
    // A listed size of 0 skips the comparison.
    if (artifact.size !== 0 && artifact.size !== size)
      throw new DesktopError('SANDBOX_DOWNLOAD', '产物大小与目录不一致。')
    // Flushed before the caller can link the file to its final name.
    await file.sync()
    return { size, sha256: hash.digest('hex') }
  } finally {
    await file.close()
  }
}

/** A link, unlike a rename, never replaces a file. */
async function publish(temporary: string, folder: string, name: string): Promise<string> {
  for (let copy = 0; ; copy++) {
    const path = join(folder, copy === 0 ? name : `${copy}-${name}`)
    try {
      await link(temporary, path)
      return path
    } catch (error) {
      // A taken name leads to the next number: hits.txt, 1-hits.txt, 2-hits.txt. Other errors end
      // the search at once.
      if (!hasErrorCode(error, 'EEXIST') || copy === mostNumberedCopies) throw error
    }
  }
}
