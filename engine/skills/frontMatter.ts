/** Texts that begin with a few facts about themselves, between two lines of dashes. */
import { fields, text } from '#engine/http/route.ts'
import { readOrdinaryText } from '#engine/run/ordinary.ts'

export interface Described {
  /** What stands between the dashes. Each can be anything. */
  facts: Record<string, unknown>
  /** What follows. */
  body: string
}

/** Null when there is no such file. Throws, in words for the person, when it can't be read. */
export async function readDescribed(path: string): Promise<Described | null> {
  let words: string
  try {
    words = await readOrdinaryText(path)
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return null
    throw error
  }
  return splitFacts(words)
}

export async function splitFacts(words: string): Promise<Described> {
  const [whole, head] = /^\uFEFF?---[ \t]*\r?\n(?:(.*?)\r?\n)??---[ \t]*(?:\r?\n|$)/s.exec(words) ?? []
  if (whole === undefined) return { facts: {}, body: words.replace(/^\uFEFF/, '').trim() }
  const body = words.slice(whole.length).trim()
  if (!head) return { facts: {}, body }
  // Loaded with the first such file.
  const { load } = await import('js-yaml')
  try {
    return { facts: fields(load(head)), body }
  } catch (error) {
    // Many write a colon into a description without quotes, and other programs let them.
    const plain = plainFacts(head, load)
    if (plain) return { facts: plain, body }
    throw new Error((error as Error).message.split('\n', 1)[0])
  }
}

/** Lines of the form "name: anything", each for itself; null when there is any other. */
function plainFacts(head: string, load: (line: string) => unknown): Record<string, unknown> | null {
  const lines = head.split(/\r?\n/).filter((line) => line.trim())
  const pairs = lines.map((line) => /^([\w-]+):[ \t]+(.*)$/.exec(line))
  if (pairs.includes(null)) return null
  const facts = pairs.map((pair): Record<string, unknown> => {
    try {
      return fields(load(pair![0]))
    } catch {
      return { [pair![1]!]: pair![2]!.trim().replace(/^(["'])(.*)\1$/, '$2') }
    }
  })
  return Object.assign({}, ...facts)
}

/** A fact in one line. */
export const lineOf = (fact: unknown): string => (text(fact) ?? '').replace(/\s+/g, ' ').trim()
