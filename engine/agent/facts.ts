/** What a folder tells about itself, without anybody who knows it. */
import type { Inside } from '#engine/workspace/paths.ts'
import { everyFile } from '#engine/workspace/every.ts'
import type { Workspaces } from '#engine/workspace/workspaces.ts'
import { basename } from 'node:path'

/**
 * `lookAround` fills this in once, as a snapshot. Fields that rest on a recognised project file
 * stay null or empty where there is none.
 */
export interface Facts {
  /** What it calls itself, else the folder's name. */
  name: string
  /** Its own words about itself, plain, at most two lines of them, and the file that has them. */
  about: string | null
  /**
   * Null whenever `about` is null, so a reader never names a file without words from it.
   */
  source: string | null
  /** "a Node project", "a Python project"; null when nothing says so. */
  kind: string | null
  files: number
  /**
   * Passed on from the walk's `truncated`. When true, `files`, `language` and `places` speak only
   * for the paths that were listed.
   */
  more: boolean
  /** What it is written in; null when code is not the point of it. */
  language: string | null
  /**
   * At most eight folders of the top level, those with the most files first. `files` counts
   * everything listed below the folder, however deep.
   */
  places: { path: string; files: number; language: string | null; about: string | null }[]
  /** Files at the top, those first that one reads first. */
  top: string[]
  commands: { line: string; does: 'start' | 'test' | 'build' | 'install' }[]
  branch: string | null
  /**
   * Zero also when git's status isn't known, so zero alone doesn't prove that nothing has changed.
   */
  changed: number
}

/**
 * Keys are endings in lower case without the dot. Endings that share a name are counted together,
 * as ts and tsx are.
 */
const languages: Record<string, string> = {
  ts: 'TypeScript',
  tsx: 'TypeScript',
  mts: 'TypeScript',
  js: 'JavaScript',
  jsx: 'JavaScript',
  mjs: 'JavaScript',
  cjs: 'JavaScript',
  py: 'Python',
  rs: 'Rust',
  go: 'Go',
  java: 'Java',
  kt: 'Kotlin',
  swift: 'Swift',
  c: 'C',
  h: 'C',
  cc: 'C++',
  cpp: 'C++',
  hpp: 'C++',
  cs: 'C#',
  rb: 'Ruby',
  php: 'PHP',
  ex: 'Elixir',
  hs: 'Haskell',
  lua: 'Lua',
  sh: 'Shell',
  sql: 'SQL',
  html: 'HTML',
  css: 'CSS',
  scss: 'CSS',
  vue: 'Vue',
  svelte: 'Svelte',
  md: 'Markdown',
  tex: 'LaTeX',
  ipynb: 'notebooks',
  png: 'pictures',
  jpg: 'pictures',
  jpeg: 'pictures',
  svg: 'pictures',
  pdf: 'PDF',
  csv: 'tables',
  json: 'JSON',
  yml: 'YAML',
  yaml: 'YAML',
}
/** Of these one doesn't say that something is written in them. */
const notes = new Set(['Markdown', 'JSON', 'YAML', 'pictures', 'PDF', 'tables', 'HTML', 'CSS', 'notebooks'])

/**
 * Takes what follows the last dot of the last path segment: "src/App.TSX" gives "tsx" and so
 * TypeScript, while "Makefile" has no ending and gives null.
 */
export const languageOf = (path: string) => languages[/\.([^./]+)$/.exec(path)?.[1]?.toLowerCase() ?? ''] ?? null

/**
 * The walk, git's status and the listing run side by side, and if one of them rejects, so does the
 * whole. Then `project` reads the project file, the places are described, and the README at the
 * top is read only if the project file had no description.
 */
export async function lookAround(workspaces: Workspaces, inside: Inside, signal: AbortSignal): Promise<Facts> {
  const [{ paths, truncated }, status, entries] = await Promise.all([
    everyFile(inside, workspaces.git, { signal, timeLimit: 1000 }),
    workspaces.git.status(inside.root),
    inside.list(await inside.find('')),
  ])
  // Turns a failed read and a file that isn't UTF-8 text into null, so one unreadable page costs
  // its words and not the whole result.
  const read = (path: string) =>
    workspaces.files.look(inside, path, 64 * 1024).then(
      (file) => (file.encoding === 'utf-8' ? file.content : null),
      () => null,
    )
  const names = entries.filter((entry) => entry.isFile()).map((entry) => entry.name)
  const readme = names.find((name) => /^readme(\.(md|markdown|txt|rst))?$/i.test(name))
  const own = await project(names, read)
  const byPlace = placesOf(paths)
  const places = await Promise.all(
    [...byPlace].slice(0, 8).map(async ([path, inner]) => {
      // Only a readme.md directly in the folder counts, in whatever case: for "Docs" that may be
      // "Docs/README.md", but not "Docs/api/README.md".
      const page = inner.find((each) => each.toLowerCase() === `${path.toLowerCase()}/readme.md`)
      const about = page ? firstWords(await read(page)) : null
      return { path, files: inner.length, language: mostOf(inner), about: about && firstSentence(about) }
    }),
  )
  const words = own.about || !readme ? null : firstWords(await read(readme))
  // `names.sort` below reorders the array itself, so it has to come after the README search and
  // `project`, which take the first match they find in it.
  return {
    name: own.name ?? basename(inside.root),
    about: own.about ?? words,
    source: words ? (readme ?? null) : own.about ? own.source : null,
    kind: own.kind,
    files: paths.length,
    more: truncated,
    language: codeOf(paths),
    places,
    top: names.sort((a, b) => rank(a) - rank(b) || (a < b ? -1 : 1)),
    commands: own.commands,
    branch: status.kind === 'known' ? status.branch : null,
    changed: status.kind === 'known' ? status.files.length : 0,
  }
}

/**
 * Lower comes first: README.md, then package.json, then LICENSE, then .gitignore. Equal ranks are
 * ordered by plain string comparison, which puts capitals before small letters.
 */
const rank = (name: string) =>
  /^readme/i.test(name) ? 0 : /^(license|changelog|contributing)/i.test(name) ? 2 : name.startsWith('.') ? 3 : 1

/**
 * Groups paths by their first segment: "src/a.ts" and "src/run/b.ts" both belong to "src". Files
 * at the top and paths that begin with a dot belong to no place.
 */
function placesOf(paths: readonly string[]) {
  const places = new Map<string, string[]>()
  for (const path of paths) {
    const end = path.indexOf('/')
    if (end < 0 || path.startsWith('.')) continue
    const place = path.slice(0, end)
    const inner = places.get(place) ?? []
    inner.push(path)
    places.set(place, inner)
  }
  // A Map is iterated in the order of insertion, so it is built anew from the sorted pairs.
  // `lookAround` relies on this when it takes the first eight.
  return new Map([...places].sort(([, a], [, b]) => b.length - a.length))
}

/** The most used language, if a good part of the files are code at all. */
function codeOf(paths: readonly string[]): string | null {
  const seen = paths.filter((path) => !path.startsWith('.'))
  const first = byNumber(seen).find((name) => !notes.has(name))
  // A fifth is enough: with 100 files, 20 in TypeScript give "TypeScript" and 19 give null. Files
  // with unknown endings count towards the 100, and so do notes, even though a note can't be the
  // answer.
  return first && seen.filter((path) => languageOf(path) === first).length * 5 >= seen.length ? first : null
}

/**
 * Files without a known language are left out. Languages with equal counts keep the order in which
 * they were first met, as the sort is stable.
 */
function byNumber(paths: readonly string[]): string[] {
  const counts = new Map<string, number>()
  for (const path of paths) {
    const language = languageOf(path)
    if (language) counts.set(language, (counts.get(language) ?? 0) + 1)
  }
  return [...counts].sort(([, a], [, b]) => b - a).map(([name]) => name)
}

/** The language of at least half of them. */
function mostOf(paths: readonly string[]): string | null {
  const [first] = byNumber(paths)
  // Unlike `codeOf` this accepts notes too, so a folder of pages can be "Markdown". Of ten files
  // five are enough, four are not.
  return first && paths.filter((path) => languageOf(path) === first).length * 2 >= paths.length ? first : null
}

type Own = Pick<Facts, 'about' | 'source' | 'kind' | 'commands'> & { name: string | null }

/**
 * The first project file found decides and returns at once: package.json, Cargo.toml, go.mod, then
 * Python. A Makefile is only looked at when none of these is there, so a Node project with one
 * gets no `make` commands.
 */
async function project(names: string[], read: (path: string) => Promise<string | null>): Promise<Own> {
  const has = (name: string) => names.includes(name)
  const own: Own = { name: null, about: null, source: null, kind: null, commands: [] }
  const add = (does: Facts['commands'][number]['does'], line: string) => own.commands.push({ does, line })
  if (has('package.json')) {
    own.kind = 'a Node project'
    own.source = 'package.json'
    // The lock file tells the manager. If several lie there the first in this order wins, and
    // without one it is npm.
    const manager = has('pnpm-lock.yaml')
      ? 'pnpm'
      : has('yarn.lock')
        ? 'yarn'
        : has('bun.lock') || has('bun.lockb')
          ? 'bun'
          : 'npm'
    // `parse` gives an empty object for broken JSON, so the kind and the install command hold even
    // then; only name, description and scripts are lost.
    const json = parse(await read('package.json'))
    // npm begins each project with a test that only says that there is none.
    const scripts = Object.entries((json.scripts as object | undefined) ?? {}).flatMap(([name, line]) =>
      /no test specified/.test(String(line)) ? [] : name,
    )
    if (typeof json.name === 'string') own.name = json.name
    if (typeof json.description === 'string' && json.description.trim()) own.about = plain(json.description)
    add('install', `${manager} install`)
    // Only one script becomes the start command, by this order and not by that of the file.
    // "start" has a short form; "dev" and "serve" need `run`.
    const start = ['start', 'dev', 'serve'].find((name) => scripts.includes(name))
    if (start) add('start', start === 'start' ? `${manager} start` : `${manager} run ${start}`)
    if (scripts.includes('test')) add('test', `${manager} test`)
    if (scripts.includes('build')) add('build', `${manager} run build`)
    return own
  }
  if (has('Cargo.toml')) {
    const text = (await read('Cargo.toml')) ?? ''
    own.kind = 'a Rust project'
    own.source = 'Cargo.toml'
    own.name = /^\s*name\s*=\s*"([^"]+)"/m.exec(text)?.[1] ?? null
    own.about = /^\s*description\s*=\s*"([^"]+)"/m.exec(text)?.[1] ?? null
    add('start', 'cargo run')
    add('test', 'cargo test')
    return own
  }
  if (has('go.mod')) {
    own.kind = 'a Go project'
    // The last segment of the module path: "module host/team/tool" gives "tool".
    own.name =
      /^module\s+(\S+)/m
        .exec((await read('go.mod')) ?? '')?.[1]
        ?.split('/')
        .pop() ?? null
    if (has('main.go')) add('start', 'go run .')
    add('test', 'go test ./...')
    return own
  }
  const python = ['pyproject.toml', 'setup.py', 'requirements.txt', 'manage.py'].find(has)
  if (python) {
    const text = has('pyproject.toml') ? ((await read('pyproject.toml')) ?? '') : ''
    own.kind = 'a Python project'
    // Set even when only setup.py or the like is there. `text` is empty then, `about` stays null,
    // and `lookAround` drops this source.
    own.source = 'pyproject.toml'
    own.name = /^\s*name\s*=\s*"([^"]+)"/m.exec(text)?.[1] ?? null
    own.about = /^\s*description\s*=\s*"([^"]+)"/m.exec(text)?.[1] ?? null
    if (has('requirements.txt')) add('install', 'python3 -m pip install -r requirements.txt')
    if (has('manage.py')) add('start', 'python3 manage.py runserver')
    else if (has('main.py')) add('start', 'python3 main.py')
    if (/pytest/.test(text) || has('pytest.ini') || has('conftest.py')) add('test', 'python3 -m pytest')
    return own
  }
  const make = names.find((name) => /^makefile$/i.test(name))
  if (make) {
    const text = (await read(make)) ?? ''
    for (const does of ['build', 'test', 'install'] as const)
      if (new RegExp(`^${does}\\s*:`, 'm').test(text)) add(does, `make ${does}`)
    // Whichever of the two targets comes first in the Makefile is used, under its own name.
    if (/^(run|start)\s*:/m.test(text)) add('start', `make ${/^(run|start)\s*:/m.exec(text)![1]}`)
  }
  if (has('index.html')) own.kind = 'a web page'
  return own
}

/**
 * Never throws. Null or empty text fails in `JSON.parse` and ends as an empty object, and so does
 * a bare number, string or null.
 */
function parse(text: string | null): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(text ?? '')
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  } catch {
    return {}
  }
}

/** The first sentences of a page that are no heading, picture, list or code. */
export function firstWords(page: string | null): string | null {
  // Comments and fenced code go before the text is split, because they can hold blank lines and
  // would otherwise leave pieces that look like paragraphs.
  const text = (page ?? '').replace(/<!--[\s\S]*?-->|^(`{3,}|~{3,})[\s\S]*?^\1/gm, '')
  for (const part of text.split(/\r?\n\s*\r?\n/)) {
    const words = part
      .split('\n')
      .filter((line) => !/^\s*(#|={3,}|-{3,}|>|\||[-*+] |\d+\. |!\[|\[!\[|<)/.test(line))
      .join(' ')
    const clean = plain(words)
    // Two letters in a row, of any script, are needed; a paragraph of which only signs or digits
    // are left is passed over for the next.
    if (/[a-z\p{L}]{2}/iu.test(clean)) return clean
  }
  return null
}

/**
 * The end mark counts only after at least 20 characters, so an early abbreviation doesn't end the
 * sentence. A closing full stop is dropped, "!" and "?" stay. Beyond 110 characters it is cut at a
 * space.
 */
const firstSentence = (text: string) => {
  const sentence = /^.{20,}?[.!?](?=\s|$)/.exec(text)?.[0].replace(/\.$/, '') ?? text
  return sentence.length <= 110 ? sentence : `${sentence.slice(0, sentence.lastIndexOf(' ', 110))}…`
}

/** Words without marks, links or tags, cut at the end of a sentence or a word. */
function plain(text: string): string {
  const words = text
    .replace(/<[^>]*>/g, '')
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/[*_`~]+/g, '')
    .replace(/\s+/g, ' ')
    .trim()
  if (words.length <= 220) return words
  const start = words.slice(0, 220)
  // Finds the last sentence end within the first 220 characters. At position 150 the text is cut
  // right after the mark; at 60 or earlier too little would remain, so it is cut at the last space
  // and gets "…".
  const sentence = start.search(/[.!?] [^.!?]*$/)
  return sentence > 60 ? start.slice(0, sentence + 1) : `${start.slice(0, start.lastIndexOf(' '))}…`
}
