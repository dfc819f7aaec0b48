import { createContext, type ReactNode, use, useEffect, useState } from 'react'
import { parseLocalFileLink } from '../../../common/links/index.ts'
import { useFirstNear } from '../../base/index.ts'

/** Shows a local picture by its data URL, and again whenever the file changes, until the returned function is called. */
export type FollowPicture = (link: string, show: (dataURL: string) => void) => () => void

/** Without it, a text's pictures are only described. */
export const FollowPictureContext = createContext<FollowPicture | undefined>(undefined)

/** One from the web is only described: fetching it would tell its host that the text was read. */
export function drawTextPicture(src: string, alt: string): ReactNode {
  const link = parseLocalFileLink(src)
  return link ? <TextPicture key={link} link={link} alt={alt} /> : alt
}

function TextPicture({ link, alt }: { link: string; alt: string }) {
  const follow = use(FollowPictureContext)
  const [isNear, setNear] = useState(false)
  const [dataURL, setDataURL] = useState<string>()
  const place = useFirstNear<HTMLSpanElement>(600, () => setNear(true))
  useEffect(() => (isNear ? follow?.(link, setDataURL) : undefined), [isNear, follow, link])
  return <span ref={place}>{dataURL ? <img src={dataURL} alt={alt} /> : alt}</span>
}
