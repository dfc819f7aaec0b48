/*
 * Decides whether a descriptor may be used to fetch Blender's installer for this computer. It
 * checks the form first, then the system, then the address, and answers each failure with the same
 * BLENDER_CONFIG error.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { isSupported, sha256Pattern, type Trust } from '../target.ts'

const descriptorSchema = v.object({
  schema: v.literal(1),
  id: v.literal('blender'),
  version: v.pipe(v.string(), v.regex(/^\d[A-Za-z0-9.]{0,31}$/)),
  platform: v.picklist(['darwin', 'win32', 'linux']),
  arch: v.string(),
  format: v.string(),
  bytes: integerFrom(1),
  sha256: v.pipe(v.string(), v.regex(sha256Pattern)),
  url: v.string(),
})

export type BlenderDescriptor = v.InferOutput<typeof descriptorSchema>

const systems = {
  darwin: { name: 'macos', format: 'dmg' },
  win32: { name: 'windows', format: 'msi' },
  linux: { name: 'linux', format: 'deb' },
}

export const invalidBlenderDescriptor = 'Blender 安装包配置无效，请更新应用。'

export const blenderDownloadBaseUrl = (downloadHost: string): string => `${downloadHost}/release/`

/**
 * Version 3.4.1 for linux and x64 gives blender-3.4.1-linux-x64.deb. The installer is also stored
 * under this name, and arch and format are free text in the schema, so use it on disk only with a
 * checked descriptor.
 */
export function installerFileName({ version, platform, arch, format }: BlenderDescriptor): string {
  return `blender-${version}-${systems[platform].name}-${arch}.${format}`
}

export function checkBlenderDescriptor(descriptor: unknown, trust: Omit<Trust, 'keys'>): BlenderDescriptor {
  // This only tests, so the caller gets back the very object it passed in, along with any extra
  // fields.
  if (v.is(descriptorSchema, descriptor) && isSupported(trust)) {
    const { platform, arch, format, url } = descriptor
    const isForThisSystem = platform === trust.platform && arch === trust.arch && format === systems[platform].format
    // The base goes on with /release/ right after the host, so a longer host name with the same
    // beginning doesn't match.
    const isOnHost = url.startsWith(blenderDownloadBaseUrl(trust.downloadHost))
    if (isForThisSystem && isOnHost && url.endsWith(`/${installerFileName(descriptor)}`)) return descriptor
  }
  throw new DesktopError('BLENDER_CONFIG', invalidBlenderDescriptor)
}
