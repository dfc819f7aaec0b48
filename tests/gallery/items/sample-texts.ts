/**
 * Supplies the long sample texts and a generated figure for the item samples. The report mixes
 * regular Markdown with irregular input, such as a heading without a space, two table rows on one
 * line and an unclosed formula. `String.raw` keeps the backslashes of the formulas; backticks are
 * inserted through `${}` because escaping them would leave the backslash in the text.
 */
export const report = String.raw`##差异表达结果
高脂饮食组共有 **1,284** 个差异基因（校正后 $p < 0.05$），其中 731 个上调[^deseq]。[[cite:1]]
完整的表在 [deseq2.csv](results/deseq2.csv:12)，做法见[方法](#方法)与 www.example.org/deseq2 。
| 基因 | 功能 | log2FC | 校正 p |
|---|---|---:|---:|
| *Cidea* | 脂滴融合 | +5.82 | 1.4e−41 || *Cyp4a14* | 脂肪酸 ω-氧化 | +4.37 | 8.9e−38 |

1️⃣ 质控 ✅　2️⃣ 比对 ✅　3️⃣ 富集 ⚠️　⭐ 📄 📖 💡 ℹ️ 🚀 🏠 🔗 📌 🚩 🔍 💬 📁 ⚙️ ⚡ 🔑 ❌

- [x] 重画火山图
- [ ] 更新 ~~summary.md~~ ${'`report.md`'}

> 样本 M07 文库偏小，但 PCA 中没有离群。试剂 $5 至 $6。

### 方法

$$
\hat\mu_{ij} = s_j \cdot 2^{\sum_r x_{jr}\beta_{ir}} + \sqrt{\frac{\alpha_i}{n}}
$$

${'```'}r
# 1️⃣ 按批次校正 ✅
dds <- DESeqDataSetFromMatrix(counts, metadata, design = ~ batch + diet)
res <- results(DESeq(dds), contrast = c("diet", "HFD", "chow"), alpha = 0.05)
${'```'}

${'```'}
import pandas as pd
def load(path): return pd.read_csv(path, index_col=0)
${'```'}

写错的公式 $\frac{1$ 只影响自己；<b>HTML</b> 仍是文字；![火山图的说明](https://example.org/v.png)。

[^deseq]: DESeq2 1.44，Wald 检验。
`

/**
 * The header counts must fit the lines: two context lines and one removal make 3 old lines, two
 * context lines and two additions make 4 new ones.
 */
export const diff = `@@ -41,3 +41,4 @@ volcano <- function(res) {
   res$group <- "ns"
-  res$group[res$padj < 0.05] <- "sig"
+  res$group[res$padj < 0.05 & res$log2FC >  1] <- "up"
+  res$group[res$padj < 0.05 & res$log2FC < -1] <- "down"
   ggplot(res, aes(log2FC, -log10(padj))) +
`

export function numberedLines(count: number): string {
  return Array.from({ length: count }, (_, index) => `sample_M${index + 1}.fastq.gz`).join('\n')
}

/** A volcano plot of 1600 × 1000. */
export function drawFigure(): string {
  // Sines stand in for random numbers, so the figure is identical on every load.
  const dots = Array.from({ length: 400 }, (_, index) => {
    // Cubing keeps the sign and pulls values towards 0, which crowds the dots in the middle. The
    // result lies between -700 and 700, so `cx` stays within 100 and 1500.
    const x = Math.sin(index * 12.9) ** 3 * 700
    // At most 700 × 1.3 + 39 = 949, which keeps `cy` at 21 or more and the dots inside the
    // picture.
    const height = Math.abs(x) * (0.3 + Math.abs(Math.sin(index * 7.7))) + (index % 40)
    const colour = Math.abs(x) < 150 ? '#859496' : x > 0 ? '#a83e4f' : '#2c65a3'
    return `<circle cx="${800 + x}" cy="${970 - height}" r="8" fill="${colour}"/>`
  })
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="1600" height="1000">${dots.join('')}</svg>`
  // `btoa` accepts only characters up to U+00FF, so any text added to the drawing would have to
  // keep to that range.
  return `data:image/svg+xml;base64,${btoa(svg)}`
}
