/*
 * Tests the parts that show shared content: the order and coverage of the file tree, and how text,
 * pictures and names are rendered.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test } from 'vitest'
import { CardFace } from './card-face.tsx'
import { buildFileTree, type TreeNode } from './file-tree.ts'
import { ShareImageThumb } from './share-image-thumb.tsx'
import { ShareText } from './share-text.tsx'

test('a tree adds the folders that its items imply, and a folder covers only what lies in it', () => {
  const outline = ({ name, covered, children }: TreeNode): unknown[] => [name, covered.join(), ...children.map(outline)]
  const files = ['a/b/c.txt', 'a/d.txt', 'ab'].map(path => ({ path, kind: 'file' }) as const)
  // Given items keep their order and implied folders follow them, so `a` comes after `e`, and
  // inside it `d.txt` comes before `b`. Paths are split into segments, so `a` doesn't cover `ab`.
  expect(buildFileTree([...files, { path: 'e', kind: 'directory' }]).map(outline)).toEqual([
    ['ab', 'ab'],
    ['e', 'e'],
    ['a', 'a/b/c.txt,a/d.txt', ['d.txt', 'a/d.txt'], ['b', 'a/b/c.txt', ['c.txt', 'a/b/c.txt']]],
  ])
})

test('nothing in a shared text or picture leads anywhere, is fetched or runs', () => {
  const text = '[原文](https://example.org) ![胶图](https://example.org/a.png) ![](b.png) <img src=x onerror=alert(1)>'
  const markup = renderToStaticMarkup(
    <>
      <ShareText text={text} />
      <ShareImageThumb name="a.svg" dataURL="data:image/svg+xml;base64,PHN2Zz4=" />
      <ShareImageThumb name="b.png" dataURL="https://example.org/b.png" />
    </>,
  )
  expect(markup).toContain('原文 [图片：胶图] [图片：未选择]')
  // Looks for real tags, so markup that was escaped into plain text would pass.
  expect(markup).not.toMatch(/<(a|img)\b|example\.org/)
})

test('a sticker in a shared message is shown by its name', () => {
  expect(renderToStaticMarkup(<ShareText text="[VL 表情：谢啦]" />)).toContain('<p>谢啦</p>')
})

test("a file's name can't hide its extension by turning the writing direction", () => {
  // U+202E turns the text after it right to left, so left in place this name would read as
  // `aexe.pdf`. The mark becomes an underscore.
  const name = 'a\u202efdp.exe'
  expect(buildFileTree([{ path: name, kind: 'file' }])[0]?.name).toBe('a_fdp.exe')
  expect(renderToStaticMarkup(<CardFace title={name}>分享内容</CardFace>)).toContain('<b>a_fdp.exe</b>')
})
