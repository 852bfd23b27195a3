/** Which facts a conversation gets, and in which words. */
import { wordsIn } from '#engine/threads/said.ts'
import type { Fact } from './facts.ts'

/** 2,000 tokens, by a guess of four letters each. */
export const mostLetters = 8000

/**
 * All of them, as long as they aren't too many; else those that have most in common with the first message. The same facts
 * and the same message always give the same ones, in the same order.
 */
export function chooseFacts(facts: readonly Fact[], message: string): Fact[] {
  if (lettersIn(facts) <= mostLetters) return [...facts]
  const near = nearness(facts, message)
  const chosen = new Set<Fact>()
  let left = mostLetters
  for (const fact of facts.toSorted((a, b) => near(b) - near(a))) {
    if (fact.text.length > left) continue
    left -= fact.text.length
    chosen.add(fact)
  }
  return facts.filter((fact) => chosen.has(fact))
}

const lettersIn = (facts: readonly Fact[]) => facts.reduce((sum, { text }) => sum + text.length, 0)

/** A word that few facts have counts more than one that is in nearly all of them. */
function nearness(facts: readonly Fact[], text: string) {
  const wanted = new Set(wordsIn(text))
  const words = new Map(facts.map((fact) => [fact, wordsIn(fact.text)]))
  const counts = new Map<string, number>()
  for (const word of [...words.values()].flat()) counts.set(word, (counts.get(word) ?? 0) + 1)
  const worth = (word: string) => (wanted.has(word) ? 1 / counts.get(word)! : 0)
  const sums = new Map([...words].map(([fact, all]) => [fact, all.reduce((sum, word) => sum + worth(word), 0)]))
  return (fact: Fact) => sums.get(fact)!
}

/** The one that is meant by these words; else those that come near to them. */
export function findFact(facts: readonly Fact[], text: string): { fact: Fact } | { near: Fact[] } {
  const meant = wordsIn(text)
  const found = facts.map((fact) => {
    const words = wordsIn(fact.text)
    const shared = meant.filter((word) => words.some((one) => isForm(one, word))).length
    // Another one may say the same and more.
    const isWhole = shared === meant.length && words.length === meant.length
    return { fact, like: isWhole ? 2 : shared / Math.max(meant.length, 1) }
  })
  const [first, second] = found.sort((a, b) => b.like - a.like)
  if (first && first.like > mostByChance && first.like > (second?.like ?? 0)) return { fact: first.fact }
  return { near: found.flatMap(({ fact, like }) => (like > 0 ? [fact] : [])).slice(0, 5) }
}

const mostByChance = 0.5

/** "Live" and "lives", "test" and "tests". */
const isForm = (one: string, other: string) =>
  one === other || (Math.min(one.length, other.length) > 3 && (one.startsWith(other) || other.startsWith(one)))

/** As a conversation is told of it. */
export const lineOf = ({ text }: Fact): string => `- ${text.replaceAll('\n', '\n  ')}`

const lines = (facts: readonly Fact[]) => facts.map(lineOf).join('\n')

/** For a conversation that has heard of them as they were. */
export function aboutNews(gone: readonly Fact[], fresh: readonly Fact[]): string[] {
  const parts = [
    gone.length && `What you remember has changed: this no longer counts.\n${lines(gone)}`,
    fresh.length && `You remember this too by now, from other conversations and from the person:\n${lines(fresh)}`,
  ]
  return parts.flatMap((part) => (part ? [`[${part}]`] : []))
}

/** For one of which nobody knows any more what it has heard. */
export const aboutAll = (facts: readonly Fact[]): string[] => [
  facts.length
    ? `[What you remember has changed: from now on, only this counts.\n\n${aboutFacts(facts)}]`
    : '[What you remembered no longer counts.]',
]

export function aboutFacts(facts: readonly Fact[]): string {
  const [person, folder] = [facts.filter(({ project }) => project === null), facts.filter(({ project }) => project)]
  return [
    person.length && `What you remember of the person, from earlier conversations:\n${lines(person)}`,
    folder.length && `What you remember of this folder:\n${lines(folder)}`,
    facts.length && 'What they say now counts more than this, and so does what you see yourself.',
  ]
    .filter(Boolean)
    .join('\n\n')
}
