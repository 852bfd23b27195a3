/** Whatever is done to a folder, and whoever does it: what is known of a call is what it has done. */
import { existsSync, lstatSync, mkdirSync, readdirSync, readlinkSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { linkRevision } from '#engine/workspace/names.ts'
import { loadCall } from './records.ts'
import { createTestStage } from './stage.ts'

/**
 * `dir` is also the parent of `dir/x`, so one path can be a file in one step and a folder in the
 * next. The last ones hold what git would quote or read as a pattern.
 */
const names = ['a.txt', 'A.txt', 'dir', 'dir/x', 'dir/sub/y', 'é "q".txt', 'new\nline', '*.txt', ':(top)x', 'a b/c d']

/** The same for each seed. */
function createChance(seed: number) {
  let state = seed
  return (most: number) => {
    // The mask keeps 31 bits, so the remainder is never negative. Seed 2 gives 59559187, which is
    // 232653 without its low eight bits, so the first `chance(10)` is 3 and picks `dir/x`.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff
    return (state >> 8) % most
  }
}

it.each([2, 3])('is known of each call as it was: %i', async (seed) => {
  const at = await createTestStage()
  onTestFinished(at.remove)
  const { changes } = at.keeper
  const chance = createChance(seed)
  const pathOf = (name: string) => join(at.folder, name)
  const events: { path: string; from: string | null; to: string | null; by: string }[] = []

  // A link to a folder doesn't count as one, or a later write would go through it.
  const isFolder = (path: string) => lstatSync(pathOf(path), { throwIfNoEntry: false })?.isDirectory() === true

  /** What lies there, by its path. */
  function look(folder = '', found = new Map<string, string>()) {
    for (const entry of readdirSync(pathOf(folder), { withFileTypes: true })) {
      const path = folder + entry.name
      // Links aren't followed, and an empty folder leaves no entry.
      if (entry.isDirectory()) look(`${path}/`, found)
      else found.set(path, entry.isFile() ? at.sha(path) : linkRevision(readlinkSync(pathOf(path))))
    }
    return found
  }

  function change(by: string) {
    const before = look()
    const name = names[chance(names.length)]!
    // In an empty folder this is undefined, and the step falls through to writing.
    const some = [...before.keys()][chance(before.size || 1)]
    const what = chance(6)
    if (some && what === 0) rmSync(pathOf(some))
    else if (some && what === 1 && !existsSync(pathOf('moved')))
      renameSync(pathOf(some.split('/')[0]!), pathOf('moved'))
    else {
      const parts = name.split('/')
      const places = parts.map((_, at) => parts.slice(0, at + 1).join('/'))
      // The first part of the path that is no folder has to go: for `dir/sub/y` that is `dir` if a
      // file lies there. The name itself matches at the latest, so one is always found.
      const inTheWay = places.find((place) => place === name || !isFolder(place))!
      rmSync(pathOf(inTheWay), { recursive: true, force: true })
      mkdirSync(dirname(pathOf(name)), { recursive: true })
      if (some && what === 2) symlinkSync(pathOf(some), pathOf(name))
      else at.write(name, `${events.length}\n`)
    }
    const after = look()
    for (const path of new Set([...before.keys(), ...after.keys()])) {
      const [from = null, to = null] = [before.get(path), after.get(path)]
      if (from !== to) events.push({ path, from, to, by })
    }
  }

  const trail = await changes.follow({ thread: at.thread, turn: at.turn, folder: at.folder })
  const calls = Array.from({ length: 8 }, (_, number) => `call ${number}`)
  for (const call of calls) {
    change('the person')
    const own = { thread: at.thread, turn: at.turn, call, folder: at.folder }
    const isOurs = chance(2) > 0
    await (isOurs ? changes.begin(own) : trail.begin(call, []))
    // Between one and four changes, as `chance(4)` gives 0 to 3.
    for (let more = chance(4); more >= 0; more--) change(call)
    if (isOurs) changes.end(call)
    else trail.end(call)
    // `end` only queues the comparison. Without this wait, the person's next change could be taken
    // for the call's.
    await changes.settled(at.folder)
  }
  trail.stop(0)

  for (const call of calls) {
    const known = at.store.read((sql) => loadCall(sql, call))!.files!
    const own = events.filter(({ by }) => by === call)
    // Only the net effect counts: what a call wrote and removed again is not listed.
    const done = [...new Set(own.map(({ path }) => path))].flatMap((path) => {
      const steps = own.filter((step) => step.path === path)
      const [from, to] = [steps[0]!.from, steps.at(-1)!.to]
      return from === to ? [] : [{ path, before: from, after: to }]
    })
    const byPath = (one: { path: string }, other: { path: string }) => (one.path < other.path ? -1 : 1)
    expect(known.map(({ path, before, after }) => ({ path, before, after })).sort(byPath)).toEqual(done.sort(byPath))
  }
})
