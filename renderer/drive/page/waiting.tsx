import { Icon } from '../../ui/index.ts'

/** Takes no room at first, so that a quick answer doesn't make the rows jump. */
export function Waiting({ children }: { children: string }) {
  return (
    <p role="status" className="vrd-drive-waiting vrd-drive-late">
      <Icon name="LoaderCircle" spin />
      {children}
    </p>
  )
}
