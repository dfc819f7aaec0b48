/** The part of the drafts store that is used here: small records, sealed, under the account that is signed in. */
export interface AccountDrafts {
  action(request: { kind: 'read'; key: string } | { kind: 'write'; key: string; value: unknown }): Promise<unknown>
}
