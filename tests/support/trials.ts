interface Scale {
  kills: number
  sideBySide: number
}

/** Runs trials, a round of them side by side, until they have returned so many outcomes. Each gets a seed of its own. */
export async function runTrials<Outcome>(
  { kills, sideBySide }: Scale,
  runTrial: (seed: number) => Promise<Outcome[]>,
): Promise<Outcome[]> {
  const outcomes: Outcome[] = []
  for (let seed = 0; outcomes.length < kills; ) {
    const round = Array.from({ length: sideBySide }, () => runTrial(++seed))
    outcomes.push(...(await untilAllEnd(round)).flat())
  }
  return outcomes
}

/** As `Promise.all`, but a failure is reported only when the others have ended their processes too. */
export async function untilAllEnd<Outcome>(trials: Promise<Outcome>[]): Promise<Outcome[]> {
  await Promise.allSettled(trials)
  return Promise.all(trials)
}
