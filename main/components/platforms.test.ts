/*
 * Runs the platform-dependent helpers for macOS, Windows and Linux on whatever system hosts the
 * tests, because platform is passed as an argument. The descriptor tests start from a valid
 * descriptor and then spoil it field by field. The others compare built commands, captured
 * variables and quoted names with exact expected values.
 */
import { describe, expect, test } from 'vitest'
import { checkBlenderDescriptor } from './blender/blender-descriptor.ts'
import { conversionCommand, signatureCommand, versionCommand } from './office/office-commands.ts'
import { checkOfficeDescriptor, installationFolderOf } from './office/office-descriptor.ts'
import { activationCommand, changedVariables } from './science/activation.ts'
import { quoteRFolders } from './science/science-tools.ts'
import { sessionVariables } from './science/session-variables.ts'

/**
 * The last Blender case replaces 'downloads' in this host, so the word must stay here or that case
 * would test an unchanged address.
 */
const downloadHost = 'https://downloads.example'
/**
 * 64 hexadecimal digits, the length of a SHA-256 digest.
 */
const sha256 = 'a'.repeat(64)

// A row gives platform, architecture, executable, expected installation folder and the end of
// Blender's installer name. On Windows the folder is the bare digest; the other two also carry the
// version, platform and architecture.
describe.each([
  [
    'darwin',
    'arm64',
    'LibreOffice.app/Contents/MacOS/soffice',
    `versions/1.0.0-darwin-arm64-${sha256}`,
    'macos-arm64.dmg',
  ],
  ['win32', 'x64', 'LibreOffice/program/soffice.com', sha256, 'windows-x64.msi'],
  ['linux', 'x64', 'LibreOffice/program/soffice', `versions/1.0.0-linux-x64-${sha256}`, 'linux-x64.deb'],
])('on %s', (platform, arch, executable, folder, installer) => {
  const system = { platform, arch, downloadHost }
  const common = { schema: 1, platform, arch, bytes: 1, sha256 }

  test('the Office descriptor is bound to its system and its address', () => {
    const url = `${downloadHost}/updates/vrd/components/office-preview/1.0.0/${platform}-${arch}/${sha256}.tar.gz`
    // Only the first version appears in the address and in the folder name; LibreOffice's own is
    // in neither.
    const versions = { version: '1.0.0', libreOfficeVersion: '26.2.6' }
    const descriptor = {
      ...common,
      ...versions,
      id: 'office-preview',
      installedBytes: 1,
      executable,
      executableSha256: sha256,
      url,
    }
    expect(installationFolderOf(checkOfficeDescriptor(descriptor, system))).toBe(folder)
    // Each case alters one field of the descriptor that has just passed. A single '?' after the
    // address is enough for refusal, so a check by prefix would not do.
    for (const wrong of [
      { arch: 'ia32' },
      { executable: '../sh' },
      { url: `${url}?` },
      { version: '../1' },
      { bytes: 0 },
    ]) {
      expect(() => checkOfficeDescriptor({ ...descriptor, ...wrong }, system)).toThrow('配置无效')
    }
  })

  test("so is Blender's", () => {
    const url = `${downloadHost}/release/Blender5.2/blender-5.2.1-${installer}`
    // The format is the installer's file extension: 'macos-arm64.dmg' gives 'dmg'.
    const descriptor = { ...common, id: 'blender', version: '5.2.1', format: installer.slice(-3), url }
    expect(checkBlenderDescriptor(descriptor, system)).toEqual(descriptor)
    // Version 5.2.2 is well formed but the address still says 5.2.1, so this case proves that the
    // two must agree.
    for (const wrong of [{ format: 'exe' }, { version: '5.2.2' }, { url: url.replace('downloads', 'evil') }]) {
      expect(() => checkBlenderDescriptor({ ...descriptor, ...wrong }, system)).toThrow('配置无效')
    }
  })
})

test('macOS checks the signature and converts offline, and Windows runs the program as it is', () => {
  const conversion = { program: 'soffice', folder: 'work', profileUrl: 'file:///p', document: 'work/document.doc' }
  // The Windows result serves twice: it is checked in full here and is then expected, unchanged,
  // inside the sandboxed macOS command.
  const [program, args] = conversionCommand('win32', conversion)
  expect(program).toBe('soffice')
  expect(args.join(' ')).toBe(
    '-env:UserInstallation=file:///p --headless --norestore --nodefault --nolockcheck --convert-to pdf --outdir work work/document.doc',
  )
  // A dot doesn't match a line break, so both denials must stand on one line of the profile,
  // outbound first.
  const profile = expect.stringMatching(/deny network-outbound.*deny network-inbound/)
  expect(conversionCommand('darwin', conversion)).toEqual(['/usr/bin/sandbox-exec', ['-p', profile, program, ...args]])
  // Flattening joins the program and its arguments into one list. The result may be undefined,
  // hence the optional call.
  expect(signatureCommand('darwin', '/a')?.flat().join(' ')).toBe(
    '/usr/bin/codesign --verify --deep --strict /a/LibreOffice.app',
  )
  expect(versionCommand('win32', 'soffice')[1]).toEqual(['--headless', '--version'])
})

// Windows reports its variables as JSON, Linux as entries that each end in a NUL, which lets a
// value contain line breaks.
test.each([
  ['win32', JSON.stringify({ SAME: '1', NEW: 'a=b\nc', USERPROFILE: 'x', VRD_MODEL_API_KEY: 'secret' })],
  ['linux', 'SAME=1\0NEW=a=b\nc\0PWD=/x\0VRD_MODEL_API_KEY=secret\0'],
])('on %s only what the activation changed is kept', (platform, output) => {
  // SAME has its earlier value and is dropped. NEW is split at its first '=' only, so 'a=b\nc'
  // survives whole. USERPROFILE, PWD and the API key are left out although they too are new.
  expect(changedVariables(output, platform, { SAME: '1' })).toEqual({ NEW: 'a=b\nc' })
})

test('a quote in a folder name stays a part of the name', () => {
  // PowerShell writes a quote inside single quotes as two quotes.
  expect(activationCommand("/O'Brien", 'win32')[1].at(-1)).toContain(". '/O''Brien/activate.ps1'")
  // A POSIX shell can't escape inside single quotes, so the text is closed, given an escaped quote
  // and reopened. The line with $X stays unquoted, or the shell would no longer expand it.
  expect(quoteRFolders("R_HOME_DIR=/O'Brien/a b\nR_DOC_DIR=$X\n")).toBe("R_HOME_DIR='/O'\\''Brien/a b'\nR_DOC_DIR=$X\n")
})

test('on Windows the environment has four program folders', () => {
  const places = { platform: 'win32', version: '1', prefix: 'C:\\env', temporary: 'C:\\t', startup: 'C:\\s' }
  // The environment's own folders come before the captured PATH so that its programs are found
  // first. The captured TMP gives way to the temporary folder from places.
  expect(sessionVariables(places, { PATH: 'C:\\captured', TMP: 'replaced' }, 'C:\\own')).toMatchObject({
    PATH: 'C:\\env;C:\\env\\Library\\bin;C:\\env\\Scripts;C:\\env\\bin;C:\\captured',
    SSL_CERT_FILE: 'C:\\env\\Library\\ssl\\cacert.pem',
    TMP: 'C:\\t',
  })
})
