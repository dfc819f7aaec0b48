/*
 * Builds a PDF with a title, heading, wrapped text and footer on each section's page. `samplePdf`
 * relies on `pdfFile` numbering objects by their place in the list, so the references in the page
 * objects hold only while that order stays.
 */
import { pdfFile } from './pdf-file.ts'

export interface SampleSection {
  heading: string
  /** ASCII: the standard fonts have nothing else. */
  text: string
}

const lineLength = 88

/** A4 pages, one for each section, with text that can be selected. */
export function samplePdf(title: string, sections: SampleSection[]): Buffer {
  // After the catalogue, the page tree and two fonts, each section takes two numbers: the first
  // has page 5 and content 6, the second 7 and 8.
  const pages = sections.flatMap((section, index) => {
    const content = pageContent(title, section, index + 1)
    return [
      `<< /Type /Page /Parent 2 0 R /Resources << /Font << /R 3 0 R /B 4 0 R >> >> /Contents ${6 + 2 * index} 0 R >>`,
      `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    ]
  })
  const kids = sections.map((_, index) => `${5 + 2 * index} 0 R`).join(' ')
  return pdfFile([
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /MediaBox [0 0 595 842] /Count ${sections.length} /Kids [${kids}] >>`,
    ...['Helvetica', 'Helvetica-Bold'].map(font => `<< /Type /Font /Subtype /Type1 /BaseFont /${font} >>`),
    ...pages,
  ])
}

function pageContent(title: string, { heading, text }: SampleSection, pageNumber: number): string {
  const line = (font: string, y: number, words: string) =>
    `BT ${font} Tf 64 ${y} Td (${words.replaceAll(/[\\()]/g, '\\$&')}) Tj ET`
  // A line is one non-space character plus up to 88 more, and must end before white space. Empty
  // text matches nothing and gives no lines.
  const lines = text.match(new RegExp(`\\S.{0,${lineLength}}(?=\\s|$)`, 'g')) ?? []
  return [
    line('/B 14', 770, title),
    line('/B 12', 730, heading),
    ...lines.map((words, index) => line('/R 11', 706 - 17 * index, words)),
    line('/R 9', 48, `A made-up sample, not a real document. Page ${pageNumber}`),
  ].join('\n')
}
