import type { BridgeResult } from '../../common/bridge/index.ts'
import type { ComponentStatus } from '../../common/components/index.ts'
import { askDesktop } from '../base/index.ts'

export interface StatusSource {
  ask(action: 'status'): Promise<BridgeResult<ComponentStatus>>
  subscribe(listener: (status: ComponentStatus) => void): () => void
}

/** Asks once and then listens. A push that comes first wins over the answer. Returns the function that ends it. */
export function followStatus({ ask, subscribe }: StatusSource, follow: (status: ComponentStatus) => void): () => void {
  let wantsAnswer = true
  const unsubscribe = subscribe(status => {
    wantsAnswer = false
    follow(status)
  })
  void askDesktop(() => ask('status')).then(answer => wantsAnswer && answer.ok && follow(answer.value))
  return () => {
    wantsAnswer = false
    unsubscribe()
  }
}
