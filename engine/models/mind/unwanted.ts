/** What some services don't take, though the conversation can go on without it. Learnt from what they refuse. */
import type { Trouble } from './trouble.ts'

export interface Left {
  /** Their own earlier thoughts. */
  thoughts?: true
  pictures?: true
  /** How hard to think. */
  effort?: true
  /** The wish for a summary of their thoughts. Some give one only to customers whom they know. */
  summary?: true
}

export type Unwanted = ReturnType<typeof createUnwanted>

const signs: [keyof Left, RegExp][] = [
  ['summary', /reasoning.{0,3}summar/i],
  ['effort', /effort|thinking.?(level|budget|config)|thinking is not/i],
  ['pictures', /\bimages?\b|\bvision\b|multimodal|mmproj/i],
  ['thoughts', /reasoning|thinking|thought|signature|encrypted/i],
]

export function createUnwanted() {
  const known = new Map<string, Left>()
  const leftFor = (speaker: string, thread: string): Left => ({
    ...known.get(speaker),
    ...known.get(`${speaker} ${thread}`),
  })
  return {
    leftFor,
    /** Whether it is worth asking again, without what was refused. */
    learn(speaker: string, thread: string, { kind, message, status }: Trouble): boolean {
      if (kind !== 'refused' && status !== 500) return false
      const found = signs.find(([, sign]) => sign.test(message))?.[0]
      if (!found || leftFor(speaker, thread)[found]) return false
      // These may be refused for what they are: a picture that is too large, thoughts of another account.
      const isOfThread = found === 'thoughts' || found === 'pictures'
      const name = isOfThread ? `${speaker} ${thread}` : speaker
      known.set(name, { ...known.get(name), [found]: true })
      return true
    },
  }
}
