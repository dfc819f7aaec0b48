/*
 * Defines the applications on offer, each as form fields and, where it can run, a command.
 * manifestOf publishes the fields, checkParams and checkSources test a submission against them,
 * and command turns the checked text into an argument list. Each sequence input lies in the job's
 * folder under its field key, so the commands name fixed files, and renaming such a key means
 * changing the command too. readApplication finds an application by id.
 */
import { HttpRefusal } from '../http/http-refusal.ts'
import { type Application, badParameter, type FormField } from './application.ts'

const jobName: FormField = { key: 'job_name', label: '任务名称', type: 'text', help_text: '留空则使用应用名称。' }
/**
 * Only a heading in the form: fits accepts no value for this type, so a submission that sends
 * advanced as a parameter is refused.
 */
const advanced: FormField = { key: 'advanced', label: '高级设置', type: 'toggle_section' }
const pasteOrChoose = '粘贴 FASTA 文本，或选择共享文件。'

/**
 * Tests for undefined and not for any falsy value, so '0' still counts: iterations of 0 gives
 * --maxiterate 0. A parameter left out adds no words, and the program's own default applies.
 */
const option = (name: string, value: string | undefined) => (value === undefined ? [] : [name, value])

// MAFFT is a shell script that reads its own arguments, so only these reach it.
const mafftFlags = ['--reorder', '--anysymbol', '--amino', '--nuc', '--adjustdirection']

const mafft: Application = {
  id: 'mafft',
  name: 'MAFFT',
  description: '蛋白或核酸的多序列比对。',
  version: '1',
  points: 2,
  fields: [
    jobName,
    {
      key: 'sequences',
      label: '序列',
      type: 'query_source',
      required: true,
      file_input_key: 'sequences_file',
      help_text: pasteOrChoose,
    },
    {
      key: 'strategy',
      label: '比对策略',
      type: 'select',
      required: true,
      default_value: 'auto',
      options: [
        { label: '自动选择', value: 'auto' },
        { label: 'L-INS-i（局部相似）', value: 'localpair' },
        { label: 'G-INS-i（全长相似）', value: 'globalpair' },
      ],
    },
    advanced,
    {
      key: 'iterations',
      label: '迭代次数',
      type: 'integer',
      default_value: 1000,
      minimum: 0,
      maximum: 1000,
      visible_when: 'strategy=localpair|globalpair',
      help_text: '仅用于 L-INS-i 和 G-INS-i。',
    },
    {
      key: 'flags',
      label: '其他选项',
      type: 'text',
      forbidden_tokens: ['--thread', '--out'],
      help_text: `可用：${mafftFlags.join(' ')}`,
    },
  ],
  program: {
    // checkParams doesn't fill in a field's default_value, so a missing strategy gets auto here. A
    // strategy that was sent is one of the select's values, which keeps other text out of the
    // option built from it.
    command({ strategy = 'auto', iterations, flags = '' }) {
      const words = flags.split(/\s+/).filter(Boolean)
      // Words are compared whole, so --thread or a file name is refused. Empty text leaves no
      // words and passes.
      if (!words.every(word => mafftFlags.includes(word))) throw badParameter('flags')
      // With localpair, 1000 and --reorder this gives mafft --localpair --maxiterate 1000
      // --reorder sequences.fasta.
      return ['mafft', `--${strategy}`, ...option('--maxiterate', iterations), ...words, 'sequences.fasta']
    },
    stdout: 'alignment.fasta',
    results: ['alignment.fasta'],
  },
}

const cdhit: Application = {
  id: 'cdhit',
  name: 'CD-HIT',
  description: '按一致度聚类蛋白序列，去除冗余。',
  version: '1',
  points: 1,
  fields: [
    jobName,
    { key: 'sequences', label: '蛋白序列', type: 'db_file', required: true },
    {
      key: 'identity',
      label: '一致度阈值',
      type: 'number',
      required: true,
      default_value: 0.9,
      minimum: 0.4,
      maximum: 1,
    },
    {
      key: 'word_length',
      label: '词长',
      type: 'integer',
      default_value: 5,
      minimum: 2,
      maximum: 5,
      conditional_ranges: [
        { when: 'identity<0.5', maximum: 2 },
        { when: 'identity>=0.5 && identity<0.6', maximum: 3 },
        { when: 'identity>=0.6 && identity<0.7', maximum: 4 },
      ],
      help_text: '一致度低于 0.7、0.6、0.5 时，词长最多为 4、3、2。',
    },
    advanced,
    { key: 'local', label: '按局部比对计算一致度', type: 'boolean', default_value: false },
    {
      key: 'coverage',
      label: '较短序列的覆盖度',
      type: 'number',
      minimum: 0.1,
      maximum: 1,
      visible_when: 'local',
      required_when: 'local',
      help_text: '局部比对时必填，否则请留空。',
    },
    {
      key: 'length_ratio',
      label: '最小长度比',
      type: 'number',
      minimum: 0,
      maximum: 1,
      visible_when: '!local',
      help_text: '局部比对时请留空。',
    },
  ],
  program: {
    command({ identity, word_length, local, coverage, length_ratio }) {
      // checkParams looks at one value at a time, so the rule that joins local and coverage is
      // enforced here. Values are text, hence the comparison with 'true'.
      if (local === 'true' && !coverage) throw badParameter('coverage')
      // Only one of the two measures reaches the program: a length_ratio is ignored when local is
      // true, and a coverage when it isn't.
      const measure = local === 'true' ? ['-G', '0', ...option('-aS', coverage)] : option('-s', length_ratio)
      const files = ['-i', 'sequences.fasta', '-o', 'clusters.fasta']
      // CD-HIT writes its cluster list beside the -o file with .clstr added, which is where the
      // second result comes from. An identity of 0.90 arrives as 0.9, since checkParams rewrites
      // numbers.
      return ['cd-hit', ...files, '-d', '0', ...option('-c', identity), ...option('-n', word_length), ...measure]
    },
    results: ['clusters.fasta', 'clusters.fasta.clstr'],
  },
}

const hmmer: Application = {
  id: 'hmmer',
  name: 'HMMER',
  description: '用 phmmer 在蛋白序列库中查找同源序列。',
  version: '1',
  points: 1,
  fields: [
    jobName,
    {
      key: 'query',
      label: '查询序列',
      type: 'query_source',
      required: true,
      file_input_key: 'query_file',
      help_text: pasteOrChoose,
    },
    { key: 'database', label: '序列库', type: 'db_file', required: true },
    { key: 'evalue', label: '报告阈值（E 值）', type: 'number', default_value: 10, minimum: 1e-100, maximum: 1000 },
    advanced,
    {
      key: 'inclusion',
      label: '纳入阈值（E 值）',
      type: 'number',
      minimum: 1e-100,
      maximum: 10,
      conditional_ranges: [{ when: 'evalue<=0.01', maximum: 0.01 }],
    },
    {
      key: 'note',
      label: '备注',
      type: 'textarea',
      required_when: 'evalue>10',
      help_text: '写入运行日志。报告阈值大于 10 时请说明原因。',
    },
  ],
  program: {
    // The hit table goes to hits.txt through --tblout, while the readable report goes to standard
    // output and so to report.txt. The query must stand before the database.
    command({ evalue, inclusion }) {
      const thresholds = [...option('-E', evalue), ...option('--incE', inclusion)]
      return ['phmmer', '--cpu', '1', '--tblout', 'hits.txt', ...thresholds, 'query.fasta', 'database.fasta']
    },
    stdout: 'report.txt',
    results: ['hits.txt', 'report.txt'],
  },
}

/**
 * A number or integer field added here needs both bounds, because fits takes a missing one as 0:
 * with a minimum of 1 and no maximum, no value would pass. The last two entries have no program
 * and so take no job from the desktop.
 */
export const applications: Application[] = [
  mafft,
  cdhit,
  hmmer,
  {
    id: 'ligand_docking',
    name: '分子对接',
    description: '把小分子对接到受体口袋。口袋需要在网页端的三维视图中框选。',
    version: '1',
    points: 20,
    fields: [jobName, { key: 'pocket', label: '结合口袋', type: 'structure_box', required: true }],
  },
  {
    id: 'structure_prediction',
    name: '结构预测',
    description: '由氨基酸序列预测蛋白的三维结构。',
    version: '1',
    points: 50,
    inMaintenance: true,
    fields: [jobName, { key: 'sequence', label: '氨基酸序列', type: 'textarea', required: true }],
  },
]

/**
 * Returns the first entry whose id matches exactly, so ids must be unique. Callers never get
 * undefined, as an unknown id throws a 404.
 */
export function readApplication(id: string): Application {
  const application = applications.find(candidate => candidate.id === id)
  if (!application) throw new HttpRefusal(404, 'APP_NOT_FOUND', '应用不存在。')
  return application
}
