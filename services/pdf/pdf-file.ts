/** Joins objects, of which the first is the catalogue. They are numbered from 1. */
export function pdfFile(objects: string[], trailerEntries = ''): Buffer {
  let body = '%PDF-1.4\n'
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [index, object] of objects.entries()) {
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`
    body += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  const trailer = `<< /Size ${objects.length + 1} /Root 1 0 R ${trailerEntries}>>`
  return Buffer.from(`${body}${table}trailer\n${trailer}\nstartxref\n${body.length}\n%%EOF\n`)
}
