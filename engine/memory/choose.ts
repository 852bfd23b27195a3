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

/** The one that is meant by these words; else those that come nearest to them. */
export function findFact(facts: readonly Fact[], text: string): { fact: Fact } | { near: Fact[] } {
  const wanted = wordsIn(text)
  const likeness = (fact: Fact) => {
    const words = wordsIn(fact.text)
    return words.filter((word) => wanted.includes(word)).length / Math.max(words.length, wanted.length, 1)
  }
  const found = facts.map((fact) => ({ fact, like: likeness(fact) })).sort((a, b) => b.like - a.like)
  const [first, second] = found
  if (first && first.like >= clear && first.like > (second?.like ?? 0)) return { fact: first.fact }
  return { near: found.flatMap(({ fact, like }) => (like > 0 ? [fact] : [])).slice(0, 5) }
}

/** So much in common can't be chance. */
const clear = 0.5

export function aboutFacts(facts: readonly Fact[]): string {
  const lines = (about: readonly Fact[]) => about.map(({ text }) => `- ${text.replaceAll('\n', '\n  ')}`).join('\n')
  const [person, folder] = [facts.filter(({ project }) => project === null), facts.filter(({ project }) => project)]
  return [
    person.length && `What you remember of the person, from earlier conversations:\n${lines(person)}`,
    folder.length && `What you remember of this folder:\n${lines(folder)}`,
    facts.length && 'What they say now counts more, and what you see yourself too.',
  ]
    .filter(Boolean)
    .join('\n\n')
}
