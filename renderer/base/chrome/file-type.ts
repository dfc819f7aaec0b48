/**
 * Sorts a file into a type by its kind or, failing that, by its extension.
 */
const extensionsByType = {
  table: ['csv', 'tsv', 'xls', 'xlsx', 'ods'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'ico'],
  archive: ['zip', 'gz', 'tar', '7z', 'rar'],
  code: ['json', 'yaml', 'yml', 'toml', 'ts', 'tsx', 'js', 'jsx', 'py', 'rs', 'sh', 'html', 'css'],
  pdf: ['pdf'],
  text: ['md', 'txt', 'doc', 'docx', 'rtf'],
}

type NamedType = keyof typeof extensionsByType
export type FileType = NamedType | 'folder' | 'link' | 'file'

export function fileTypeOf(kind: string, name: string): FileType {
  if (kind === 'directory') return 'folder'
  if (kind === 'link') return 'link'
  // `a.TAR.GZ` gives `gz`, an archive. Without a dot the whole name is compared, so `Makefile`
  // matches nothing and becomes `file`.
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const types = Object.keys(extensionsByType) as NamedType[]
  return types.find(type => extensionsByType[type].includes(extension)) ?? 'file'
}
