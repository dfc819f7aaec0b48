export interface McpConfigView {
  /** The local server is set, as is `configured`. */
  enabled: boolean
  configured: boolean
  python: string | null
  repository: string | null
  cloudEnabled: boolean
}

export interface McpConfigUpdate {
  enabled: boolean
  python?: string | null
  repository?: string | null
}
