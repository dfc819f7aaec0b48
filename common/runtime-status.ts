/** Whether the agent runtime beside the application is the one that was shipped. No agent work starts unless it is. */
export interface RuntimeStatus {
  available: boolean
  verified: boolean
  message: string
  // From the runtime's manifest, and only when it is verified.
  version?: string
  runtimeVersion?: string
  protocolVersion?: string
  runtimeCommit?: string
  buildId?: string
  sourceCommit?: string
}

export const initialRuntimeStatus: RuntimeStatus = Object.freeze({
  available: false,
  verified: false,
  message: '正在核对运行时…',
})

export interface ThirdPartyNotice {
  id: string
  title: string
  text: string
}
