import { type ComponentType, useEffect, useState } from 'react'

/**
 * A page whose script is read when it is first opened or prefetched. Unlike with `React.lazy`, a page that has
 * arrived is drawn in the same frame, and one that failed is asked for again when its boundary retries.
 */
export function lazyPage<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  let loaded: ComponentType<Props> | undefined

  async function prefetch(): Promise<ComponentType<Props>> {
    loaded ??= await load()
    return loaded
  }

  // biome-ignore lint/correctness/noComponentHookFactories: pages are made once, when their module loads.
  function LazyPage(props: Props) {
    const [{ Page, failure }, setOutcome] = useState<{ Page?: ComponentType<Props>; failure?: unknown }>({
      Page: loaded,
    })
    useEffect(() => {
      if (Page) return
      prefetch().then(
        arrived => setOutcome({ Page: arrived }),
        reason => setOutcome({ failure: reason }),
      )
    }, [Page])
    if (failure) throw failure
    return Page ? <Page {...props} /> : null
  }

  return Object.assign(LazyPage, { prefetch })
}
