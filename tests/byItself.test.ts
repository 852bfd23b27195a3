/** The real Engine with a model that thinks as told, at work while nobody is there. */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Automation } from '#core/engine/automations.ts'
import { createMovableTime } from '#engine/testing/time.ts'
import { type Engine, startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'
import { until } from './helpers/processes.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

/**
 * What the automations made directly through the Engine's interface may do: no shell, no trust,
 * and no approval by itself.
 */
const rights = { allow_shell: false, trust_mode: false, auto_approve: false }

/**
 * Sets up one Engine with its model and clock. `plays` maps words that the model hears to what it
 * then does. The order matters: the clock's variables and the model's address must be in the place
 * before the Engine starts, as a running process doesn't take up later changes to the environment
 * it was given.
 */
async function sitDown(plays: Record<string, string>) {
  const place = placeForTest()
  const service = await startModelService({ plays })
  onTestFinished(service.end)
  const time = createMovableTime(place.root)
  Object.assign(place.environment, time.environment)
  nameInSettings(place.environment['RIDAVUZ_HOME']!, service, ['chat'])
  const engine = await startEngine(place, place.folder)
  /** What the model was given in the end, with its tools. */
  const told = (words: string) => {
    // Leaves out requests made for a name and those without a conversation. The last one that
    // holds the words is taken because it also carries the results of the tools called before it.
    const requests = service.requests.filter(
      ({ heard, forName }) => !forName && heard && JSON.stringify(heard.said).includes(words),
    )
    const last = requests.at(-1)!
    // Both are JSON text, so quotes inside a message appear escaped. `tools` is the whole request,
    // in which the definitions of the tools stand beside the conversation.
    return { text: JSON.stringify(last.heard!.said), tools: JSON.stringify(last.body) }
  }
  return { place, service, time, engine, told }
}

const routines = (engine: Engine) => engine.request<Automation[]>('GET', '/v1/automations')
const ended = (engine: Engine) =>
  until('the run has ended', async () => {
    // Looks at the first automation only, which is enough as long as a test makes just one. A run
    // that ends in any status but `completed` keeps this waiting.
    const run = (await routines(engine))[0]?.latest_run
    return run?.status === 'completed' ? run : null
  })

test('a morning brief knows yesterday’s commits and the conversation that waits, and has no commands', async () => {
  const prompt = 'Write my morning brief.'
  const { place, time, engine, told } = await sitDown({
    [prompt]:
      'call git_history {}\ncall list_sessions {}\ncall exec_shell {"command":"touch made"}\nthen\nsay Here it is.',
  })
  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...words], {
      cwd: place.folder,
      env: { ...place.environment, GIT_COMMITTER_DATE: new Date(time.now() - 43_200_000).toISOString() },
    })
  git('init', '-q')
  git('commit', '-q', '--allow-empty', '-m', 'Let kites fly higher')
  // A second conversation that gets stuck on purpose: it must ask before it writes, and nobody
  // answers. The brief may start only after the question has been put, or there would be nothing
  // waiting to report.
  const waits = await engine.begin(place.folder)
  await engine.request('PATCH', `/v1/threads/${waits}`, { permission_posture: 'ask', title: 'Mend the tail' })
  await engine.say(waits, 'play\ncall write_file {"path":"tail.txt","content":"Long"}')
  await engine.events(waits, ({ event }) => event === 'approval.required')

  const { id } = await engine.request<Automation>('POST', '/v1/automations', {
    ...{ name: 'Morning brief', prompt, rrule: 'FREQ=DAILY;BYHOUR=8;BYMINUTE=0', ...rights },
  })
  // Started by hand, so the clock needn't reach eight.
  await engine.request('POST', `/v1/automations/${id}/run`)
  await ended(engine)
  const { text, tools } = told(prompt)
  expect(text).toContain('This is the automation “Morning brief”')
  expect(text).toContain('Ada: Let kites fly higher')
  expect(text).toMatch(/Mend the tail” waits for the person: Write .*tail\.txt/)
  expect(tools).toContain('"name":"git_changes"')
  // The model did call `exec_shell`, so its name may well stand in the conversation. Only a name
  // followed by a description is a definition, and that is what must be missing.
  expect(tools).not.toMatch(/"name":"(exec_shell|create_routine)","description/)
})

test('what is asked for every Friday is asked about first, and happens on Friday', async () => {
  const schedule = 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0'
  const { place, time, engine, told } = await sitDown({
    'Every Friday afternoon, tell me what changed.': `call create_routine ${JSON.stringify({
      ...{ name: 'What changed', instructions: 'Say what changed this week.', schedule, goes_on_here: true },
    })}\nthen\nsay It is set.`,
    'Say what changed this week.': 'say Nothing did.',
  })
  // Even a conversation that may do everything asks for this.
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'Every Friday afternoon, tell me what changed.')
  // The events come back up to and including the one waited for, so the last is the question.
  const [asked] = await engine.events(thread, ({ event }) => event === 'approval.required').then((all) => all.slice(-1))
  expect(asked!.payload).toMatchObject({
    tool_name: 'create_routine',
    input: { name: 'What changed', rrule: schedule, workspace: place.folder, destination_thread_id: thread },
  })
  // Asking alone makes nothing; the automation exists only after the answer below.
  expect(await routines(engine)).toEqual([])
  await engine.request('POST', `/v1/approvals/${String(asked!.payload.approval_id)}`, { decision: 'allow' })
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  expect(told('Every Friday').text).toContain('It runs next on Fri')

  const [routine] = await routines(engine)
  // Day 5 is Friday, counted from Sunday as 0.
  expect(new Date(routine!.next_run_at!).getDay()).toBe(5)
  // Moves the clock to the very moment it is due. Nothing here asks for a run, so it is the
  // Engine's own schedule that starts it.
  time.set(routine!.next_run_at!)
  await ended(engine)
  // Both messages stand in the same conversation, the second from the run on Friday, because the
  // routine was asked to go on here.
  const { items } = await engine.thread(thread)
  expect(items.filter(({ kind }) => kind === 'agent_message').map(({ detail }) => detail)).toEqual([
    'It is set.',
    'Nothing did.',
  ])
})

test('what the person allows only after its time is not made, and a run reads no secrets in what has changed', async () => {
  const late = { name: 'Tea', instructions: 'Say that the tea is ready.', schedule: 'FREQ=ONCE;IN=20' }
  const { place, time, engine, told } = await sitDown({
    'Tell me in twenty minutes.': `call create_routine ${JSON.stringify(late)}\nthen\nsay Well.`,
    'Say what is new.': 'call git_changes {}\nthen\nsay That.',
  })
  const thread = await engine.begin(place.folder)
  await engine.say(thread, 'Tell me in twenty minutes.')
  const [asked] = await engine.events(thread, ({ event }) => event === 'approval.required').then((all) => all.slice(-1))
  // An hour passes while the question waits, well beyond the twenty minutes asked for. The
  // approval that follows is valid but comes too late.
  time.set(time.now() + 3_600_000)
  await engine.request('POST', `/v1/approvals/${String(asked!.payload.approval_id)}`, { decision: 'allow' })
  await engine.events(thread, ({ event }) => event === 'turn.completed')
  // Two sides of one outcome: no automation was made, and the model was told why.
  expect([await routines(engine), told('in twenty minutes').text]).toEqual([
    [],
    expect.stringContaining('never comes due'),
  ])

  const git = (...words: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...words], {
      ...{ cwd: place.folder, env: place.environment },
    })
  const write = (text: string) => {
    // Each line begins with its file's name, as in `.env before`, so any text that leaks can be
    // traced to its file.
    for (const name of ['.env', 'kite.txt']) writeFileSync(join(place.folder, name), `${name} ${text}\n`)
  }
  write('before')
  git('init', '-q')
  // `-f` adds `.env` even where the person's own ignore rules would leave it out. It must be
  // tracked for its change to show up at all.
  git('add', '-f', '.env', 'kite.txt')
  git('commit', '-q', '-m', 'Begin')
  write('after')
  const { id } = await engine.request<Automation>('POST', '/v1/automations', {
    ...{ name: 'News', prompt: 'Say what is new.', rrule: 'FREQ=DAILY', ...rights },
  })
  await engine.request('POST', `/v1/automations/${id}/run`)
  await ended(engine)
  const { text } = told('Say what is new.')
  // The ordinary file appears with its new line. Of `.env` only the counts may appear, one line
  // added and one removed, and neither its old text nor its new.
  expect(text).toContain('+kite.txt after')
  expect(text).toContain('.env +1 -1, off limits for agents')
  expect(text).not.toMatch(/\.env (before|after)/)
})
