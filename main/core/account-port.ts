/** The account's folder stands above this one, so the core names the little that it needs of it. */
export interface SwitchStepPort<Step extends string> {
  steps: { enrol(step: Step, action: () => unknown): void }
}
