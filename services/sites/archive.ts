/*
 * Serves the pages of the data archive: lists and search, a form that takes a file, and for each
 * study a page, a bare preview and a download. The studies are constants, so their routes are
 * built once, when `archiveRoutes` is called, and have no path parameter. Page handlers build a
 * piece of HTML and hand it to `page`, while downloads go through `tableFile`, which the checksum
 * on the study's page also uses.
 */
import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { escaped } from '../http/html.ts'
import { content, type WholeReply } from '../http/reply.ts'
import { mib } from '../http/request.ts'
import { type Route, route } from '../http/route.ts'
import { archive, barePage, resultList, searchQuery, sitePage } from './site.ts'
import { type Study, searchStudies, tableFile } from './studies.ts'

const exportForm = v.strictObject({ format: v.picklist(['csv', 'tsv']) })
/**
 * Both fields of the file are used for the reply only: the name is shown and the bytes are counted
 * and hashed.
 */
const submission = v.strictObject({ file: v.object({ name: v.string(), bytes: v.instance(Uint8Array) }) })

const submissionForm = `<form method="post" enctype="multipart/form-data">
  <label>数据文件 <input type="file" name="file" required></label> <button>提交</button>
</form>
<p><small>文件不会被保存，本站只回报它的大小和校验值。</small></p>`

export function archiveRoutes(): Route[] {
  return [
    route('GET /', {}, () => page('全部数据集', datasetList(searchStudies()))),
    route('GET /search', { query: searchQuery }, ({ query: { q = '' } }) =>
      page(`检索：${q}`, datasetList(searchStudies(q))),
    ),
    route('GET /submit', {}, () => page('提交数据', submissionForm)),
    route('POST /submit', { form: submission, limitBytes: 16 * mib }, ({ body: { file } }) =>
      page('已收到', `<p>${escaped(file.name)}，${file.bytes.length} 字节</p>${checksum(file.bytes)}`),
    ),
    ...searchStudies().flatMap(datasetRoutes),
  ]
}

function datasetRoutes(study: Study): Route[] {
  // `as const` keeps the type `/datasets/${string}`, where a plain template string would be typed
  // as `string`.
  const path = `/datasets/${study.accession}` as const
  return [
    route(`GET ${path}`, {}, () => page(`${study.accession} ${study.datasetTitle}`, dataset(study, path))),
    route(`GET ${path}/preview`, {}, () => barePage(archive, study.accession, preview(study))),
    route(`GET ${path}/file`, {}, () => download(study, 'csv')),
    route(`POST ${path}/file`, { form: exportForm }, ({ body }) => download(study, body.format)),
  ]
}

/**
 * `sitePage` escapes the title, so a search query may go into it as typed. `main` is inserted as
 * it stands, so whoever builds it must escape a visitor's text first, as is done with the name of
 * a submitted file.
 */
function page(title: string, main: string): WholeReply {
  return sitePage(archive, title, { menu: '<a href="/submit">提交数据</a>', main })
}

function datasetList(found: Study[]): string {
  return resultList(
    found.map(({ accession, datasetTitle }) => `<a href="/datasets/${accession}">${accession} ${datasetTitle}</a>`),
  )
}

function dataset(study: Study, path: string): string {
  // Only the 方法 section is shown here; results and discussion stay with the journal's article.
  return `<p>提交者：${study.authors}</p>
<h2>研究</h2><p>${study.summary}</p><p>${study.sections.方法}</p>
<h2>内容</h2>${table(study)}
<h2>文件</h2>
<p><a href="${path}/file">下载 ${study.fileName}</a> · <a href="${path}/file" target="_blank">在新窗口下载</a></p>
${checksum(tableFile(study))}
<h2>导出</h2>
<form method="post" action="${path}/file" enctype="multipart/form-data">
  <label>格式 <select name="format"><option>csv<option>tsv</select></label> <button>导出</button>
</form>
<h2>引用</h2><p>${study.authors}。${study.title}。数据集 ${study.accession}。</p>`
}

/**
 * The journal shows this in an iframe. The table stays folded until the visitor opens it.
 */
function preview(study: Study): string {
  return `<main><details><summary>显示 ${study.fileName}</summary>${table(study)}</details></main>`
}

function table({ table: rows }: Study): string {
  const row = (cells: Study['table'][number], tag: string) =>
    `<tr>${cells.map(cell => `<${tag}>${cell}</${tag}>`).join('')}</tr>`
  // Row 0 holds the column names, so it alone gets header cells.
  const lines = rows.map((cells, index) => row(cells, index === 0 ? 'th' : 'td'))
  return `<table>${lines.join('')}</table>`
}

/**
 * A string is hashed as its UTF-8 bytes. The study's page passes the comma-separated table, so the
 * sum fits the CSV and not a TSV export.
 */
function checksum(data: string | Uint8Array): string {
  return `<p><small>SHA-256：${createHash('sha256').update(data).digest('hex')}</small></p>`
}

function download(study: Study, format: 'csv' | 'tsv'): WholeReply {
  const [type, separator] = format === 'csv' ? ['text/csv', ','] : ['text/tab-separated-values', '\t']
  // Swaps the ending only: for `tsv`, `yeast-od600.csv` is offered as `yeast-od600.tsv`.
  const disposition = `attachment; filename="${study.fileName.replace(/csv$/, format)}"`
  return content(type, tableFile(study, separator), { 'content-disposition': disposition })
}
