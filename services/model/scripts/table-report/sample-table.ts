export const samplePath = '示例数据/生长曲线.csv'

/** Made-up optical densities of three strains, for a folder that has no table of its own. */
export const sampleTable = `时间（小时）,野生型,敲除株,回补株
0,0.05,0.05,0.05
1,0.08,0.06,0.07
2,0.16,0.09,0.14
3,0.33,0.14,0.28
4,0.61,0.23,0.52
5,0.94,0.36,0.83
6,1.21,0.52,1.10
7,1.38,0.67,1.29
8,1.46,0.79,1.39
9,1.50,0.87,1.44
10,1.51,0.91,1.46
`
