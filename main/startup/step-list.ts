import { isRecord } from '../../lib/pure/records.ts'

export interface StepTiming {
  step: string
  durationMs: number
}

interface Step {
  name: string
  run(made: object): unknown
}

/** What a step returns is there for the steps after it. */
type WithResult<Made, Result> = Awaited<Result> extends object ? Made & Awaited<Result> : Made

/** Named steps in order. Each is handed what the earlier ones made, so a step that comes too early doesn't compile. */
export class StepList<Given extends object, Made extends object = Given> {
  constructor(private readonly steps: readonly Step[] = []) {}

  get names(): string[] {
    return this.steps.map(step => step.name)
  }

  step<Result>(name: string, run: (made: Made) => Result): StepList<Given, WithResult<Made, Result>> {
    return new StepList([...this.steps, { name, run }])
  }

  /** Runs the steps one after the other until `shouldEnd`, and returns how long each took. A failure names its step. */
  async run(given: Given, shouldEnd: () => boolean): Promise<StepTiming[]> {
    const made = { ...given }
    const timings: StepTiming[] = []
    for (const { name, run } of this.steps) {
      if (shouldEnd()) break
      const start = performance.now()
      try {
        takeOver(made, await run(made))
      } catch (cause) {
        throw new Error(`${cause instanceof Error ? cause.message : 'unknown'} (in step ${name})`, { cause })
      }
      timings.push({ step: name, durationMs: performance.now() - start })
    }
    return timings
  }
}

/** A step that returns a bare service would spill its fields among the others, and one of them may replace a service. */
function takeOver(made: object, result: unknown): void {
  if (result === undefined) return
  if (!isRecord(result) || Object.getPrototypeOf(result) !== Object.prototype) {
    throw new Error('What a step makes needs a name')
  }
  const taken = Object.keys(result).find(name => name in made)
  if (taken) throw new Error(`There is a "${taken}" already`)
  Object.assign(made, result)
}
