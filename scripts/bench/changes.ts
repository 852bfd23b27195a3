/** What it takes the Engine to look at a large repository, beside git alone, and how long a command waits for that. */
import { spawnSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { startEngine } from '#tests/helpers/engine.ts'
import { makePlace } from '#tests/helpers/place.ts'
import { type Figure, median, taking } from './figure.ts'

/**
 * A repository is committed, some of its files are changed, and then the same question is timed
 * two ways: git by itself, and a request to the Engine. After that whole turns with one command
 * are timed in the same folder. The repository has to be ready before the Engine starts on it.
 */
const files = 20_000
const changed = 300
const times = 15

export async function measureChanges(): Promise<Figure[]> {
  const place = makePlace()
  const { folder } = place
  // Spreads the files evenly, 100 to a folder: number 1234 becomes `f34/1234.txt`. The folders
  // must exist by then.
  const write = (at: number, text: string) => writeFileSync(join(folder, `f${at % 200}`, `${at}.txt`), text)
  const git = (...words: string[]) => {
    // Given on the command line, so that the commit needs no identity in any settings.
    const who = ['-c', 'user.name=Bench', '-c', 'user.email=bench@example.org']
    const { status, stderr } = spawnSync('git', [...who, ...words], { cwd: folder, env: place.environment })
    if (status) throw new Error(String(stderr))
  }
  try {
    for (let at = 0; at < 200; at++) mkdirSync(join(folder, `f${at}`))
    for (let at = 0; at < files; at++) write(at, `file ${at}\n`.repeat(20))
    git('init', '--quiet')
    git('add', '.')
    git('commit', '--quiet', '-m', 'All')
    // Git reads again what is as young as its index.
    await wait(1500)
    // Written after the commit, so git finds 300 files that differ from it.
    for (let at = 0; at < changed; at++) write(at, `changed ${at}\n`)

    const engine = await startEngine(place, folder)
    const thread = await engine.begin(folder)
    const look = () => engine.request('GET', `/v1/git?thread_id=${thread}`)
    // The first look isn't timed, so what it has to load doesn't count.
    await look()
    const alone: number[] = []
    const ours: number[] = []
    // The two alternate, so that a load on the computer meets both.
    for (let time = 0; time < times; time++) {
      alone.push(await taking(() => git('status')))
      ours.push(await taking(look))
    }

    const command = async () => {
      const turn = await engine.say(thread, 'run true')
      await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
    }
    // Likewise untimed, before those that count.
    await command()
    const commands: number[] = []
    for (let time = 0; time < times; time++) commands.push(await taking(command))
    return [
      {
        what: 'changes: status of 20,000 files, beside git',
        value: median(ours) / median(alone),
        most: 2.5,
        unit: '×',
      },
      { what: 'changes: a turn with one command there', value: median(commands), most: 1000, unit: 'ms' },
    ]
  } finally {
    await place.clear()
  }
}
