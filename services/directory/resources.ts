/**
 * Holds the directory of scientific databases, journals and publishers as plain data, with nothing
 * computed. Each resource is one tuple, grouped under a category that gives its rows their type
 * and their headings in two languages. The places in a tuple carry the meaning, and since they are
 * all strings, two swapped values still compile: the English name comes before the Chinese one,
 * but the Chinese description before the English one. Only the aliases may be left out, being
 * last; the other six places must be filled, even for a resource without a Chinese name of its
 * own.
 */
type Row = [
  code: string,
  name: string,
  chineseName: string,
  url: string,
  chinese: string,
  english: string,
  aliases?: string,
]

/**
 * What is said here holds for all rows of the category, as a row has no type field of its own. A
 * resource of another type therefore needs a category that fits it, not an exception in its row.
 * The table is one exported array that all importing modules share, and neither it nor its
 * categories are readonly, so sorting or changing it in place would alter it for every other
 * reader; copy it first. `Row` isn't exported, and another module can name it as
 * `Category['rows'][number]`.
 */
export interface Category {
  /**
   * Tells the categories apart, which the types below can't do, as several categories are
   * 'database' with 'general'. It is a plain string, so the compiler notices neither a duplicate
   * nor a misspelling, and a new category needs a code that the table doesn't have yet. Rows have
   * codes of their own: the category 'journals' holds the resource 'nature', and the resource
   * 'protein-atlas' stands under 'expression', not under 'proteins'. A row's code can't be worked
   * out from its name either, as 'nar' for Nucleic Acids Research shows.
   */
  code: string
  /**
   * Both languages are required, so a category with one heading doesn't compile. The keys contain
   * a hyphen and have to be read with brackets, as in `names['zh-CN']`. A third language would
   * take a key here, after which the compiler points out each category that lacks it. The rows
   * wouldn't follow by themselves, because they keep their names and descriptions by position and
   * not by language key; they would need new places in the tuple, and these would have to go
   * before the optional aliases or be optional too.
   */
  names: { 'zh-CN': string; 'en-US': string }
  /**
   * Describes the resources in the category and not its subject. The category for literature
   * search is a 'database' like those for sequences or proteins, so PubMed and bioRxiv count as
   * databases, while the papers' own journals stand under 'journal'. Two categories share
   * 'journal', so filtering by this field alone brings back research and review journals together.
   * A publisher and its journals are separate resources with separate codes: 'plos' is under
   * 'publisher' and 'plos-biology' under 'journal', and no field links the two.
   */
  resourceType: 'database' | 'journal' | 'publisher'
  /**
   * Separates the two categories of journals: 'research' for those such as Cell, 'review' for
   * those such as Trends in Cell Biology. The databases and the publishers are all 'general'. The
   * type doesn't tie this field to `resourceType`, so a publisher marked 'review' would compile;
   * whoever adds a category has to keep the pairs sensible. A filter for 'research' finds journals
   * only, and leaves out the databases even where they hold research data or papers.
   */
  contentType: 'general' | 'research' | 'review'
  /**
   * Kept in the order they are written, which isn't alphabetical: GenBank, RefSeq and then the
   * European Nucleotide Archive. Each resource is listed once, in a single category, and its code
   * is used by no other row. Several aliases share one string with spaces between them, as in 'GSA
   * NGDC'. A row without aliases, such as eLife's, has six elements, so reading the seventh gives
   * undefined and not an empty text; code that joins the fields has to allow for that, or the word
   * 'undefined' ends up in the result.
   */
  rows: Row[]
}

// biome-ignore format: one resource a line
export const categories: Category[] = [
  {
    code: 'sequences',
    names: { 'zh-CN': '序列与基因组', 'en-US': 'Sequences and genomes' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['genbank', 'GenBank', '基因序列库', 'https://www.ncbi.nlm.nih.gov/genbank/', '公开提交的核酸序列及注释', 'Publicly submitted nucleotide sequences with annotation', 'DNA nucleotide'],
      ['refseq', 'RefSeq', '参考序列库', 'https://www.ncbi.nlm.nih.gov/refseq/', '经过整理的基因组、转录本和蛋白参考序列', 'Curated reference genomes, transcripts and proteins', 'genome'],
      ['ena', 'European Nucleotide Archive', '欧洲核酸档案库', 'https://www.ebi.ac.uk/ena/browser/', '原始测序数据、组装和注释', 'Raw reads, assemblies and annotation', 'ENA sequencing'],
      ['ddbj', 'DNA Data Bank of Japan', '日本 DNA 数据库', 'https://www.ddbj.nig.ac.jp/', '接收并发布核酸序列', 'Accepts and publishes nucleotide sequences', 'DDBJ'],
      ['sra', 'Sequence Read Archive', '测序读段档案库', 'https://www.ncbi.nlm.nih.gov/sra', '高通量测序的原始读段', 'Raw reads from high-throughput sequencing', 'SRA FASTQ'],
      ['gsa', 'Genome Sequence Archive', '组学原始数据归档库', 'https://ngdc.cncb.ac.cn/gsa/', '国家基因组科学数据中心的测序数据归档', 'Sequencing archive of China’s national genomics data centre', 'GSA NGDC'],
      ['ensembl', 'Ensembl', '', 'https://www.ensembl.org/', '脊椎动物基因组的注释与比较', 'Annotation and comparison of vertebrate genomes', 'genome'],
      ['ucsc', 'UCSC Genome Browser', 'UCSC 基因组浏览器', 'https://genome.ucsc.edu/', '沿基因组坐标查看各类注释', 'Annotation tracks along genome coordinates', 'genome'],
      ['rfam', 'Rfam', '', 'https://rfam.org/', '非编码 RNA 家族及其比对', 'Families of non-coding RNA and their alignments', 'RNA'],
    ],
  },
  {
    code: 'proteins',
    names: { 'zh-CN': '蛋白质与结构', 'en-US': 'Proteins and structures' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['uniprot', 'UniProt', '', 'https://www.uniprot.org/', '蛋白序列及其功能注释', 'Protein sequences and what they do', 'Swiss-Prot'],
      ['rcsb-pdb', 'RCSB Protein Data Bank', '蛋白质结构数据库', 'https://www.rcsb.org/', '实验测定的蛋白结构和核酸结构', 'Experimentally determined protein structures and nucleic acid structures', 'PDB'],
      ['alphafold-db', 'AlphaFold Protein Structure Database', 'AlphaFold 结构库', 'https://alphafold.ebi.ac.uk/', '预测的蛋白结构及其置信度', 'Predicted protein structures with confidence scores', 'AFDB'],
      ['emdb', 'Electron Microscopy Data Bank', '电镜数据库', 'https://www.ebi.ac.uk/emdb/', '冷冻电镜密度图', 'Density maps from electron microscopy', 'EMDB cryo-EM'],
      ['interpro', 'InterPro', '', 'https://www.ebi.ac.uk/interpro/', '蛋白家族、结构域和功能位点', 'Protein families, domains and sites', 'Pfam'],
      ['string', 'STRING', '', 'https://string-db.org/', '蛋白之间已知和预测的关联网络', 'Known and predicted networks between proteins', 'PPI'],
      ['pride', 'PRIDE', '', 'https://www.ebi.ac.uk/pride/', '质谱蛋白质组学数据', 'Mass spectrometry proteomics data', 'proteomics'],
      ['brenda', 'BRENDA', '', 'https://www.brenda-enzymes.org/', '酶的底物、动力学参数和抑制剂', 'Substrates, kinetics and inhibitors of enzymes', 'enzyme'],
    ],
  },
  {
    code: 'expression',
    names: { 'zh-CN': '表达与通路', 'en-US': 'Expression and pathways' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['geo', 'Gene Expression Omnibus', '基因表达综合库', 'https://www.ncbi.nlm.nih.gov/geo/', '芯片和测序的基因表达数据集', 'Gene expression data sets from arrays and sequencing', 'GEO RNA-seq'],
      ['gtex', 'GTEx Portal', '', 'https://gtexportal.org/', '人体各组织的基因表达及其遗传调控', 'Gene expression and its genetic control across human tissues', 'eQTL'],
      ['protein-atlas', 'Human Protein Atlas', '人类蛋白质图谱', 'https://www.proteinatlas.org/', '蛋白在组织和细胞中的分布', 'Where proteins occur in tissues and cells', 'HPA'],
      ['encode', 'ENCODE', '', 'https://www.encodeproject.org/', '基因组功能元件的实验数据', 'Experiments on functional elements of the genome', 'ChIP-seq'],
      ['kegg', 'KEGG', '京都基因与基因组百科全书', 'https://www.kegg.jp/', '代谢与信号通路图', 'Maps of metabolic and signalling pathways', 'pathway'],
      ['reactome', 'Reactome', '', 'https://reactome.org/', '人工整理的人类反应与通路', 'Hand-curated human reactions and pathways', 'pathway'],
      ['gene-ontology', 'Gene Ontology', '基因本体', 'https://geneontology.org/', '描述基因功能的术语和注释', 'Terms and annotations for gene function', 'GO enrichment'],
    ],
  },
  {
    code: 'medicine',
    names: { 'zh-CN': '变异、药物与疾病', 'en-US': 'Variants, drugs and disease' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['clinvar', 'ClinVar', '', 'https://www.ncbi.nlm.nih.gov/clinvar/', '人类变异及其临床意义', 'Human variants and their clinical meaning', 'variant'],
      ['gnomad', 'gnomAD', '', 'https://gnomad.broadinstitute.org/', '人群中的变异频率', 'Variant frequencies in populations', 'variant'],
      ['omim', 'OMIM', '在线人类孟德尔遗传', 'https://www.omim.org/', '人类基因与遗传病', 'Human genes and inherited disorders', 'Mendelian'],
      ['cbioportal', 'cBioPortal', '', 'https://www.cbioportal.org/', '浏览肿瘤基因组研究', 'Explores cancer genomics studies', 'TCGA'],
      ['pubchem', 'PubChem', '', 'https://pubchem.ncbi.nlm.nih.gov/', '化合物的结构、性质和活性', 'Structures, properties and activities of compounds', 'chemistry'],
      ['chembl', 'ChEMBL', '', 'https://www.ebi.ac.uk/chembl/', '类药分子对靶点的活性', 'Activities of drug-like molecules on their targets', 'IC50'],
      ['clinicaltrials', 'ClinicalTrials.gov', '', 'https://clinicaltrials.gov/', '临床试验的注册信息和结果', 'Registrations and results of clinical trials', 'NCT'],
    ],
  },
  {
    code: 'organisms',
    names: { 'zh-CN': '模式生物', 'en-US': 'Model organisms' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['mgi', 'Mouse Genome Informatics', '小鼠基因组信息库', 'https://www.informatics.jax.org/', '小鼠的基因、品系和表型', 'Genes, strains and phenotypes of the mouse', 'MGI'],
      ['flybase', 'FlyBase', '', 'https://flybase.org/', '果蝇的基因与品系', 'Genes and stocks of the fruit fly', 'Drosophila'],
      ['zfin', 'ZFIN', '', 'https://zfin.org/', '斑马鱼的基因、突变体和表达', 'Genes, mutants and expression in zebrafish', 'Danio'],
      ['sgd', 'Saccharomyces Genome Database', '酵母基因组数据库', 'https://www.yeastgenome.org/', '酿酒酵母的基因与表型', 'Genes and phenotypes of budding yeast', 'SGD'],
      ['tair', 'TAIR', '拟南芥信息资源', 'https://www.arabidopsis.org/', '拟南芥的基因注释与种质', 'Gene annotation and germplasm of thale cress', 'Arabidopsis'],
    ],
  },
  {
    code: 'literature',
    names: { 'zh-CN': '文献检索', 'en-US': 'Literature search' },
    resourceType: 'database',
    contentType: 'general',
    rows: [
      ['pubmed', 'PubMed', '', 'https://pubmed.ncbi.nlm.nih.gov/', '生物医学文献的题录和摘要', 'Citations and abstracts of biomedical papers', 'MEDLINE'],
      ['europe-pmc', 'Europe PMC', '', 'https://europepmc.org/', '生命科学文献的摘要与开放全文', 'Abstracts and open full texts in the life sciences', 'PMC'],
      ['biorxiv', 'bioRxiv', '', 'https://www.biorxiv.org/', '生物学预印本', 'Preprints in biology', 'preprint'],
    ],
  },
  {
    code: 'journals',
    names: { 'zh-CN': '研究期刊', 'en-US': 'Research journals' },
    resourceType: 'journal',
    contentType: 'research',
    rows: [
      ['nature', 'Nature', '自然', 'https://www.nature.com/', '各学科的研究论文，每周出版', 'Weekly research across the sciences'],
      ['science', 'Science', '科学', 'https://www.science.org/journal/science', '各学科的研究论文与科学新闻', 'Research and news across the sciences'],
      ['cell', 'Cell', '细胞', 'https://www.cell.com/cell/home', '实验生物学各领域的研究', 'Research throughout experimental biology'],
      ['pnas', 'Proceedings of the National Academy of Sciences', '美国国家科学院院刊', 'https://www.pnas.org/', '生物、物理和社会科学研究', 'Biological, physical and social sciences', 'PNAS'],
      ['elife', 'eLife', '', 'https://elifesciences.org/', '附公开评审意见的生命科学论文', 'Life science papers with public reviews'],
      ['plos-biology', 'PLOS Biology', '', 'https://journals.plos.org/plosbiology/', '开放获取的生物学研究', 'Open-access research in biology'],
      ['nature-methods', 'Nature Methods', '自然·方法', 'https://www.nature.com/nmeth/', '新的实验与计算方法', 'New laboratory and computational methods'],
      ['nar', 'Nucleic Acids Research', '核酸研究', 'https://academic.oup.com/nar', '核酸研究，每年有数据库专刊', 'Nucleic acid research, with a yearly database issue', 'NAR'],
      ['bioinformatics', 'Bioinformatics', '生物信息学', 'https://academic.oup.com/bioinformatics', '计算生物学的算法和软件', 'Algorithms and software for computational biology'],
      ['cell-research', 'Cell Research', '细胞研究', 'https://www.nature.com/cr/', '分子与细胞生物学研究', 'Molecular and cell biology'],
      ['lancet', 'The Lancet', '柳叶刀', 'https://www.thelancet.com/', '临床医学与全球健康', 'Clinical medicine and global health'],
      ['nejm', 'The New England Journal of Medicine', '新英格兰医学杂志', 'https://www.nejm.org/', '临床研究与病例', 'Clinical studies and cases', 'NEJM'],
    ],
  },
  {
    code: 'reviews',
    names: { 'zh-CN': '综述期刊', 'en-US': 'Review journals' },
    resourceType: 'journal',
    contentType: 'review',
    rows: [
      ['nature-reviews-genetics', 'Nature Reviews Genetics', '自然综述·遗传学', 'https://www.nature.com/nrg/', '遗传学与基因组学综述', 'Reviews of genetics and genomics'],
      ['annual-review-biochemistry', 'Annual Review of Biochemistry', '生物化学年评', 'https://www.annualreviews.org/journal/biochem', '生物化学各领域的年度综述', 'Yearly reviews of biochemistry'],
      ['trends-cell-biology', 'Trends in Cell Biology', '细胞生物学趋势', 'https://www.cell.com/trends/cell-biology/home', '细胞生物学的短篇综述与观点', 'Short reviews and opinions in cell biology'],
    ],
  },
  {
    code: 'publishers',
    names: { 'zh-CN': '出版机构', 'en-US': 'Publishers' },
    resourceType: 'publisher',
    contentType: 'general',
    rows: [
      ['springer-nature', 'Springer Nature', '施普林格·自然', 'https://www.springernature.com/', '出版期刊和学术图书', 'Publishes journals and academic books'],
      ['elsevier', 'Elsevier', '爱思唯尔', 'https://www.elsevier.com/', '出版科学与医学期刊', 'Publishes scientific and medical journals', 'ScienceDirect'],
      ['wiley', 'Wiley', '威立', 'https://onlinelibrary.wiley.com/', '出版众多学会的期刊', 'Publishes the journals of many societies'],
      ['oup', 'Oxford University Press', '牛津大学出版社', 'https://academic.oup.com/', '大学出版社的期刊与专著', 'Journals and monographs of a university press', 'OUP'],
      ['plos', 'PLOS', '公共科学图书馆', 'https://plos.org/', '非营利的开放获取出版机构', 'A non-profit open-access publisher'],
      ['cshl-press', 'Cold Spring Harbor Laboratory Press', '冷泉港实验室出版社', 'https://www.cshlpress.com/', '分子生物学期刊与实验手册', 'Molecular biology journals and laboratory manuals', 'CSHL'],
    ],
  },
]
