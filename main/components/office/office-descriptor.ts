/*
 * Defines what a descriptor of the Office component must contain, and derives from it where the
 * archive is fetched and where the build is installed. A descriptor is accepted only if its shape,
 * its system, its entry program and its address all agree with what is computed here from the
 * trusted target and host. Any mismatch ends in the same configuration error.
 */
import * as v from 'valibot'
import { DesktopError } from '../../../common/errors/index.ts'
import { integerFrom } from '../../../lib/pure/integer-from.ts'
import { isSupported, sha256Pattern, type Target, type Trust, targetName } from '../target.ts'

/**
 * The version becomes part of an address and of a folder name, so it starts with a digit, has at
 * most 64 characters and can't contain a slash: "7.4.7" passes, "../7" doesn't.
 */
const version = v.pipe(v.string(), v.regex(/^\d[A-Za-z0-9.-]{0,63}$/))
const digest = v.pipe(v.string(), v.regex(sha256Pattern))
const size = integerFrom(1)

const descriptorSchema = v.object({
  schema: v.literal(1),
  id: v.literal('office-preview'),
  version,
  libreOfficeVersion: version,
  platform: v.string(),
  arch: v.string(),
  bytes: size,
  installedBytes: size,
  sha256: digest,
  executable: v.string(),
  executableSha256: digest,
  url: v.string(),
})

export type OfficeComponentDescriptor = v.InferOutput<typeof descriptorSchema>

export const invalidOfficeDescriptor = 'Office 组件配置无效，请更新应用。'

export function officeComponentBaseUrl(downloadHost: string): string {
  return `${downloadHost}/updates/vrd/components/office-preview/`
}

export function officeLayout({ platform }: Pick<Target, 'platform'>) {
  if (platform === 'darwin')
    return { topFolder: 'LibreOffice.app', executable: 'LibreOffice.app/Contents/MacOS/soffice' }
  return { topFolder: 'LibreOffice', executable: `LibreOffice/program/soffice${platform === 'win32' ? '.com' : ''}` }
}

export function checkOfficeDescriptor(descriptor: unknown, trust: Omit<Trust, 'keys'>): OfficeComponentDescriptor {
  // The check only narrows the type. What is returned is the very object that was passed in,
  // including fields that the schema doesn't name.
  if (v.is(descriptorSchema, descriptor) && isSupported(trust)) {
    const { version, platform, arch, executable, sha256, url } = descriptor
    const expectedUrl = `${officeComponentBaseUrl(trust.downloadHost)}${version}/${targetName(trust)}/${sha256}.tar.gz`
    const isForThisSystem = platform === trust.platform && arch === trust.arch
    if (isForThisSystem && executable === officeLayout(trust).executable && url === expectedUrl) return descriptor
  }
  throw new DesktopError('OFFICE_CONFIG', invalidOfficeDescriptor)
}

/** From the component's root. Windows gets the short form, since its paths have a limit. */
export function installationFolderOf(descriptor: OfficeComponentDescriptor): string {
  // The digest is in both forms, so two builds of the same version never share a folder.
  const { platform, version, sha256 } = descriptor
  return platform === 'win32' ? sha256 : `versions/${version}-${targetName(descriptor)}-${sha256}`
}
