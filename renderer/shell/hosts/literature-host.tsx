import { useWasActive } from '../../base/index.ts'
import { lazyPage } from '../root/lazy-page.tsx'

const LiteratureLibraryPage = lazyPage(async () => (await import('../../drive/index.ts')).loadLiteratureLibraryPage())

/** Keeps the literature library, with an open paper and its unsaved note, while other pages are shown. */
export function LiteratureHost({ active }: { active: boolean }) {
  if (!useWasActive(active)) return null
  return (
    <div className="vrd-literature-host" hidden={!active}>
      <LiteratureLibraryPage active={active} />
    </div>
  )
}
