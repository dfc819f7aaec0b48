/** What differs between the components that are downloaded whole. */
export interface ComponentWording {
  /** Every error code begins with it. */
  prefix: 'OFFICE' | 'BLENDER'
  name: string
  /** The code of a failure that has no other. */
  generalCode: string
  unavailable: string
  busy: string
  underMaintenance: string
  checking: string
  downloading: string
  retrying(attempt: number): string
  refused: string
  tooLong: string
  wrongDigest: string
  triedThrice: string
  interrupted: string
  notWritable: string
  stopped: string
  failed: string
}
