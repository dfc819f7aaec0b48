/*
 * Displays the colour tokens, font styles and icons of the design system. Colours are read from
 * the stylesheet text and icons from the registry, so new ones appear by themselves, while fonts
 * are listed by hand.
 */
import { Icon, iconRegistry, Section } from '../../renderer/ui/index.ts'
import tokens from '../../renderer/ui/tokens.css?raw'

/**
 * The colon in the pattern picks declarations and passes over `var()` uses: `--vrd-color-brand:`
 * would yield `brand`.
 */
const colours = [...tokens.matchAll(/--vrd-color-([\w-]+):/g)].map(([, name]) => name)
const fonts = ['headline', 'title', 'reading', 'strong', 'body', 'small', 'code']

export function Foundations() {
  return (
    <Section heading="颜色、字与图标">
      <div className="gallery-row">
        {colours.map(name => (
          <figure key={name} className="gallery-swatch">
            <span style={{ background: `var(--vrd-color-${name})` }} />
            <small>{name}</small>
          </figure>
        ))}
      </div>
      {fonts.map(name => (
        <p key={name} style={{ font: `var(--vrd-font-${name})` }}>
          {name} 高脂饮食组的 Cidea 上调 56 倍
        </p>
      ))}
      <div className="gallery-row">
        {Object.entries(iconRegistry).map(([name, drawing]) => (
          <span key={name} title={name}>
            <Icon name={drawing} />
          </span>
        ))}
      </div>
    </Section>
  )
}
