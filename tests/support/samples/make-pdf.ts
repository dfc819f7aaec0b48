/*
 * Builds small PDF files as lists of object texts, which `pdfFile` turns into a document.
 * `makePdf` writes two objects for each line, a page and its content, after three fixed ones, and
 * references between them are computed from that order. Given a password, it adds an encryption
 * dictionary whose values `encryptionOf` derives with MD5 and `rc4`.
 */
import { createHash } from 'node:crypto'
import { pdfFile } from '../../../services/pdf/pdf-file.ts'

const passwordPadding = Buffer.from('28bf4e5e4e758a4164004e56fffa01082e2e00b6d0683e802f0ca9fe6453697a', 'hex')

/** Not embedded, so a reader needs its own character maps. */
const chineseFont = `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H /DescendantFonts [
  << /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light
  /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>
  /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >> ] >>`

interface PdfOptions {
  password?: string
  /** The first page links to these page numbers and addresses. */
  links?: (number | string)[]
}

/** A4 pages with one line each. With a password they are blank, which spares encrypting their content. */
export function makePdf(lines: string[], { password, links = [] }: PdfOptions = {}): Buffer {
  const pages = lines.flatMap((line, index) => {
    // The font's encoding reads two-byte codes with the high byte first, while Node writes UTF-16
    // with the low byte first.
    const text = Buffer.from(line, 'utf16le').swap16().toString('hex')
    const content = password ? '' : `BT /F1 32 Tf 72 740 Td <${text}> Tj ET`
    const annotations = index === 0 && links.length > 0 ? `/Annots [${links.map(linkTo).join(' ')}] ` : ''
    return [
      `<< /Type /Page /Parent 2 0 R /Resources << /Font << /F1 3 0 R >> >> /Contents ${5 + 2 * index} 0 R ${annotations}>>`,
      `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    ]
  })
  // Catalog, tree and font are objects 1 to 3, so page `index` is object 4 + 2 × `index` and its
  // content the one after. Another fixed object would shift these numbers, also those in `linkTo`.
  const kids = lines.map((_, index) => `${4 + 2 * index} 0 R`).join(' ')
  const tree = `<< /Type /Pages /MediaBox [0 0 595 842] /Count ${lines.length} /Kids [${kids}] >>`
  const objects = ['<< /Type /Catalog /Pages 2 0 R >>', tree, chineseFont, ...pages]
  return pdfFile(objects, password && encryptionOf(password))
}

function linkTo(target: number | string, index: number): string {
  // Page numbers count from 1: page 2 is object 6.
  const action = typeof target === 'number' ? `/Dest [${2 + 2 * target} 0 R /Fit]` : `/A << /S /URI /URI (${target}) >>`
  return `<< /Type /Annot /Subtype /Link /Rect [72 ${680 - 30 * index} 200 ${700 - 30 * index}] ${action} >>`
}

/** The standard security handler, revision 2. */
function encryptionOf(password: string): string {
  // The password is filled up to exactly 32 bytes: one of 3 bytes takes the first 29 of the
  // padding.
  const padded = Buffer.concat([Buffer.from(password), passwordPadding]).subarray(0, 32)
  const owner = Buffer.alloc(32, 1)
  const id = Buffer.alloc(16, 2)
  const allPermissions = Buffer.alloc(4, 0xff)
  // A reader repeats this hash from the file's own entries, so `owner`, `id` and the permissions
  // must equal what `/O`, `/ID` and `/P` say; four 0xff bytes are -1.
  const key = createHash('md5')
    .update(Buffer.concat([padded, owner, allPermissions, id]))
    .digest()
  const hex = (bytes: Uint8Array) => `<${Buffer.from(bytes).toString('hex')}>`
  const user = hex(rc4(key.subarray(0, 5), passwordPadding))
  return `/ID [${hex(id)} ${hex(id)}] /Encrypt << /Filter /Standard /V 1 /R 2 /P -1 /O ${hex(owner)} /U ${user} >>`
}

/**
 * RC4, with `box` as its state. Reads through `at` wrap at 256 but `swap` writes to `box[i]` as
 * given, so `data` must stay under 256 bytes; the caller passes 32.
 */
function rc4(key: Buffer, data: Buffer): Uint8Array {
  const box = Buffer.from(Array.from({ length: 256 }, (_, index) => index))
  const at = (index: number) => box.readUInt8(index % 256)
  let j = 0
  function swap(i: number, extra: number) {
    j = (j + at(i) + extra) % 256
    ;[box[i], box[j]] = [at(j), at(i)]
  }
  for (let i = 0; i < 256; i++) swap(i, key.readUInt8(i % key.length))
  j = 0
  return data.map((byte, index) => {
    swap(index + 1, 0)
    return byte ^ at(at(index + 1) + at(j))
  })
}
