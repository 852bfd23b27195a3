/** Who wrote a line: asked as a page does, of a real Engine that has watched its agent in a real repository. */
import { execFileSync } from 'node:child_process'
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RequestEnvelope } from '#core/records/requests.ts'
import { answerTo } from '#renderer/review/provenance/answer.ts'
import { startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'

// The rules of the pages ask on which system they are.
vi.hoisted(() => vi.stubGlobal('navigator', { userAgent: 'Linux' }))

// The file changes hands in turn: the person commits one line, three agent conversations append,
// insert and reverse, and then the test itself edits on disk. After each step the same question is
// asked again, so an answer has to follow the text rather than its position.
test('a line leads to the call that wrote it, wherever others have moved it', async () => {
  const place = placeForTest()
  const { folder } = place
  const file = join(folder, 'price.ts')
  writeFileSync(file, 'export const currency = chooseCurrency()\n')
  // Name and address come with each command, so the commit works on a machine where git has no
  // identity set.
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@a', ...words], { cwd: folder })
  git('init', '--quiet')
  git('add', '.')
  git('commit', '--quiet', '-m', 'First')

  const engine = await startEngine(place, folder)
  onTestFinished(() => void process.kill(engine.pid))
  const host = {
    async request({ method, path }: RequestEnvelope) {
      return { status: 200, body: await engine.request(method, path) }
    },
  }
  async function work(prompt: string) {
    const thread = await engine.begin(folder)
    const turn = await engine.say(thread, prompt)
    // The turn is matched as well as the event, so the end of another turn in this thread doesn't
    // count.
    await engine.events(thread, ({ event, turn_id }) => event === 'turn.completed' && turn_id === turn)
    return thread
  }
  const where = { folders: [folder], first: null }
  async function wrote(text: string) {
    const line = readFileSync(file, 'utf8').split('\n').indexOf(text) + 1
    const answer = await answerTo(host, where, { kind: 'line', path: 'price.ts', line, text })
    if (answer.kind !== 'line' || !answer.origin) return null
    return { by: answer.origin.call.thread, later: answer.origin.later.map(({ thread }) => thread) }
  }

  const total = 'export const total = price * count'
  const first = await work(`run echo '${total}' >> price.ts`)
  await expect.poll(() => wrote(total)).toEqual({ by: first, later: [] })
  const below = await work("run sed -i '1i // What one pays\\n// in the end' price.ts")
  await expect.poll(() => wrote(total)).toEqual({ by: first, later: [below] })
  const around = await work('run tac price.ts > turned && mv turned price.ts')
  // `later` runs from the newest to the oldest conversation that moved the line, without the one
  // that wrote it.
  await expect.poll(() => wrote(total)).toEqual({ by: first, later: [around, below] })
  expect(await wrote('// What one pays')).toEqual({ by: below, later: [around] })
  // These are the person's own, also where an agent has carried them elsewhere.
  expect(await wrote('export const currency = chooseCurrency()')).toBeNull()
  // These edits come from the test's own process, not from a call of the agent. The changed total
  // must lose its origin too, though most of its text is still the agent's.
  appendFileSync(file, '}\nexport const discount = askTheBoss()\n')
  writeFileSync(file, readFileSync(file, 'utf8').replace(total, `${total} - discount`))
  for (const text of [`${total} - discount`, '}', 'export const discount = askTheBoss()'])
    expect(await wrote(text)).toBeNull()

  const history = await answerTo(host, where, { kind: 'file', path: 'price.ts' })
  expect(history).toMatchObject({ threads: [{ thread: around, calls: 1 }, { thread: below }, { thread: first }] })
})
