/** An account that a test can switch. */
export function anAccount() {
  let key = 'anna'
  const account = {
    generation: 1,
    get signedInRevision() {
      return account.generation
    },
    accountKey: () => key,
    findAccountKey: () => key,
    switchTo(other: string) {
      key = other
      account.generation++
    },
  }
  return account
}
