/*
 * Lets the model see a picture file. The path is resolved, checked against the sandbox and the
 * size limit and read, then the bytes must prove to be in a supported format. Only after that does
 * the client get an item and the model the picture, so a refusal leaves no trace in the
 * conversation view.
 */
import { realpath, stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import * as v from 'valibot'
import { withPinnedEntry } from '../../lib/files/pinned-folder.ts'
import { readFileBounded } from '../../lib/files/read-bounded.ts'
import { MiB } from '../../lib/pure/sizes.ts'
import { unlessMissing } from '../../lib/system-error.ts'
import { type Confinement, refuseHidden } from '../sandbox/confinement.ts'
import type { Sandbox } from '../sandbox/sandbox.ts'
import { readArguments } from './arguments.ts'
import type { Tool, ToolContext, ToolOutput } from './tool.ts'

/** The client keeps no larger picture, so the user would see none. */
const limitBytes = 20 * MiB
const formats = ['png', 'jpeg', 'gif', 'webp']

const schema = v.object({ path: v.pipe(v.string(), v.nonEmpty()), show: v.nullish(v.boolean(), true) })

const definition = {
  name: 'view_image',
  description:
    'Lets you see a PNG, JPEG, GIF or WebP file. Look at each figure you make before you report it. ' +
    'Convert other formats (PDF, SVG, TIFF) to PNG first.',
  parameters: {
    type: 'object',
    properties: {
      path: { type: 'string', description: 'Relative to the project folder, or absolute.' },
      show: {
        type: 'boolean',
        description: 'Whether the user sees it in the conversation as well (default true). False for your own checks.',
      },
    },
    required: ['path'],
    additionalProperties: false,
  },
}

export function viewImageTool(sandbox: Sandbox): Tool {
  return { ...definition, run: (input, context) => viewImage(input, sandbox, context) }
}

async function viewImage(input: unknown, sandbox: Sandbox, context: ToolContext): Promise<ToolOutput> {
  const call = readArguments(schema, input)
  // An absolute path replaces the working folder, and a relative one is joined to it.
  const path = resolve(context.thread.cwd, call.path)
  const bytes = await readImageFile(path, await sandbox.confinementOf(context))
  // Loaded at the first call, so a process that views no picture doesn't pay for it.
  const { default: sharp } = await import('sharp')
  const metadata = await sharp(bytes)
    .metadata()
    .catch(() => undefined)
  // The format is read from the bytes, so the file's extension doesn't matter. Bytes that can't be
  // parsed have no metadata and end here too.
  if (!metadata || !formats.includes(metadata.format)) {
    throw new Error(`${path} is not a PNG, JPEG, GIF or WebP picture that can be read.`)
  }
  context.startItem('imageView', { path, show: call.show }).complete('completed')
  return {
    text: `${path}, ${metadata.width} × ${metadata.height} pixels`,
    images: [`data:image/${metadata.format};base64,${bytes.toString('base64')}`],
  }
}

async function readImageFile(path: string, confinement: Confinement | undefined): Promise<Buffer> {
  // Links are followed first, so the check judges the real target. A missing file is checked under
  // the path as given.
  const realPath = (await unlessMissing(realpath(path))) ?? path
  refuseHidden(confinement, realPath)
  const status = await unlessMissing(stat(realPath))
  if (!status?.isFile()) throw new Error(`There is no file ${path}.`)
  if (status.size > limitBytes) throw new Error(`${path} is larger than ${limitBytes / MiB} MiB. Make a smaller copy.`)
  // The limit applies to the read as well, since the file can grow after `stat`.
  return withPinnedEntry(realPath, pinned => readFileBounded(pinned, limitBytes))
}
