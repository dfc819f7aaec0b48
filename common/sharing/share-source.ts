export type ShareSourceKind = 'agent_transcript' | 'collaboration_messages' | 'library_objects' | 'local_files'

/** A revision changes whenever the thing does, so a draft can tell that it no longer means what the user saw. */
export interface Revised {
  id: string
  revision: string
}

export type SharePart = Revised &
  (
    | { kind: 'text'; text: string }
    | { kind: 'image'; name: string; dataURL?: string; unavailable?: string }
    | { kind: 'file'; name: string; bytes: number }
    | { kind: 'folder'; name: string; fileCount: number; bytes: number }
    | { kind: 'literature'; title: string; authors: string[]; year?: number; fullText: boolean }
    | { kind: 'record'; title: string; count: number }
  )

export interface ShareCandidate extends Revised {
  order: number
  author: string
  time?: string
  relativePath?: string
  /** Only the whole candidate can be chosen. */
  atomic?: boolean
  /** Why it can't be chosen. */
  unavailable?: string
  parts: SharePart[]
}

/** The final messages of one turn. */
export interface AnswerSelection {
  turnId: string
  itemIds: string[]
}

export interface SourceContext {
  conversation_title: string
  project_name?: string
}

/** All that the user can choose from in one share dialog. */
export interface ShareSource extends Revised {
  kind: ShareSourceKind
  title: string
  candidates: ShareCandidate[]
  agentContext?: SourceContext
  answerSelection?: AnswerSelection
  scopeNotice?: string
  singleFileAttachment?: boolean
}
