import { type ReactNode, useLayoutEffect } from 'react'
import './entrance.css'

interface EntranceProps {
  picture: { src: string; alt: string; size: number }
  brand: string
  heading: ReactNode
  tagline: string
  lang?: string
  /** What stands on the card. */
  children: ReactNode
}

/** The frame of the pages before sign-in: the brand panel, and beside or below it one card. */
export function Entrance({ picture, brand, heading, tagline, lang, children }: EntranceProps) {
  // `body:has()` would search the whole page at every change, also long after sign-in.
  useLayoutEffect(() => {
    document.body.classList.add('vrd-at-entrance')
    return () => document.body.classList.remove('vrd-at-entrance')
  }, [])

  return (
    <div className="vrd-sign-in" lang={lang}>
      <div className="vrd-brand-panel">
        <img src={picture.src} alt={picture.alt} width={picture.size} height={picture.size} draggable={false} />
        <small>{brand}</small>
        <h1>{heading}</h1>
        <p>{tagline}</p>
      </div>
      <div className="vrd-sign-in-card">{children}</div>
    </div>
  )
}
