/** The highlighter itself. It is large, and so is each grammar: they are fetched when some code needs them. */
import { createHighlighterCoreSync, type GrammarState, type LanguageInput } from 'shiki/core'
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript'
import { hasGrownFrom } from '#renderer/content/markdown/lines.ts'

const grammars = {
  typescript: () => import('shiki/langs/typescript.mjs'),
  tsx: () => import('shiki/langs/tsx.mjs'),
  javascript: () => import('shiki/langs/javascript.mjs'),
  rust: () => import('shiki/langs/rust.mjs'),
  python: () => import('shiki/langs/python.mjs'),
  shellscript: () => import('shiki/langs/shellscript.mjs'),
  json: () => import('shiki/langs/json.mjs'),
  toml: () => import('shiki/langs/toml.mjs'),
  diff: () => import('shiki/langs/diff.mjs'),
  yaml: () => import('shiki/langs/yaml.mjs'),
} satisfies Record<string, LanguageInput>

export type Grammar = keyof typeof grammars

/** With the scopes of the grammars that each covers. */
const TOKEN_ROLES = {
  comment: ['comment', 'punctuation.definition.comment'],
  keyword: ['keyword', 'storage', 'storage.type', 'storage.modifier', 'keyword.control', 'keyword.operator.new'],
  string: ['string', 'string.quoted', 'string.template', 'markup.inline.raw'],
  constant: ['constant', 'constant.numeric', 'constant.language', 'support.constant'],
  function: ['entity.name.function', 'support.function', 'meta.function-call'],
  type: ['entity.name.type', 'entity.name.class', 'support.type', 'support.class'],
  inserted: ['markup.inserted'],
  deleted: ['markup.deleted'],
}

type TokenRole = keyof typeof TOKEN_ROLES

interface HighlightToken {
  text: string
  role?: TokenRole
}

export type HighlightLine = readonly HighlightToken[]

// It only tells colours. So each role has one that nobody sees, and is known by it.
const roleByColor = new Map((Object.keys(TOKEN_ROLES) as TokenRole[]).map((role, at) => [`#00000${at + 1}`, role]))
const noRole = '#000000'

const highlighter = createHighlighterCoreSync({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  langs: [],
  themes: [
    {
      name: 'ridavuz',
      type: 'dark',
      fg: noRole,
      colors: { 'editor.foreground': noRole, 'editor.background': noRole },
      tokenColors: [...roleByColor].map(([foreground, role]) => ({
        scope: TOKEN_ROLES[role],
        settings: { foreground },
      })),
    },
  ],
})

const loading: Partial<Record<Grammar, Promise<void>>> = {}

const linesAtOnce = 20
/** After so many milliseconds the page gets to draw and to hear keys. */
const longestTurn = 8
/** Longer lines stay plain: they were not written for reading, and can take seconds. */
const longestLine = 2000

/** How far some code was read, of which more may come. */
interface Read {
  lang: Grammar
  /** Whole lines. */
  code: string
  lines: readonly HighlightLine[]
  grammarState: GrammarState | undefined
}

let last: Read | null = null

export async function tokenize(code: string, lang: Grammar): Promise<HighlightLine[]> {
  await (loading[lang] ??= highlighter.loadLanguage(grammars[lang]))
  const before = last?.lang === lang && hasGrownFrom(code, last.code) ? last : null
  const written = code.split('\n')
  const lines: HighlightLine[] = [...(before?.lines ?? [])]
  let grammarState = before?.grammarState
  let length = before?.code.length ?? 0
  let turnBegan = performance.now()

  for (let from = lines.length; from < written.length; from += linesAtOnce) {
    // The last lines may go on.
    const isLast = from + linesAtOnce >= written.length
    if (isLast) last = { lang, code: code.slice(0, length), lines: [...lines], grammarState }
    if (performance.now() - turnBegan > longestTurn) {
      await new Promise((resume) => setTimeout(resume))
      turnBegan = performance.now()
    }
    const piece = written.slice(from, from + linesAtOnce).join('\n')
    length += piece.length + 1
    // A grammar's first line pays for compiling its patterns; a time limit would leave it half coloured, for good.
    const options = { lang, theme: 'ridavuz', grammarState, tokenizeMaxLineLength: longestLine, tokenizeTimeLimit: 0 }
    const tokens = highlighter.codeToTokensBase(piece, options)
    grammarState = highlighter.getLastGrammarState(tokens)
    for (const line of tokens) {
      lines.push(line.map(({ content, color = '' }) => ({ text: content, role: roleByColor.get(color.toLowerCase()) })))
    }
  }
  return lines
}
