/** Finds tools by words, for a model that can't be shown all of them. */

export interface Searched {
  server: string
  name: string
  description: string
}

const wordsIn = (text: string) =>
  text
    .replace(/([a-z\d])([A-Z])/g, '$1 $2')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter((word) => word.length > 1)

/** The best first; those that have none of the words are left out. */
export function findTools<T extends Searched>(tools: readonly T[], query: string, most: number): T[] {
  const wanted = [...new Set(wordsIn(query))]
  const texts = tools.map(({ server, name, description }) => ({
    named: new Set(wordsIn(`${server} ${name}`)),
    told: ` ${wordsIn(description).join(' ')}`,
  }))
  // A word that most of them have tells little.
  const weights = wanted.map((word) => {
    const count = texts.filter(({ named, told }) => isNamed(named, word) || told.includes(` ${word}`)).length
    return count ? Math.log(1 + tools.length / count) : 0
  })
  const scored = tools.map((tool, at) => {
    const { named, told } = texts[at]!
    const isMeant = query.includes(tool.name) && tool.name.length > 2
    const score = wanted.reduce((sum, word, n) => {
      const fit = named.has(word) ? 4 : isNamed(named, word) ? 2 : told.includes(` ${word}`) ? 1 : 0
      return sum + fit * weights[n]!
    }, 0)
    return { tool, score: isMeant ? score + 100 : score }
  })
  return scored
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .slice(0, most)
    .map(({ tool }) => tool)
}

const isNamed = (named: ReadonlySet<string>, word: string) =>
  [...named].some((one) => one.startsWith(word) || (one.length > 3 && word.startsWith(one)))
