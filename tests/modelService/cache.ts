import type { Count, Heard } from './formats/format.ts'

export const tokensOf = (text: string) => Math.ceil(text.length / 4)

/** Shorter beginnings aren't kept. */
const least = 1024
/** Callers who mark where a beginning ends are understood only so many blocks back. */
const lookback = 20

/** Counts tokens, and remembers beginnings as the services say that they do. */
export function createCache() {
  const known = new Set<string>()
  return function count({ model, blocks, marks }: Heard): Count {
    const tokens = [0]
    const names = ['']
    let name = model
    for (const block of blocks) {
      tokens.push(tokens.at(-1)! + tokensOf(block))
      names.push((name = `${name.length}:${hash(name + block)}`))
    }
    const isKnown = (at: number) => at > 0 && tokens[at]! >= least && known.has(names[at]!)
    const places = marks ? marks.flatMap((mark) => range(mark, lookback)) : range(blocks.length, blocks.length)
    const read = Math.max(0, ...places.filter(isKnown))
    const kept = marks ?? range(blocks.length, blocks.length)
    for (const at of kept) known.add(names[at]!)
    const end = tokens[Math.max(0, ...(marks ?? []))]!
    return { input: tokens.at(-1)!, cached: tokens[read]!, written: end >= least ? end - tokens[read]! : 0 }
  }
}

/** So many places, the last of them `end`. */
const range = (end: number, count: number) => Array.from({ length: Math.min(end, count) }, (_, index) => end - index)

function hash(text: string) {
  let [a, b] = [5381, 52711]
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    a = (Math.imul(a, 33) ^ code) | 0
    b = (Math.imul(b, 31) ^ code) | 0
  }
  return `${a}.${b}`
}
