export type ModelProtocol = 'responses' | 'chat-completions'

/** A model endpoint of the user's own. Its key never leaves the main process. */
export interface EnterpriseModelProfileView {
  id: string
  endpoint: string
  model: string
  protocol: ModelProtocol
  keyConfigured: boolean
}

export interface EnterpriseModelView {
  revision: number
  profiles: EnterpriseModelProfileView[]
  defaultId: string | null
  /** There is a default profile. The fields that follow are its own, or empty. */
  configured: boolean
  endpoint: string
  model: string
  keyConfigured: boolean
}

export interface EnterpriseModelInput {
  /** Absent for a new profile. */
  id?: string
  /** Of the view that the window last read. */
  revision: number
  endpoint: string
  protocol?: ModelProtocol
  model: string
  /** Absent to keep the stored key. */
  apiKey?: string
}

export type EnterpriseModelRequest =
  | { kind: 'read' }
  | { kind: 'test'; value: EnterpriseModelInput }
  | { kind: 'save'; value: EnterpriseModelInput }
  | { kind: 'remove'; id: string; revision: number }
  | { kind: 'default'; id: string; revision: number }
