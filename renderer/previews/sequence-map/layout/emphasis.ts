import type { SyntheticEvent } from 'react'

// An element is drawn in many places: in several blocks, and on both maps. All of them carry its id as a class, so
// that hovering can reach them without drawing anything again.

function restyle({ currentTarget }: SyntheticEvent, className: string, style: Partial<CSSStyleDeclaration>): void {
  const parts = currentTarget.closest('.la-vz-viewer-container')?.getElementsByClassName(className) ?? []
  for (const part of parts) if (part instanceof SVGElement) Object.assign(part.style, style)
}

export function emphasisOnHover(id: string) {
  return {
    onPointerOver: (event: SyntheticEvent) => restyle(event, id, { fillOpacity: '1' }),
    onPointerOut: (event: SyntheticEvent) => restyle(event, id, { fillOpacity: '0.7' }),
  }
}

export function emphasizeCutSite(event: SyntheticEvent, id: string, on: boolean): void {
  restyle(
    event,
    `${id}-label`,
    on ? { fillOpacity: '1.0', fontWeight: '400' } : { fillOpacity: '0.8', fontWeight: '300' },
  )
  restyle(event, id, on ? { fillOpacity: '0.25', stroke: 'black' } : { fillOpacity: '0', stroke: 'rgb(115, 119, 125)' })
}
