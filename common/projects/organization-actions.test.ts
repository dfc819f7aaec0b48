/*
 * Runs chains of actions through `applyProjectOrganizationAction` and looks at the names, order,
 * pins and refusals that result. `after` starts from an empty organization with two added spaces,
 * `a` and `b`, so a test's own changes begin at revision 2. Requests are plain objects, which lets
 * the tables hold malformed ones too.
 */
import { expect, test } from 'vitest'
import { applyProjectOrganizationAction, emptyProjectOrganization, type ProjectOrganization } from './index.ts'

const key = (id: string) => JSON.stringify(['local', id])
const p = key('p')
const q = key('q')
const r = JSON.stringify(['cloud', 'computer', 'r'])
/**
 * The blanks around each name show that creation trims it.
 */
const twoSpaces = ['a', 'b'].map(id => ({ kind: 'space.create', id, name: ` ${id} ` }))

/**
 * Each change gets the revision that the one before it left. Since the change is spread last, a
 * row can set its own `expectedRevision` to play a stale window.
 */
function after(...changes: object[]): ProjectOrganization {
  return [...twoSpaces, ...changes].reduce<ProjectOrganization>(
    (current, change) =>
      applyProjectOrganizationAction(current, { expectedRevision: current.revision, ...change } as never),
    emptyProjectOrganization(),
  )
}

/**
 * Sorts by position, because the order of the `placements` array says nothing about the order of
 * projects.
 */
const projectOrder = ({ placements }: ProjectOrganization) =>
  placements.toSorted((a, b) => a.position - b.position).map(placement => placement.key)

test.each([
  [{ kind: 'space.rename', id: 'a', name: ' 实验 ' }, ['实验', 'b']],
  [{ kind: 'space.move', id: 'b', beforeId: 'a' }, ['b', 'a']],
  [{ kind: 'space.move', id: 'a', beforeId: null }, ['b', 'a']],
  [{ kind: 'space.move', id: 'a', beforeId: 'a' }, ['a', 'b']],
  [{ kind: 'space.remove', id: 'a' }, ['b']],
])('%j leaves the spaces %j', (change, names) => {
  // Revision 3 is two creations and the change itself. It rises even when a space is moved before
  // itself.
  expect(after(change)).toMatchObject({ revision: 3, spaces: names.map((name, position) => ({ name, position })) })
})

test('the projects of a removed space keep their pins', () => {
  const { placements } = after(
    { kind: 'project.pin', key: p, pinned: true },
    { kind: 'projects.move', keys: [p], spaceId: 'a' },
    { kind: 'space.remove', id: 'a' },
  )

  expect(placements).toMatchObject([{ key: p, spaceId: null, pinned: true }])
})

test('moved projects follow all others, also those that were moved before', () => {
  const move = (...keys: string[]) => ({ kind: 'projects.move', keys, spaceId: 'a' })

  // The first move leaves p, q and r at 3, 4 and 5. The second puts p at 6, though there are only
  // three placements.
  expect(projectOrder(after(move(p, q, r), move(p)))).toEqual([q, r, p])
})

test.each([
  [p, null, [q, r, p]],
  [r, q, [p, r, q]],
  [q, q, [p, q, r]],
])('moving %s before %s gives %j', (key, beforeKey, order) => {
  expect(projectOrder(after({ kind: 'project.move', key, beforeKey, orderedKeys: [p, q, r] }))).toEqual(order)
})

// The first row expects revision 1 where 2 is current. The key with `../p` fails because an id may
// not hold a slash.
test.each([
  [{ kind: 'space.remove', id: 'a', expectedRevision: 1 }, '项目分组已更新，请刷新后重试。'],
  [{ kind: 'space.create', id: 'a', name: 'again' }, '工作区名称或标识无效。'],
  [{ kind: 'space.rename', id: 'a', name: '  ' }, '工作区名称须为 1–100 字。'],
  [{ kind: 'space.move', id: 'a', beforeId: 'c' }, '工作区不存在。'],
  [{ kind: 'projects.move', keys: [p], spaceId: 'c' }, '工作区不存在。'],
  [{ kind: 'projects.move', keys: [p, p], spaceId: null }, '每次请选择 1–100 个项目。'],
  [{ kind: 'project.move', key: p, orderedKeys: [p], beforeKey: q }, '项目排序列表无效。'],
  [{ kind: 'project.move', key: p, orderedKeys: p, beforeKey: null }, '项目排序列表无效。'],
  [{ kind: 'project.pin', key: key('../p'), pinned: true }, '项目标识无效。'],
  [{ kind: 'project.pin', key: p, pinned: 1 }, '置顶状态无效。'],
  [{ kind: 'project.delete' }, '不支持的项目分组操作。'],
])('%j is refused with %s', (change, message) => {
  expect(() => after(change)).toThrow(message)
})

test('the hundred and first space is refused', () => {
  const more = Array.from({ length: 99 }, (_, index) => ({ kind: 'space.create', id: `s${index}`, name: 'name' }))

  // Two spaces and 98 more just reach the limit, and all 99 would make 101.
  expect(after(...more.slice(1)).spaces).toHaveLength(100)
  expect(() => after(...more)).toThrow('项目分组超过限制或数据无效。')
})
