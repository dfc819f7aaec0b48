/*
 * Decides from a file's name and media type how it can be previewed. `previewSourceKind` works
 * without a fetched type and says whether to show the original or something derived from it.
 * `previewRenderKind` then picks the way to draw what was fetched, and `previewBlobType` settles
 * the type for a picture, sound or film. All of them lean on `extensionOf` and the tables above
 * it.
 */
import { bareMediaType, type CollaborationMessage, isMessageImageType } from '../../../common/collaboration/index.ts'
import { lastSegment } from '../../../lib/pure/text/last-segment.ts'

type NamedFile = Pick<CollaborationMessage, 'file_name' | 'media_type'>

export type RenderKind = 'archive' | 'text' | 'pdf' | 'image' | 'audio' | 'video' | 'unsupported'

const setOf = (words: string) => new Set(words.split(/\s+/))

const textExtensions = setOf(`txt md markdown rst adoc csv tsv json jsonl ndjson xml yaml yml toml ini cfg conf env
  properties log c h cc cpp cxx hpp cs go rs java kt kts swift py pyi r jl m scala lua pl pm rb php js jsx mjs cjs ts tsx
  css scss sass less vue svelte html htm svg sql graphql gql sh bash zsh fish ps1 bat cmd cmake gradle make mk dockerfile
  lock diff patch tex latex bib ipynb fasta fa fna faa fastq fq pdb pqr cif mmcif mol sdf gb gbk genbank vcf bed gff gff3`)
const textNames = setOf('dockerfile makefile cmakelists.txt .gitignore .gitattributes .editorconfig')
const textTypes = setOf('application/json application/xml application/yaml application/x-yaml')
const officeExtensions = setOf('doc docx ppt pptx xls xlsm xlsx odt ods odp rtf')
const derivedImageExtensions = setOf('jp2 j2k tif tiff psd')
const soundAndFilmExtensions = setOf('mp3 wav ogg oga m4a aac flac opus mp4 webm ogv mov m4v')
const archiveExtensions = setOf('tbz2 tgz tbz txz zip tar bz2 gz xz')

const imageTypes = new Map([
  ['png', 'image/png'],
  ['jpg', 'image/jpeg'],
  ['jpeg', 'image/jpeg'],
  ['webp', 'image/webp'],
  ['gif', 'image/gif'],
  ['bmp', 'image/bmp'],
  ['avif', 'image/avif'],
  ['ico', 'image/x-icon'],
])

/**
 * Takes what follows the last dot, trimmed and in lower case: `Data.TAR.GZ` gives `gz`. `README`
 * and a missing name have no extension and so match no table.
 */
function extensionOf({ file_name }: NamedFile): string {
  return (
    /\.([^.]*)$/
      .exec(file_name ?? '')?.[1]
      ?.trim()
      .toLowerCase() ?? ''
  )
}

function isText(file: NamedFile, type: string): boolean {
  if (type.startsWith('text/') || textTypes.has(type) || textExtensions.has(extensionOf(file))) return true
  // `Makefile` has no extension and `.gitignore` would give `gitignore`, so such files are known
  // by their whole name.
  return textNames.has(lastSegment(file.file_name?.trim() ?? '').toLowerCase())
}

export function needsDerivedImage(file: NamedFile): boolean {
  return derivedImageExtensions.has(extensionOf(file))
}

/** Whether its picture goes through the image store, whose cache it then shares with the message list. */
export function fitsImageStore(file: NamedFile): boolean {
  if (needsDerivedImage(file) || isMessageImageType(file.media_type)) return true
  // The extension helps out when the media type says too little: `a.png` sent as
  // `application/octet-stream` is looked up as `image/png`.
  return isMessageImageType(imageTypes.get(extensionOf(file)))
}

export function isMarkdownFile(file: NamedFile): boolean {
  return /^(md|markdown)$/.test(extensionOf(file)) || /^text\/(x-)?markdown$/.test(bareMediaType(file.media_type))
}

/** `derived`: the service makes something of it that a page can show. */
export function previewSourceKind(file: NamedFile): 'derived' | 'original' | 'unsupported' {
  const extension = extensionOf(file)
  // Comes before the render kind: an `rtf` sent as `text/rtf` would otherwise count as text, and a
  // `tif` sent as `image/tiff` as an ordinary image.
  if (officeExtensions.has(extension) || archiveExtensions.has(extension) || needsDerivedImage(file)) return 'derived'
  // Sound and film need their own table here, because `previewRenderKind` knows them by media type
  // only: `talk.mp3` sent without one is unsupported there until a fetched type says `audio/`.
  const isShown = previewRenderKind(file, '') !== 'unsupported' || soundAndFilmExtensions.has(extension)
  return isShown ? 'original' : 'unsupported'
}

/** SVG and HTML are shown as their source: nothing that a colleague sends runs here. */
export function previewRenderKind(file: NamedFile, fetchedType: string): RenderKind {
  // The fetched type wins over the message's own, so a `docx` whose preview arrives as
  // `application/pdf` is drawn as a PDF.
  const type = bareMediaType(fetchedType || file.media_type)
  const extension = extensionOf(file)
  if (type === 'application/vnd.virelo.archive-preview+json') return 'archive'
  // Must stay above the image check: a file named `.svg` has the type `image/svg+xml` and would
  // otherwise be drawn as a picture.
  if (isText(file, type)) return 'text'
  if (type === 'application/pdf' || extension === 'pdf') return 'pdf'
  if (type.startsWith('image/') || imageTypes.has(extension)) return 'image'
  if (type.startsWith('audio/')) return 'audio'
  return type.startsWith('video/') ? 'video' : 'unsupported'
}

export function previewBlobType(file: NamedFile, kind: 'image' | 'audio' | 'video', fetchedType: string): string {
  // A fetched type that doesn't fit the kind is replaced by a guess: `scan.bmp` becomes
  // `image/bmp`, a picture with an unknown extension `image/png`.
  if (fetchedType.startsWith(`${kind}/`)) return fetchedType
  return { image: imageTypes.get(extensionOf(file)) ?? 'image/png', audio: 'audio/mpeg', video: 'video/mp4' }[kind]
}
