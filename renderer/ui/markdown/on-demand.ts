import { useSyncExternalStore } from 'react'
import { Emitter, type Unsubscribe } from '../../../lib/pure/emitter.ts'

/** A heavy module. The first view that needs it sets off its load. */
export class OnDemand<Module> {
  private readonly events = new Emitter<{ loaded: [] }>()
  private module: Module | undefined
  private loading: Promise<void> | undefined

  constructor(private readonly importModule: () => Promise<Module>) {}

  readonly read = (): Module | undefined => this.module

  readonly subscribe = (listener: () => void): Unsubscribe => {
    this.loading ??= this.load()
    return this.events.on('loaded', listener)
  }

  private async load(): Promise<void> {
    try {
      this.module = await this.importModule()
      this.events.emit('loaded')
    } catch {
      // The views stay readable without it, and the next one tries again.
      this.loading = undefined
    }
  }
}

export function useOnDemand<Module>({ subscribe, read }: OnDemand<Module>): Module | undefined {
  return useSyncExternalStore(subscribe, read, read)
}
