/** A failure that the window showed, for the diagnostics queue. Sending the same `id` again counts once. */
export interface ErrorReport {
  id: string
  message: string
  errorCode?: string
  module?: string
  stage?: string
  conversationId?: string
  turnId?: string
}

export interface ErrorReportReceipt {
  id: string
  status: 'sent' | 'queued' | 'rejected' | 'disabled'
}

export const longestErrorReportMessage = 65_536
