/** What a plugin is for. Many catalogs don't say, so it is guessed from the words that they have for it. */
import type { PluginCandidate } from '#core/engine/plugins.ts'
import { translateWithFallback } from '#renderer/foundation/texts/ownWords.ts'
import { humanizeWords } from '#renderer/foundation/texts/names.ts'

/** Without those that others repeat in other letters or with blanks around. */
export function uniqueTexts(texts: readonly (string | null | undefined)[]): string[] {
  // Keyed by the lowercase word and holding the first spelling, in order of arrival: "Web", " web
  // ", "Docs" gives "Web", "Docs". Joining offers relies on this to let the first catalog's
  // spelling win.
  const byWord = new Map<string, string>()
  for (const text of texts) {
    const trimmed = text?.trim()
    const word = trimmed?.toLowerCase()
    if (trimmed && word && !byWord.has(word)) byWord.set(word, trimmed)
  }
  return [...byWord.values()]
}

type Described = Pick<PluginCandidate, 'name' | 'display_name' | 'description' | 'categories' | 'keywords'>

const wordsOf = ({ name, display_name, description }: Described) =>
  [name, display_name, description].filter(Boolean).join(' ')

export function isSkillCandidate(candidate: Described): boolean {
  const { name, display_name, description, categories, keywords } = candidate
  // In names, categories and keywords the letters "skill" are enough, even inside a longer word. A
  // description must say "skill pack" or "skill bundle", as prose may mention skills in passing.
  const speaksOfIt = [name, display_name ?? '', ...categories, ...keywords].some((text) => /skill/i.test(text))
  return speaksOfIt || /\bskills?\s+(pack|bundle)\b/i.test(description ?? '')
}

/**
 * The order is a priority: guessing stops at two, so a rule further up displaces those below. The
 * patterns want whole words, so "deploys" alone doesn't count as "deploy".
 */
const CATEGORY_RULES: readonly [category: string, words: RegExp][] = [
  ['skills', /\bskills?\b/i],
  ['cloud', /\b(cloudflare|workers?|vercel|deploy|docker|aws|cloud|kubernetes)\b/i],
  ['productivity', /\b(linear|github|gitlab|jira|slack|notion|workflow|issues?|project)\b/i],
  ['developer-tools', /\b(code[-_\s]?review|git|commit|branch|lint|test|debug|developer|devtools)\b/i],
  ['search', /\b(search|modsearch|browser|web|fetch|scrape)\b/i],
  ['documents', /\b(office|docs?|document|spreadsheet|slides?|pdf|excel|word)\b/i],
  ['memory', /\b(memory|memories|context|knowledge)\b/i],
  ['interface', /\b(ui|genui|sidebar|visual|design|canvas|theme|explorer)\b/i],
  ['security', /\b(security|auth|audit|permission|shield|guardian)\b/i],
  ['automation', /\b(computer[-_\s]?use|automation|routine|schedule)\b/i],
]

const MOST_GUESSED = 2

export function candidateCategories(candidate: Described): string[] {
  // What a catalog says itself is kept as written, without guesses and without the limit.
  if (candidate.categories.length > 0) return candidate.categories
  const words = wordsOf(candidate)
  // Being a skill takes one of the two places before the rules run. The set keeps the first rule
  // from adding it twice.
  const guessed = new Set(isSkillCandidate(candidate) ? ['skills'] : [])
  for (const [category, pattern] of CATEGORY_RULES) {
    if (guessed.size < MOST_GUESSED && pattern.test(words)) guessed.add(category)
  }
  return guessed.size > 0 ? [...guessed] : ['productivity']
}

/** Catalogs may have more than the usual ones. */
export const categoryName = (category: string): string =>
  translateWithFallback(`plugins.category.${category.trim().toLowerCase()}`, humanizeWords(category))

const KEYWORD_STOP_WORDS = new Set(
  'the and for with that this from into your pack plugin bundle tool tools ridavuz official community'.split(' '),
)

const MOST_KEYWORDS = 10

export function candidateKeywords(candidate: Described, categories: readonly string[]): string[] {
  // A catalog's own keywords are taken as they are; the stop words and the limit apply to the made
  // ones.
  if (candidate.keywords.length > 0) return candidate.keywords
  const words = [wordsOf(candidate), ...categories]
    .join(' ')
    .toLowerCase()
    .split(/[^a-z0-9]+/)
  // Repeats go before the cut, so they don't use up places. "PDF-Tools", "Reads PDF files" and the
  // category "documents" give pdf, reads, files, documents. Categories stand last and are the
  // first to fall away after a long description.
  return [...new Set(words.filter((word) => word.length >= 3 && !KEYWORD_STOP_WORDS.has(word)))].slice(0, MOST_KEYWORDS)
}
