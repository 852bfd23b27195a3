/*
 * Tests the listings on a clock and a `files` that the test itself drives: time moves only with
 * `now`, and a list arrives only when its entry in `answers` is called. The steps build on each
 * other, as those entries are counted over the whole test. `bestPaths` is held against its own
 * full order.
 */
import { expect, it, vi } from 'vitest'
import { bestPaths } from './every.ts'
import { createListings } from './listings.ts'
import type { Inside } from './paths.ts'

const inside = { root: '/work', list: async () => [] } as unknown as Inside

it('answers from the list that there is, and knows what is new the next time', async () => {
  let now = 0
  const answers: ((paths: string[]) => void)[] = []
  const files = vi.fn(() => new Promise<string[]>((done) => answers.push(done)))
  const listings = createListings({ files }, () => now)
  const first = [listings.of(inside), listings.of(inside)]
  answers[0]!(['a'])
  expect((await Promise.all(first)).map(({ paths }) => paths)).toEqual([['a'], ['a']])

  // 5000 is more than 1500 ms after the renewal at 0, so the first asks for a second list and the
  // next shares it.
  now = 5000
  expect((await listings.of(inside)).paths).toEqual(['a'])
  expect((await listings.of(inside)).paths).toEqual(['a'])
  expect(files).toHaveBeenCalledTimes(2)
  answers[1]!(['a', 'b'])
  await vi.waitFor(async () => expect((await listings.of(inside)).paths).toEqual(['a', 'b']))

  now = 10_000
  await listings.of(inside)
  // `add` puts a new entry in the map, so the third list ends in one that nobody reads, and the
  // next `of` makes the fourth call.
  listings.add('/work', 'c')
  expect((await listings.of(inside)).paths).toEqual(['a', 'b', 'c'])
  // This one had been asked for before.
  answers[2]!(['a', 'b'])
  await Promise.resolve()
  expect((await listings.of(inside)).paths).toEqual(['a', 'b', 'c'])
  answers[3]!(['c'])
  await vi.waitFor(async () => expect((await listings.of(inside)).paths).toEqual(['c']))

  now = 20_000
  const newest = listings.renewed(inside)
  await vi.waitFor(() => answers[4]!(['c', 'd']))
  expect((await newest).paths).toEqual(['c', 'd'])
})

it('finds the best of many as if all had been put in order', () => {
  // 7919 and 3000 share no divisor, so each folder number comes once, out of order: 13 gives
  // `src/947/upload-13.ts`.
  const paths = Array.from({ length: 3000 }, (_, n) => `src/${(n * 7919) % 3000}/up${n % 13 ? '' : 'load'}-${n}.ts`)
  for (const query of ['u', 'load', 'sr 12']) {
    expect(bestPaths(paths, query, 5)).toEqual(bestPaths(paths, query, 3000).slice(0, 5))
  }
})
