/*
 * Shows a formula as plain source first, then hands an empty element to the typesetter, which
 * fills it before the browser paints.
 */
import { useLayoutEffect, useRef } from 'react'
import { OnDemand, useOnDemand } from './on-demand.ts'

const typesetterModule = new OnDemand(() => import('./typeset.ts'))

/** Shows its source until the typesetter is loaded. */
export function Formula({ source, isBlock }: { source: string; isBlock: boolean }) {
  const typesetter = useOnDemand(typesetterModule)
  const element = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => {
    if (element.current) typesetter?.typeset(source, element.current, isBlock)
  }, [typesetter, source, isBlock])

  const Tag = isBlock ? 'div' : 'span'
  // The key makes React swap elements, so the typesetter's node never held React's source text.
  return typesetter ? (
    <Tag key="typeset" ref={element} className="vrd-formula" />
  ) : (
    <Tag className="vrd-formula">{source}</Tag>
  )
}
