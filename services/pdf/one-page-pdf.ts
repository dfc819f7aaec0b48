import { pdfFile } from './pdf-file.ts'

/** An A4 page with a few lines of plain Latin text. */
export function onePagePdf(lines: string[]): Buffer {
  const shown = lines.map(line => `(${line.replaceAll(/[\\()]/g, '\\$&')}) '`).join(' ')
  const text = `BT /F1 14 Tf 24 TL 72 780 Td ${shown} ET`
  return pdfFile([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Count 1 /Kids [3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Resources << /Font << /F1 4 0 R >> >> /Contents 5 0 R >>',
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
  ])
}
