import { pdfFile } from './pdf-file.ts'

const helvetica = '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>'

/** An A4 page with a few lines of plain Latin text. */
export function onePagePdf(lines: string[]): Buffer {
  const shown = lines.map(line => `(${line.replaceAll(/[\\()]/g, '\\$&')}) '`).join(' ')
  return drawnPagePdf(`BT /F1 14 Tf 24 TL 72 780 Td ${shown} ET`, helvetica)
}

/** An A4 page with that drawing, which calls the font `/F1`. */
export function drawnPagePdf(drawing: string, font: string): Buffer {
  return pdfFile([
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Count 1 /Kids [3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Resources << /Font << /F1 4 0 R >> >> /Contents 5 0 R >>',
    font,
    `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
  ])
}
