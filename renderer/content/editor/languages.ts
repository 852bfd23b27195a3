/** Which language a file is in, told by its name. The grammars themselves come with the editor. */
import { folderBaseName } from '#renderer/foundation/page/paths.ts'

interface Language {
  /** As people call it. */
  label: string
  /** How names of such files end. */
  ends: readonly string[]
  /** Whole names, and the beginnings of some. */
  names?: readonly string[]
  begins?: string
}

const ends = (text: string) => text.split(' ').map((end) => `.${end}`)

const languages = {
  typescript: { label: 'TypeScript', ends: ends('ts tsx mts cts') },
  javascript: { label: 'JavaScript', ends: ends('js jsx es6 mjs cjs') },
  rust: { label: 'Rust', ends: ends('rs rlib') },
  python: { label: 'Python', ends: ends('py pyi pyw rpy cpy gyp gypi') },
  go: { label: 'Go', ends: ends('go') },
  markdown: { label: 'Markdown', ends: ends('md markdown mdown mkdn mkd mdwn mdtxt mdtext mdx') },
  shell: { label: 'Shell', ends: ends('sh zsh bash') },
  yaml: { label: 'YAML', ends: ends('yaml yml') },
  css: { label: 'CSS', ends: ends('css') },
  html: { label: 'HTML', ends: ends('html htm shtml xhtml mdoc jsp asp aspx jshtm') },
  java: { label: 'Java', ends: ends('java jav') },
  cpp: { label: 'C++', ends: ends('c h cpp cc cxx hpp hh hxx') },
  swift: { label: 'Swift', ends: ends('swift') },
  ini: { label: 'INI', ends: ends('ini properties gitconfig editorconfig') },
  json: {
    label: 'JSON',
    ends: ends('json jsonc json5 webmanifest prettierrc babelrc eslintrc swcrc har'),
  },
  toml: { label: 'TOML', ends: ends('toml') },
  sql: { label: 'SQL', ends: ends('sql ddl dml') },
  dockerfile: {
    label: 'Dockerfile',
    ends: ends('dockerfile'),
    names: ['dockerfile', 'containerfile'],
    begins: 'dockerfile.',
  },
  scss: { label: 'SCSS', ends: ends('scss') },
  less: { label: 'Less', ends: ends('less') },
  xml: { label: 'XML', ends: ends('xml xsd dtd svg xsl xslt xaml csproj props targets plist') },
  ruby: {
    label: 'Ruby',
    ends: ends('rb rbx rjs rake gemspec'),
    names: ['gemfile', 'rakefile', 'podfile', 'vagrantfile'],
  },
  kotlin: { label: 'Kotlin', ends: ends('kt kts') },
  csharp: { label: 'C#', ends: ends('cs csx cake') },
  php: { label: 'PHP', ends: ends('php php4 php5 phtml ctp') },
  graphql: { label: 'GraphQL', ends: ends('graphql gql') },
  plaintext: { label: 'Plain Text', ends: [] },
} satisfies Record<string, Language>

export type LanguageId = keyof typeof languages

const all = Object.entries(languages) as [LanguageId, Language][]

export function resolveLanguageId(path: string): LanguageId {
  const name = folderBaseName(path).toLowerCase()
  const isNamed = ([, { names, begins }]: (typeof all)[number]) =>
    names?.includes(name) || (begins !== undefined && name.startsWith(begins))
  const found = all.find(isNamed) ?? all.find(([, { ends }]) => ends.some((end) => name.endsWith(end)))
  return found?.[0] ?? 'plaintext'
}

export const languageLabel = (id: string): string => (id in languages ? languages[id as LanguageId].label : id)
