import type { ErrorCode } from '../errors/index.ts'
import type { BusinessMethod } from './business-request.ts'

export type TlsMode = 'default' | 'tls12'

export interface ConnectionAttempt {
  at: string
  mode: TlsMode
  result: 'connected' | 'failed'
  code?: string
  protocol?: string
}

export interface TransportDiagnostics {
  node: string
  openssl: string
  platform: string
  generation: number
  mode: TlsMode
  connections: ConnectionAttempt[]
}

export type AuthRouteKind = 'profile' | 'login' | 'register' | 'sms' | 'reset' | 'legal'
export type AuthStage = 'auth_submit' | 'auth_response_read' | 'profile_fetch' | 'credential_store'

/** One stage of an account request. Users copy these out, so they hold no phone number, password or token. */
export interface AuthDiagnosticEvent {
  requestId: string
  stage: AuthStage
  route: AuthRouteKind | 'credential'
  durationMs: number
  /** `OK` or the error code. */
  category: string
  httpStatus?: number
  version: string
  environment: string
  network?: TransportDiagnostics
}

/** One business request that has ended. */
export interface BusinessRequestEvent {
  requestId: string
  serviceRequestId?: string
  retryCount: number
  visible?: boolean
  online?: boolean
  /** The path with its ids taken out. */
  endpoint: string
  method: BusinessMethod
  elapsedMs: number
  code: ErrorCode
  status?: number
  accountChanged: boolean
}
