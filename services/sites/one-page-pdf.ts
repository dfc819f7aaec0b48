/** An A4 page with a few lines of plain Latin text. */
export function onePagePdf(lines: string[]): string {
  // Backslashes and brackets would end or change a PDF string, so each gets a backslash. The `'`
  // operator moves down a line before it shows the text.
  const shown = lines.map(line => `(${line.replaceAll(/[\\()]/g, '\\$&')}) '`).join(' ')
  const text = `BT /F1 14 Tf 24 TL 72 780 Td ${shown} ET`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Count 1 /Kids [3 0 R] >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Resources << /Font << /F1 4 0 R >> >> /Contents 5 0 R >>',
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
    `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
  ]
  // One more than the 5 objects, for the free entry 0.
  const size = objects.length + 1
  let body = '%PDF-1.4\n'
  let offsets = `xref\n0 ${size}\n0000000000 65535 f \n`
  for (const [index, object] of objects.entries()) {
    // Character counts serve as byte offsets, which holds only for ASCII text. Each entry must be
    // exactly 20 bytes.
    offsets += `${String(body.length).padStart(10, '0')} 00000 n \n`
    body += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  return `${body}${offsets}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${body.length}\n%%EOF\n`
}
