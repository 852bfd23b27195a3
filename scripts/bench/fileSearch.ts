/** How long the Engine looks for a file in a very large folder, beside git, which merely lists what lies there. */
import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startEngine } from '#tests/helpers/engine.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { type Figure, median, taking } from './figure.ts'

const files = 50_000
const folders = 500
/** Letter by letter, as a person types them. */
const words = ['component4', 'part 17', 'x']
const rounds = 3
const betweenLettersMs = 120

export async function measureFileSearch(): Promise<Figure[]> {
  const place = makePlace()
  const { folder } = place
  // A git that fails throws, so it can't count as a quick run. The listing takes about 1.5 MB,
  // more than the 1 MiB that `spawnSync` allows by default; beyond its limit git would be killed
  // and have no status.
  const git = (...args: string[]) => {
    const { status, stderr } = spawnSync('git', args, { cwd: folder, env: place.environment, maxBuffer: 2 ** 24 })
    if (status !== 0) throw new Error(String(stderr))
  }
  try {
    for (let at = 0; at < folders; at++) mkdirSync(join(folder, `src/part${at}`), { recursive: true })
    // The remainder spreads them evenly, 100 to a folder: file 1234 becomes
    // `src/part234/component1234.ts`.
    for (let at = 0; at < files; at++) writeFileSync(join(folder, `src/part${at % folders}/component${at}.ts`), '')
    git('init', '--quiet')
    // `git ls-files` reads the index, so it would list nothing without this.
    git('add', '.')

    const engine = await startEngine(place, folder)
    const thread = await engine.begin(folder)
    const find = (query: string) =>
      engine.request(
        'GET',
        `/v1/workspace/files/search?query=${encodeURIComponent(query)}&limit=40&thread_id=${thread}`,
      )
    // Kept apart from the others, as it is the first search that this Engine is asked for.
    const first = await taking(() => find('c'))
    const alone: number[] = []
    const ours: number[] = []
    for (const word of Array.from({ length: rounds }, () => words).flat()) {
      // Each beginning of a word is a search of its own: 10, 7 and 1 for the three words, so 54 in
      // three rounds. Git runs right before each, so that both meet the same load.
      for (let end = 1; end <= word.length; end++) {
        await wait(betweenLettersMs)
        alone.push(await taking(() => git('ls-files')))
        ours.push(await taking(() => find(word.slice(0, end))))
      }
    }
    return [
      { what: 'git lists 50,000 files after', value: median(alone), most: null, unit: 'ms' },
      { what: '… the Engine finds some of them, beside that', value: median(ours) / median(alone), most: 1, unit: '×' },
      { what: '… for the first who asks', value: first, most: null, unit: 'ms' },
    ]
  } finally {
    await place.clear()
  }
}
