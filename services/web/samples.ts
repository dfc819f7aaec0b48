import type { MethodNotes } from './method-notes.ts'

interface SampleDependencies {
  methodNotes: MethodNotes
}

const notes = [
  {
    name: 'rna-seq-normalization',
    title: 'RNA-seq 计数的标准化：CPM、TPM 与中位数比值法',
    summary: 'TPM 适合比较同一样本内的基因；差异表达分析应从原始计数出发，再校正文库组成。',
    points: [
      'CPM 只校正测序深度；TPM 先按转录本长度校正，再使每个样本的总和为一百万。',
      '中位数比值法假定多数基因没有变化，因此不易受少数高表达基因的影响。',
      '基于负二项分布的检验需要原始计数，不应输入 TPM。',
    ],
  },
  {
    name: 'multiple-testing',
    title: '多重检验校正与错误发现率（FDR）',
    summary: '同时检验成千上万个基因时，应报告校正后的 p 值，并同时给出效应量。',
    points: [
      '对一万个没有差异的基因按 p < 0.05 筛选，平均会得到五百个假阳性。',
      'Bonferroni 校正控制出现任何假阳性的概率；Benjamini–Hochberg 方法控制假阳性在发现中的期望比例。',
      '阈值应在看到结果之前确定。',
    ],
  },
  {
    name: 'qpcr-relative-quantification',
    title: 'qPCR 相对定量：ΔΔCt 法',
    summary: '相对表达量为 2 的 −ΔΔCt 次方，前提是目的基因与内参基因的扩增效率都接近 100%。',
    points: [
      'ΔCt 是目的基因与内参基因的 Ct 之差；ΔΔCt 是处理组与对照组的 ΔCt 之差。',
      '先对技术重复取平均，再以生物学重复为单位，在 ΔCt 上做统计检验。',
      '内参基因的表达不能受处理的影响。',
    ],
  },
  {
    name: 'batch-effects',
    title: '批次效应的发现与处理',
    summary: '用主成分分析（PCA）检查样本是否按批次聚集；批次与分组完全重合时，二者无法区分。',
    points: [
      '设计实验时，让每个批次都包含各个分组。',
      '做检验时把批次作为协变量放入模型；去除批次后的数值主要用于作图。',
    ],
  },
]

export function addWebSamples({ methodNotes }: SampleDependencies): void {
  for (const { name, title, summary, points } of notes) {
    methodNotes.add({
      // A reserved domain: a link that the model cites can't lead to anybody's page.
      url: `https://methods.virelo.example/${name}`,
      title: `${title}（演示资料）`,
      summary,
      content: `# ${title}\n\n${summary}\n\n${points.map(point => `- ${point}`).join('\n')}\n`,
    })
  }
}
