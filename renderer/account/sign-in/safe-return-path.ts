const home = '/home'
const sectionPattern = /^\/(home|workspace|library|literature|collaboration|sandbox|settings|account)([/?#]|$)/

/** Where a sign-in may lead: only into the application's own sections. */
export function safeReturnPath(value: unknown): string {
  return typeof value === 'string' && sectionPattern.test(value) && !/[\\\r\n]/.test(value) ? value : home
}
