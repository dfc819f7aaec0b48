/**
 * Holds the emoji that can be picked, grouped under Chinese category names, each with a label that
 * a search can match. The flat list is derived from the grouped table once, when the module loads,
 * so an emoji added to a category appears in both.
 */
export interface Emoji {
  emoji: string
  label: string
}

/**
 * List an emoji in one category only: the flat list keeps duplicates, and the grid uses the emoji
 * as its React key. Labels may repeat, as 开心 does for 😀 and 🥰.
 */
export const emojiCategories: Record<string, Emoji[]> = {
  常用: [
    { emoji: '😀', label: '开心' },
    { emoji: '😊', label: '微笑' },
    { emoji: '😂', label: '笑哭' },
    { emoji: '🥹', label: '感动' },
    { emoji: '😍', label: '喜欢' },
    { emoji: '🤔', label: '思考' },
    { emoji: '😅', label: '汗' },
    { emoji: '😭', label: '大哭' },
    { emoji: '🙏', label: '感谢' },
    { emoji: '👍', label: '赞' },
    { emoji: '👏', label: '鼓掌' },
    { emoji: '💪', label: '加油' },
    { emoji: '❤️', label: '爱心' },
    { emoji: '🎉', label: '庆祝' },
    { emoji: '✅', label: '完成' },
    { emoji: '🌱', label: '成长' },
  ],
  心情: [
    { emoji: '🥰', label: '开心' },
    { emoji: '😎', label: '酷' },
    { emoji: '🥳', label: '庆祝' },
    { emoji: '🤩', label: '惊喜' },
    { emoji: '😮', label: '惊讶' },
    { emoji: '😴', label: '困' },
    { emoji: '😔', label: '失落' },
    { emoji: '😤', label: '生气' },
    { emoji: '😢', label: '伤心' },
    { emoji: '🫠', label: '融化' },
    { emoji: '🤗', label: '拥抱' },
    { emoji: '🤝', label: '合作' },
    { emoji: '👀', label: '看看' },
    { emoji: '🙌', label: '太好了' },
    { emoji: '👋', label: '打招呼' },
    { emoji: '👌', label: '好的' },
  ],
  工作: [
    { emoji: '💡', label: '想法' },
    { emoji: '🔬', label: '研究' },
    { emoji: '🧬', label: '生命科学' },
    { emoji: '🧪', label: '实验' },
    { emoji: '📚', label: '资料' },
    { emoji: '📝', label: '记录' },
    { emoji: '📊', label: '数据' },
    { emoji: '📌', label: '标记' },
    { emoji: '⏳', label: '等待' },
    { emoji: '☕', label: '休息' },
    { emoji: '🚀', label: '出发' },
    { emoji: '💻', label: '电脑' },
    { emoji: '🔍', label: '查看' },
    { emoji: '🛠️', label: '修复' },
    { emoji: '⚠️', label: '注意' },
    { emoji: '🎯', label: '目标' },
  ],
}

/**
 * Keeps the order of the table: 16 of 常用, then 16 of 心情 and 16 of 工作.
 */
export const allEmoji = Object.values(emojiCategories).flat()
