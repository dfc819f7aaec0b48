/** An article of the journal, and the data set that the archive keeps for it. All of it is made up. */
export interface Study {
  /**
   * Forms the path of the article and of its PDF, so it must be unique and fit for a URL.
   */
  articleId: string
  title: string
  /** For the PDF, which has only Latin letters. */
  englishTitle: string
  authors: string
  summary: string
  /**
   * Text by heading, shown by the journal in the order written here. The archive looks up 方法 by
   * name, so each study needs that heading.
   */
  sections: Record<string, string>
  accession: string
  datasetTitle: string
  /**
   * Must end in `csv`, which the download replaces for a TSV export.
   */
  fileName: string
  /** The first row names the columns. */
  table: (string | number)[][]
}

/**
 * These texts go into the pages' HTML unescaped, so they must hold no `<` or `&`.
 */
const studies: Study[] = [
  {
    articleId: 'hypoxia-response',
    title: '低氧处理后肝细胞的转录响应',
    englishTitle: 'The transcriptional response of hepatocytes to hypoxia',
    authors: '林晓、周远、何静',
    summary: '在 1% 氧浓度下培养 24 小时后，糖酵解与血管生成相关基因上调，线粒体生成相关基因下调。',
    sections: {
      方法: '每组三个生物学重复。提取总 RNA 后建库测序，以中位数比值法校正文库大小。',
      结果: 'CA9 的变化最大，其次是 VEGFA 与 SLC2A1。内参基因 ACTB 在两组之间没有差异。',
      讨论: '低氧响应在 24 小时内即已建立。更长的处理是否带来适应，仍需时间序列实验回答。',
    },
    accession: 'VDA-1001',
    datasetTitle: '低氧与常氧肝细胞的基因表达计数',
    fileName: 'hypoxia-counts.csv',
    table: [
      ['gene', 'normoxia_1', 'normoxia_2', 'normoxia_3', 'hypoxia_1', 'hypoxia_2', 'hypoxia_3'],
      ['CA9', 12, 15, 9, 840, 912, 788],
      ['VEGFA', 310, 295, 328, 1710, 1644, 1802],
      ['SLC2A1', 502, 488, 531, 2205, 2318, 2140],
      ['PPARGC1A', 640, 612, 655, 231, 254, 219],
      ['ACTB', 9120, 9044, 9203, 9087, 9166, 9011],
    ],
  },
  {
    articleId: 'yeast-growth',
    title: '碳源对酵母生长曲线的影响',
    englishTitle: 'How the carbon source shapes the growth curve of yeast',
    authors: '陈默、吴桐',
    summary: '以半乳糖或甘油代替葡萄糖时，延滞期变长，十二小时后的菌体密度也较低。',
    sections: {
      方法: '在 30 °C 振荡培养，每四小时测定一次 OD600。',
      结果: '葡萄糖组最先进入对数期，甘油组在观察期内没有到达平台期。',
      讨论: '比较不同菌株之前，应先固定碳源与起始密度。',
    },
    accession: 'VDA-1002',
    datasetTitle: '三种碳源下酵母的 OD600 读数',
    fileName: 'yeast-od600.csv',
    table: [
      ['hours', 'glucose', 'galactose', 'glycerol'],
      [0, 0.05, 0.05, 0.05],
      [4, 0.21, 0.11, 0.07],
      [8, 0.94, 0.42, 0.14],
      [12, 1.62, 1.08, 0.31],
    ],
  },
]

/** Every word must be there. Without a word, all are found. */
export function searchStudies(query = ''): Study[] {
  // An empty query splits into one empty word, which every text includes, so all studies are
  // found.
  const words = query.toLowerCase().split(/\s+/)
  return studies.filter(({ title, englishTitle, summary, accession, datasetTitle }) => {
    // Authors and sections aren't searched. The fields are joined by spaces, so that no word
    // matches across two of them. `HYPOXIA` is lowered to `hypoxia` and finds VDA-1001 alone.
    const text = [title, englishTitle, summary, accession, datasetTitle].join(' ').toLowerCase()
    return words.every(word => text.includes(word))
  })
}

export function tableFile({ table }: Study, separator = ','): string {
  // Every row ends in a newline, also the last: `4,0.21,0.11,0.07` and a break. Cells aren't
  // quoted, so none may hold the separator.
  return table.map(row => `${row.join(separator)}\n`).join('')
}
