/** Finds what is wrong in a catalog, beside the English one. Whether it reads well, only a reader knows. */
import { changedKeys } from '../setup/translated.mjs'
import { languages } from './languages.ts'
import { type Term, terms, type Writing } from './languages/writing.ts'

export type Texts = Readonly<Record<string, string>>
export type Language = keyof typeof languages

const holes = /\{\w+\}/g
const countForm = /\.(?:zero|one|two|few|many|other)$/

/** Signs alone are the same everywhere; a full stop and a comma are not. */
const hasWords = (text: string) => /[\p{L}.,]/u.test(text.replace(holes, ''))

/** The forms that a language has for whole numbers, and "other", which every language has. */
export function formsOf(code: string): string[] {
  const rules = new Intl.PluralRules(code)
  return [...new Set([...Array(101).keys()].map((n) => rules.select(n) as string)).add('other')]
}

/** Every key that a language must have, with its English: of a text with a count, one for each form. */
export function wantedTexts(code: string, english: Texts): Map<string, string> {
  const all = new Map<string, string>()
  for (const [key, text] of Object.entries(english)) {
    const base = key.replace(countForm, '')
    if (base === key || english[`${base}.one`] === undefined) all.set(key, text)
    else
      for (const form of formsOf(code))
        all.set(`${base}.${form}`, english[`${base}.${form}`] ?? english[`${base}.other`]!)
  }
  return all
}

const signs = [' · ', '↵', '→', '↑', '↓', '↩', '›', '×', '−', '#', '%', '@', '+', '`', '\n']
/** What stands in a translation as it is: names, keys, commands, paths. */
const literal =
  /Ridavuz|`[^`{]+`|\.ridavuz(?:[\w./-]*[\w/-])?|\w+\.(?:md|toml|json)\b|\w+:\/\/|@vuzez|GitHub|Claude|Chrome|Slack|MCP|API|URL|\b(?:Ctrl|Cmd|Alt|Shift|Escape)\b/g
const hidden = /[\u00a0\u202f\u2007\u200b-\u200d\u2060\ufeff]/

const times = (text: string, part: string) => text.split(part).length - 1
const sorted = (found: readonly string[] | null) => [...(found ?? [])].sort().join(' ')
const numbersIn = (text: string): string[] =>
  text
    .replace(holes, '')
    .replace(/(?<=\d)[.,\s](?=\d{3})/g, '')
    .match(/\p{Nd}+/gu) ?? []
const endsIn = (text: string, sign: string) => new RegExp(`(?:${sign})[”“»」’"）)]*\\s*$`).test(text)

const inEnglish = Object.entries(terms).flatMap(([term, words]) => (words ? [`(?<${term}>${words})`] : []))
/** The program's own things, where a text names them: not in an address, a path or a name for the agent. */
const named = new RegExp(`(?<![\\p{L}@/._-])(?:${inEnglish.join('|')})(?![\\p{L}/=]|[.:]\\p{L})`, 'giu')

/** What the person says to an agent has a form of address of its own. */
const toAgents =
  /^(?:(?:auto_review\.retry|empty\.starter\.\w+)_prompt|routines\.(?:brief\.prompt|evening\.prompt|check_in_default)|composer\.(?:use_\w+|send_agent_text|automation_draft|automation_prompt)|connectors\.tool_draft)$/

/** These speak of the system's own things, or of another maker's service. */
const ofOthers = /^(?:computer_use\.readiness|connectors\.catalog)\./

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
const sayings = new Map<string, RegExp>()

/** Finds a term in all of its forms, and also as a part of longer words. */
function saying(code: Language, term: Term): RegExp {
  const known = sayings.get(`${code} ${term}`)
  if (known) return known
  const stems = languages[code].terms[term].split('/').map((stem) =>
    stem
      .split(' ')
      .map((word) => escaped(lower(code, word.split('|')[0]!)))
      .join('[\\p{L}\\p{M}]*[\\s-]*'),
  )
  const found = new RegExp(stems.join('|'), 'u')
  sayings.set(`${code} ${term}`, found)
  return found
}

const lower = (code: Language, text: string) => text.toLocaleLowerCase(code).replaceAll("'", '’')

/** The terms that a translation should have, and hasn't. */
function* missingTerms(code: Language, text: string, source: string): Generator<string> {
  const said = lower(code, text)
  const wanted = new Set<string>()
  for (const { groups } of source.replace(holes, ' ').matchAll(named))
    for (const [term, word] of Object.entries(groups!)) if (word) wanted.add(term)
  for (const term of wanted as Set<Term>)
    if (!saying(code, term).test(said)) yield `${term} is ${languages[code].terms[term].replaceAll('|', '')}`
}

const withoutPlus = new Set(['ja', 'ru', 'uk'].map((code) => `${code} conversation.approval.summary.more`))

/** What is wrong with one text, in a few words each. */
export function* faultsOf(code: Language, key: string, text: string, source: string): Generator<string> {
  const { quotes, never, cyrillic, joined, stop = '\\.', question = '\\?', colon = ':' }: Writing = languages[code]
  const plain = text.replace(holes, '')
  const where = `${code} ${key}`
  // "Every hour" needs no number, but in Russian the same form also stands for 21.
  const places = key === 'routines.when.hours.one' && cyrillic ? ['{n}'] : source.match(holes)
  if (sorted(text.match(holes)) !== sorted(places)) yield 'other places for values'
  if (!text || text === key || text !== text.normalize('NFC') || hidden.test(text))
    yield 'empty, or letters that nobody sees'
  if (times(text, '...') > times(source, '...')) yield '... in place of …'
  if (/<\w+>|\*\*/.test(plain) && !/<\w+>|\*\*/.test(source)) yield 'markup'
  for (const sign of signs)
    if (times(text, sign) !== times(source, sign) && !(sign === '+' && withoutPlus.has(where)))
      yield `more or fewer ${JSON.stringify(sign)}`
  if (times(text, '…') !== times(source, '…')) yield 'more or fewer …'
  for (const [sign, own] of [
    ['\\.', stop],
    ['\\?', question],
    [':', colon],
  ] as const)
    if (endsIn(source, sign) !== endsIn(text, own)) yield `another end than ${sign.at(-1)}`
  if (!joined && (/^\s/.test(text) !== /^\s/.test(source) || /\s$/.test(text) !== /\s$/.test(source)))
    yield 'space at an end'
  if (!hasWords(source) && text !== source) yield 'other signs'
  if (text === source && /\p{L}+ .*\p{L}+ .*\p{L}/u.test(plain)) yield 'not translated'
  for (const [word] of source.matchAll(literal)) if (!text.includes(word)) yield `without ${word}`
  const numbers = numbersIn(text)
  if (numbersIn(source).some((number) => !numbers.includes(number)) || /(?!\d)\p{Nd}/u.test(text)) yield 'other numbers'
  const marks = [...'„“”«»「」『』‘"'].filter(
    (mark) => !quotes.includes(mark) && plain.includes(mark) && !source.includes(mark),
  )
  if (marks.length > 0) yield `quotation marks ${marks.join('')}`
  if (times(text, '!') + times(text, '！') > times(source, '!')) yield 'an exclamation'
  if (!/vuzez/i.test(languages[code].terms.vuzez) && /vuzez|ossel/i.test(plain.replace(/[@/]vuzez/g, '')))
    yield 'the Vuzez by its English name'
  if (!ofOthers.test(key)) yield* missingTerms(code, plain, source)
  if (never && !toAgents.test(key) && new RegExp(`(?<!\\p{L})(?:${never})(?!\\p{L})`, 'u').test(plain))
    yield 'a word of another form of address'
  if (cyrillic && /\p{Script=Cyrillic}\p{Script=Latin}|\p{Script=Latin}\p{Script=Cyrillic}/u.test(plain))
    yield 'two scripts in a word'
  if (text.length > 2.5 * source.length + 15) yield 'far longer'
}

/** The English text that one of a language stands for. */
const englishKey = (key: string, english: Texts) => (key in english ? key : key.replace(countForm, '.other'))

/**
 * All that is wrong with a catalog as it stands in its file, a line each. What it lacks is shown in English, and no fault.
 * `source` is the English that it was made from.
 */
export function checkCatalog(code: Language, file: string, english: Texts, source: Texts): string[] {
  const texts: Texts = JSON.parse(file)
  const wanted = wantedTexts(code, english)
  const keys = Object.keys(texts)
  const faults: string[] = []
  // Reading hides a key that stands there twice, and another order.
  const ordered = Object.fromEntries([...keys].sort().map((key) => [key, texts[key]]))
  if (file !== `${JSON.stringify(ordered, null, 2)}\n`) faults.push(`${code}: not in order, or a key twice`)
  const changed = new Set(changedKeys(source, english))
  if (keys.some((key) => wanted.has(key) && !(englishKey(key, english) in source)))
    faults.push(`${code}: nobody would see its English change. Run: npm run translations -- begin`)
  const before = wantedTexts(code, source)
  for (const [key, text] of Object.entries(texts)) {
    const said = wanted.get(key)
    // Nobody sees these any more, and the next translation takes them out.
    if (changed.has(key) || (said === undefined && before.has(key))) continue
    const wrong = said === undefined ? ['no such key'] : faultsOf(code, key, text, said)
    for (const fault of wrong) faults.push([code, key, fault, said, text].join('\t'))
  }
  return faults
}

export interface OpenText {
  key: string
  english: string
  /** What it was when it was translated. */
  before?: string | undefined
}

/** What a language shows in English: texts that it lacks, and those whose English has changed since. */
export function openTexts(code: string, texts: Texts, english: Texts, source: Texts): OpenText[] {
  const changed = new Set(changedKeys(source, english))
  return [...wantedTexts(code, english)].flatMap(([key, said]) => {
    if (!(key in texts)) return [{ key, english: said }]
    return changed.has(key) ? [{ key, english: said, before: source[englishKey(key, english)] }] : []
  })
}

/** What of a catalog is as good as new: it was made from the English of today. */
export function currentTexts(code: string, texts: Texts, english: Texts, source: Texts): Texts {
  const open = new Set(openTexts(code, texts, english, source).map(({ key }) => key))
  const current = [...wantedTexts(code, english).keys()].filter((key) => !open.has(key))
  return Object.fromEntries(current.map((key) => [key, texts[key]!]))
}
