/** Fetches the grammar of a language when the first file needs it. */
import { type LanguageSupport, StreamLanguage, type StreamParser } from '@codemirror/language'
import type { Extension } from '@codemirror/state'
import { type LanguageId, resolveLanguageId } from './languages.ts'

type Fetch = (path: string) => Promise<Extension>

const stream =
  <Module>(fetchModule: () => Promise<Module>, pick: (module: Module) => StreamParser<unknown>): Fetch =>
  async () =>
    StreamLanguage.define(pick(await fetchModule()))

const clike = () => import('@codemirror/legacy-modes/mode/clike')
const css = () => import('@codemirror/legacy-modes/mode/css')
const own = () => import('./ownGrammars.ts')

const script =
  (typescript: boolean): Fetch =>
  async (path): Promise<LanguageSupport> => {
    const { javascript } = await import('@codemirror/lang-javascript')
    // In plain TypeScript, what looks like an element is a cast.
    return javascript({ typescript, jsx: !typescript || path.toLowerCase().endsWith('x') })
  }

const grammars: Partial<Record<LanguageId, Fetch>> = {
  typescript: script(true),
  javascript: script(false),
  markdown: async () => (await import('@codemirror/lang-markdown')).markdown(),
  html: async () => (await import('@codemirror/lang-html')).html(),
  php: async () => (await import('@codemirror/lang-php')).php(),
  json: async () => (await own()).json,
  toml: async () => (await own()).toml,
  graphql: async () => (await own()).graphql,
  css: stream(css, (mode) => mode.css),
  scss: stream(css, (mode) => mode.sCSS),
  less: stream(css, (mode) => mode.less),
  java: stream(clike, (mode) => mode.java),
  cpp: stream(clike, (mode) => mode.cpp),
  csharp: stream(clike, (mode) => mode.csharp),
  kotlin: stream(clike, (mode) => mode.kotlin),
  go: stream(
    () => import('@codemirror/legacy-modes/mode/go'),
    (mode) => mode.go,
  ),
  rust: stream(
    () => import('@codemirror/legacy-modes/mode/rust'),
    (mode) => mode.rust,
  ),
  python: stream(
    () => import('@codemirror/legacy-modes/mode/python'),
    (mode) => mode.python,
  ),
  ruby: stream(
    () => import('@codemirror/legacy-modes/mode/ruby'),
    (mode) => mode.ruby,
  ),
  shell: stream(
    () => import('@codemirror/legacy-modes/mode/shell'),
    (mode) => mode.shell,
  ),
  yaml: stream(
    () => import('@codemirror/legacy-modes/mode/yaml'),
    (mode) => mode.yaml,
  ),
  sql: stream(
    () => import('@codemirror/legacy-modes/mode/sql'),
    (mode) => mode.standardSQL,
  ),
  dockerfile: stream(
    () => import('@codemirror/legacy-modes/mode/dockerfile'),
    (mode) => mode.dockerFile,
  ),
  xml: stream(
    () => import('@codemirror/legacy-modes/mode/xml'),
    (mode) => mode.xml,
  ),
  swift: stream(
    () => import('@codemirror/legacy-modes/mode/swift'),
    (mode) => mode.swift,
  ),
  ini: stream(
    () => import('@codemirror/legacy-modes/mode/properties'),
    (mode) => mode.properties,
  ),
}

const fetched = new Map<string, Promise<Extension>>()

/** Without colours when a grammar can't be fetched; the next file tries again. */
export function grammarFor(path: string): Promise<Extension> {
  const id = resolveLanguageId(path)
  const key = id === 'typescript' && path.toLowerCase().endsWith('x') ? 'tsx' : id
  const known = fetched.get(key)
  if (known) return known
  const coming = (grammars[id]?.(path) ?? Promise.resolve([])).catch((): Extension => {
    fetched.delete(key)
    return []
  })
  fetched.set(key, coming)
  return coming
}
