/** A file outlives whatever ends its save: it is the old one or the new one, and nothing else lies beside it. */
import { chmodSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setImmediate as turn, setTimeout as pause } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { startEngine } from '../helpers/engine.ts'
import { placeForTest } from '../helpers/forTest.ts'
import { isRunning, until } from '../helpers/processes.ts'

const rounds = 20
const name = 'notes.md'
/**
 * Large enough for a save to be caught in the middle: "afterwards" and its line break are 11
 * characters, 3,300,000 in all. They are plain ASCII, so characters can be compared with bytes on
 * the disk.
 */
const textOf = (version: string) => `${version}\n`.repeat(300_000)
const [before, after] = [textOf('before'), textOf('afterwards')]

test.each([
  { file: 'an old file', mode: 0o700 },
  { file: 'a new one', mode: null },
])(
  'an Engine killed in the middle of saving $file leaves it whole',
  async ({ mode }) => {
    const place = placeForTest()
    const path = join(place.folder, name)
    // The folder holds nothing else, so whatever isn't the file itself counts as a draft of it.
    const drafts = () => readdirSync(place.folder).filter((other) => other !== name)
    // A draft can vanish between the listing and this look; it then counts as empty instead of
    // throwing.
    const sizeOf = (draft: string) => statSync(join(place.folder, draft), { throwIfNoEntry: false })?.size ?? 0
    let hit = 0
    for (let round = 0; round < rounds; round++) {
      const engine = await startEngine(place, place.folder)
      await until(`round ${round}: nothing lies beside the file`, () => drafts().length === 0)
      rmSync(path, { force: true })
      if (mode !== null) {
        writeFileSync(path, before)
        chmodSync(path, mode)
      }
      const read = () => engine.request<{ revision: string }>('GET', `/v1/workspace/files/read?path=${name}&limit=1`)
      // A file that exists is saved against the revision just read; null goes with a file that
      // isn't there yet.
      const expected_revision = mode === null ? null : (await read()).revision

      let isOver = false
      const save = engine.request('PUT', '/v1/workspace/files', { path: name, content: after, expected_revision })
      const ended = save.catch(() => {}).finally(() => (isOver = true))
      // Each round lets it come a little further: first through the text, then to the moment when that gets its name.
      const enough = after.length * Math.min(1, (2 * round) / rounds)
      // Round 5 waits for a draft of 1,650,000 bytes, and from round 10 on for the full text. The
      // turn lets the answer to the save come in, which ends the loop if no draft was caught.
      while (!isOver && !drafts().some((draft) => sizeOf(draft) >= enough)) await turn()
      // Rounds 11 to 19 wait another 1 to 9 milliseconds, to hit the time around the renaming.
      if (2 * round > rounds) await pause(round - rounds / 2)
      process.kill(engine.pid, 'SIGKILL')
      await ended
      await until('the Engine is gone', () => !isRunning(engine.pid))

      // A draft left behind proves that a save was cut off. Without a single one in all rounds,
      // the test would have shown nothing.
      hit += drafts().length
      // Keeps drafts with any right for group or others: 0o700 gives 0 here, 0o644 gives 0o044.
      const open = drafts().filter((draft) => statSync(join(place.folder, draft)).mode & 0o077)
      if (mode !== null) expect(open, 'copies of a private file that others can read').toEqual([])
      const found = readdirSync(place.folder).includes(name) ? readFileSync(path, 'utf8') : null
      // For a new file, "the old one" means that there is none, so null is whole as well.
      const isWhole = found === after || found === (mode === null ? null : before)
      expect(isWhole, `round ${round}: ${found?.length} characters`).toBe(true)
      // The mode of an old file is kept. A new one gets the usual rights: with a umask of 0o022
      // that is 0o644.
      if (found !== null) expect(statSync(path).mode & 0o777).toBe(mode ?? 0o666 & ~process.umask())
    }
    expect(hit, 'saves that were cut off').toBeGreaterThan(0)
    // The last round may have left a draft, and it takes one more start to clear it away.
    await startEngine(place, place.folder)
    await until('nothing lies beside the file', () => drafts().length === 0)
  },
  240_000,
)
