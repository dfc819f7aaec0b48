interface AccountFacts {
  environment: string
  localDevelopment?: boolean
  /** The enterprise edition, which has no account at all. */
  localOnly?: true
  /** The last failure was the connection's, and the session is kept for another try. */
  connectionRetryable?: true
  /** The password was accepted, and the sign-in can be finished without asking for it again. */
  pendingAuthentication?: true
  message?: string
  nickname?: string
}

export interface SettledAccountState extends AccountFacts {
  status: 'signed-in' | 'signed-out' | 'recovery-needed'
  /** Grows with every change of account. Whatever was begun under an older one is refused. */
  revision: number
}

/** Only the snapshot shows this, while the saved session is being restored. */
interface RestoringAccountState extends AccountFacts {
  status: 'restoring'
  revision?: undefined
}

export type AccountState = SettledAccountState | RestoringAccountState

export type RecoverAccountRequest = 'retry' | 'pause'

export interface LogoutRequest {
  clearBrowserData?: boolean
}
