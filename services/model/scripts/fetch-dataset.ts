/*
 * Searches the made-up archive in a browser, downloads the first matching data set, moves it into
 * a project folder and hashes it there. The digest is then looked up in the page snapshot taken
 * before the download, and the answer reports whether it was found. Elements are located in a
 * snapshot, so each typing, click or download step needs one of the page as it stands then.
 */
import { basename } from 'node:path'
import { archive, siteOrigin } from '../../sites/site.ts'
import { browse, browserCall, download, elementIn, hasSucceeded } from './browser-tools.ts'
import { type Answer, say, type Task, type Work } from './language.ts'
import { plain } from './markdown.ts'
import { callIfOffered, quoted, run } from './tools.ts'

const folder = '下载数据'

/** Finds a data set in the made-up archive, downloads it into the project and checks it against the page's digest. */
export function* fetchDataset(task: Task): Work<Answer> {
  const url = siteOrigin(archive, task.servicesOrigin)
  yield* browse('navigate', { url }, [say(`我到${archive.name}里找低氧实验的数据。点开“网页”可以看着我操作。`)])
  yield* browse('type', { ...elementIn(yield* browse('snapshot'), 'searchbox', '关键词'), text: '低氧', submit: true })
  const dataset = elementIn(yield* browse('snapshot'), 'link', 'VDA-')
  yield* browse('click', dataset)
  const page = yield* browse('snapshot')
  const downloaded = yield* download(elementIn(page, 'link', '下载 '), [say(`找到了 ${plain(dataset.element)}。`)])

  const path = `${folder}/${basename(downloaded)}`
  const digest = yield* moveIntoProject(downloaded, path)
  const handOver = callIfOffered(task, 'report_deliverables', { paths: [path] })
  // Results come back in the order of the calls, so the screenshot must stay first to be the one
  // picked out.
  const [screenshot = ''] = yield [browserCall('take_screenshot', { fullPage: true }), ...handOver]
  const findings = [
    `${plain(dataset.element)} 已保存为 ${plain(path)}。`,
    page.includes(digest) ? '它的 SHA-256 与页面上公布的一致。' : '**它的 SHA-256 与页面上公布的不一致，请勿使用。**',
    hasSucceeded(screenshot) ? '上面是数据集页面的整页截图。' : '截图没有成功，窗口可能已最小化。',
  ]
  return [say(findings.join(''))]
}

/** Returns the SHA-256 of what lies there afterwards: a file of that name is never overwritten. */
function* moveIntoProject(from: string, path: string): Work<string> {
  const move = `mkdir -p ${folder} && { test -e ${quoted(path)} || mv ${quoted(from)} ${quoted(path)}; }`
  // The redirection belongs to the whole group, so `shasum` still gets the file when `sha256sum`
  // is missing.
  const digest = `{ sha256sum 2>/dev/null || shasum -a 256; } < ${quoted(path)}`
  // Keeps the 64 hex digits and drops the `-` that the tools print behind them for standard input.
  return (yield* run(`${move} && ${digest}`, [say('把文件移到项目里，并核对校验值。')])).slice(0, 64)
}
