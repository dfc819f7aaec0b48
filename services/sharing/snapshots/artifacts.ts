import { createReadStream, existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { mediaTypeOf } from '../../collaboration/files/file-kinds.ts'
import type { UploadedFile } from '../../http/body.ts'
import { mib } from '../../http/request.ts'
import { newId, sha256 } from '../../store/tokens.ts'
import type { Artifact } from './content.ts'

/** The bytes of snapshots, each under its digest. Who may read them is for a snapshot's deliveries to say. */
export class Artifacts {
  private readonly folder: string

  constructor(dataFolder: string) {
    this.folder = join(dataFolder, 'shares')
    mkdirSync(this.folder, { recursive: true, mode: 0o700 })
  }

  store(file: UploadedFile, digest = sha256(file.bytes)): Artifact {
    const path = join(this.folder, digest)
    if (!existsSync(path)) {
      // It gets its name only when it is whole, so one that is there after a kill can be trusted.
      writeFileSync(`${path}.partial`, file.bytes, { mode: 0o600 })
      renameSync(`${path}.partial`, path)
    }
    return {
      artifact_id: newId('artifact'),
      file_name: file.name,
      mime_type: mediaTypeOf(file),
      size_bytes: file.bytes.length,
      content_sha256: digest,
    }
  }

  read({ file_name, mime_type, content_sha256 }: Artifact): UploadedFile {
    return { name: file_name, type: mime_type, bytes: readFileSync(join(this.folder, content_sha256)) }
  }

  async *stream({ content_sha256 }: Artifact): AsyncIterable<Buffer> {
    yield* createReadStream(join(this.folder, content_sha256), { highWaterMark: mib })
  }
}
