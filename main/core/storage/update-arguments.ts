const updateSwitches = ['--vrd-update-id', '--vrd-update-nonce']

/** An update's arguments are good for one start: a relaunch that repeated them would fail its acknowledgement. */
export function stripUpdateArguments(args: readonly string[]): string[] {
  const kept: string[] = []
  const rest = args.values()
  for (const argument of rest) {
    if (updateSwitches.includes(argument)) rest.next()
    else if (!updateSwitches.some(name => argument.startsWith(`${name}=`))) kept.push(argument)
  }
  return kept
}
