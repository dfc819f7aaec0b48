/**
 * Holds the built-in avatars with the categories they are filtered by, and picks one at random.
 * The category type is derived from the list of filters, and the image paths from the ids, so
 * neither is written twice. The random pick takes its list and its source of chance as arguments,
 * which makes it predictable when both are fixed.
 */
export const avatarCategories = [
  { value: 'all', label: '全部' },
  { value: 'people', label: '人物' },
  { value: 'life', label: '生命' },
  { value: 'lab', label: '器具' },
] as const

/**
 * The union of the `value` texts above. `as const` keeps them literal; without it this would be
 * plain `string`.
 */
export type AvatarCategory = (typeof avatarCategories)[number]['value']

export interface BuiltinAvatar {
  id: string
  name: string
  /**
   * 'all' is a filter and not a kind of avatar, so no entry may carry it.
   */
  category: Exclude<AvatarCategory, 'all'>
  image: string
}

/**
 * An id is both what gets saved for the user and the name of the image file, so changing one
 * affects saved choices and needs a renamed image.
 */
const companions: Omit<BuiltinAvatar, 'image'>[] = [
  { id: 'lab-v1-01', name: '圆框同学', category: 'people' },
  { id: 'lab-v1-02', name: '移液同学', category: 'people' },
  { id: 'lab-v1-03', name: '马尾同学', category: 'people' },
  { id: 'lab-v1-04', name: '记录同学', category: 'people' },
  { id: 'lab-v1-05', name: '短发同学', category: 'people' },
  { id: 'lab-v1-06', name: '银发前辈', category: 'people' },
  { id: 'lab-v1-07', name: '卷发同学', category: 'people' },
  { id: 'lab-v1-08', name: '卷发研究员', category: 'people' },
  { id: 'lab-v1-09', name: '盘发研究员', category: 'people' },
  { id: 'lab-v1-10', name: '银发导师', category: 'people' },
  { id: 'lab-v1-11', name: '直发研究员', category: 'people' },
  { id: 'lab-v1-12', name: '微卷同学', category: 'people' },
  { id: 'lab-v1-13', name: '细胞同学', category: 'life' },
  { id: 'lab-v1-14', name: '酵母同学', category: 'life' },
  { id: 'lab-v1-15', name: '细胞小队', category: 'life' },
  { id: 'lab-v1-16', name: '叶子同学', category: 'life' },
  { id: 'lab-v1-17', name: '发芽中', category: 'life' },
  { id: 'lab-v1-18', name: 'C57 小黑鼠', category: 'life' },
  { id: 'lab-v1-19', name: '小白鼠', category: 'life' },
  { id: 'lab-v1-20', name: '蛋白同学', category: 'life' },
  { id: 'lab-v1-21', name: '斑马鱼', category: 'life' },
  { id: 'lab-v1-22', name: '果蝇同学', category: 'life' },
  { id: 'lab-v1-23', name: '线虫同学', category: 'life' },
  { id: 'lab-v1-24', name: '菌菌同学', category: 'life' },
  { id: 'lab-v1-25', name: '认真看看', category: 'lab' },
  { id: 'lab-v1-26', name: '灵感冒泡', category: 'lab' },
  { id: 'lab-v1-27', name: '转一下', category: 'lab' },
  { id: 'lab-v1-28', name: '慢慢长', category: 'lab' },
  { id: 'lab-v1-29', name: '移液枪', category: 'lab' },
  { id: 'lab-v1-30', name: '离心管', category: 'lab' },
  { id: 'lab-v1-31', name: '发酵罐', category: 'lab' },
  { id: 'lab-v1-32', name: '先记下来', category: 'lab' },
  { id: 'lab-v1-33', name: 'PCR 仪', category: 'lab' },
  { id: 'lab-v1-34', name: '枪头盒', category: 'lab' },
  { id: 'lab-v1-35', name: '实验计时器', category: 'lab' },
  { id: 'lab-v1-36', name: '磁力搅拌器', category: 'lab' },
]

/**
 * Adds the path to each entry: 'lab-v1-07' gets '/companions/lab-v1-07.webp'.
 */
export const builtinAvatars: readonly BuiltinAvatar[] = companions.map(companion => ({
  ...companion,
  image: `/companions/${companion.id}.webp`,
}))

/**
 * Picks among the avatars other than the avoided one. With 'lab-v1-01' avoided 35 of the 36 are
 * left, and a random value of 0.5 gives floor(17.5) = 17, which is 'lab-v1-19'.
 */
export function pickRandomAvatar(
  avatars: readonly BuiltinAvatar[],
  avoidedId: string | undefined,
  random: () => number,
): BuiltinAvatar | undefined {
  const others = avatars.filter(avatar => avatar.id !== avoidedId)
  // When the avoided avatar is the only one it is picked again, rather than none.
  const candidates = others.length > 0 ? others : avatars
  // The upper bound matters if `random` returns exactly 1. For an empty list the index becomes -1,
  // which gives undefined.
  return candidates[Math.min(Math.floor(random() * candidates.length), candidates.length - 1)]
}
