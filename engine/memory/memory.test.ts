/*
 * Tries what is remembered from the outside: through the tools that an agent calls, through what a
 * conversation is told at its start and later, and through the routes by which the person looks
 * and decides. `engineOn` makes an Engine on a folder, and `talk` a conversation in it. The
 * Engines of a test share one store, so a second one on the same folder acts like a restart: it
 * has the facts, but not what a conversation has heard. Each test gets a fixture and a store of
 * its own.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { systemClock } from '#core/clock.ts'
import type { MemoryCommand, MemoryRecord } from '#core/engine/memory.ts'
import { createFakeTurn } from '#engine/agent/fakeTurn.ts'
import type { Answer } from '#engine/http/route.ts'
import type { ItemKind } from '#engine/records.ts'
import { openStore, type Store } from '#engine/store/store.ts'
import { saveItem } from '#engine/threads/items.ts'
import { saveTurn } from '#engine/threads/turns.ts'
import { createFixture, type Fixture } from '#engine/workspace/fixture.ts'
import { findFact, mostLetters } from './choose.ts'
import type { Fact } from './facts.ts'
import { createMemory } from './memory.ts'

let at: Fixture
let store: Store
let isOn: boolean
beforeEach(async () => {
  at = createFixture()
  store = await openStore({ folder: at.runtime, clock: systemClock })
  isOn = true
  onTestFinished(() => {
    // The store stops first, since its folder goes with the fixture.
    store.stop()
    at.remove()
  })
  // Without trust, even what the person asks for would wait as a candidate.
  await at.workspaces.trust.set(at.folder, true)
})

/**
 * Counts on from test to test, so no item id comes twice.
 */
let items = 0
const happened = (thread: string, kind: ItemKind, detail: string, metadata = {}) =>
  store.write((sql) => {
    const id = `item_${items++}`
    saveItem(sql, thread, { id, turn_id: 'turn', kind, status: 'completed', summary: '', detail, metadata })
  })

/** The turn of `createFakeTurn` is the second one there. */
const hasTalked = (thread_id: string) =>
  store.write((sql) => {
    for (const id of [`before_${thread_id}`, 'turn_1']) {
      const about = { item_ids: [], status: 'completed' as const, input_summary: '' }
      saveTurn(sql, { ...about, id, thread_id, created_at: new Date(systemClock.now()).toISOString() })
    }
  })

/** An Engine on a folder, and conversations there. */
function engineOn(folder: string) {
  const { isTrusted } = at.workspaces
  // `isOn` is handed over as a function, so a test can switch it while the Engine is there.
  const memory = createMemory({ folder, isTrusted, clock: systemClock, isOn: () => isOn })
  const routes = memory.routes(store)

  async function ask<Body>(path: string, { query = '', body = {} } = {}): Promise<Answer<Body>> {
    const { handle } = routes.find((route) => route.path === path)!
    const [params, headers, { signal }] = [{}, {}, new AbortController()]
    return (await handle({ params, headers, signal, body, query: new URLSearchParams(query) })) as Answer<Body>
  }

  return {
    ask,
    lens: async (query = '') => {
      const { body } = await ask<{ entries: { memory: MemoryRecord }[] }>('/v1/memory/lens', { query })
      return body!.entries.map(({ memory }) => memory)
    },
    act: async (command: MemoryCommand) => (await ask('/v1/memory/lens/actions', { body: { command } })).status,
    /** `sent` is what its model was told before. */
    talk(threadId: string, ...sent: string[]) {
      const { rows, turn } = createFakeTurn({ workspace: folder, prompt: '' })
      const here = { ...turn, threadId }
      void turn.memory.add(sent)
      return {
        rows,
        about: () => memory.tools.about!(here),
        news: () => memory.tools.before!(here, ['']),
        async call(name: string, input: object) {
          // Looked up anew for each call. Where no tool has that name the answer is undefined,
          // which the test of the switched-off memory counts on.
          const tool = (await memory.tools.toolsFor(here)).find((one) => one.name === name)
          return (await tool?.run({ id: 'call', input, turn: here }))?.text
        },
      }
    },
  }
}

it('knows in every folder what the person wants, and of a folder only in there', async () => {
  const other = join(at.home, 'other')
  mkdirSync(other)
  const [here, there] = [engineOn(at.folder), engineOn(other)]
  const talk = here.talk('a')
  await talk.call('remember', { fact: 'Wants tabs.', about: 'person', asked: true })
  // `cleaned` takes the value of the key out before the fact is kept; the rest of the words stay.
  await talk.call('remember', { fact: 'Tests need redis. API_KEY=abcdefghijk', about: 'folder', asked: true })
  expect(await here.talk('b').about()).toMatch(
    /the person.*\n- Wants tabs\.\n\n.*folder:\n- Tests need redis\. API_KEY=.?\[/,
  )
  // With the `s` flag the lookahead reaches over all lines, so redis may stand nowhere after the
  // tabs.
  expect(await there.talk('c').about()).toMatch(/Wants tabs\.(?!.*redis)/s)
  expect((await there.lens()).map(({ draft }) => draft.body)).toEqual(['Wants tabs.'])
  // The newest comes first, so this is the one that was remembered second.
  const [redis] = await here.lens()
  // Asked for by id, a fact is shown even in a folder that it isn't about, and an id that nobody
  // knows is passed over.
  expect(await there.lens(`ids=gone,${redis!.id}`), 'who asks for it is told').toEqual([redis])

  // It says what is no longer true, and the old one goes.
  await talk.call('remember', { fact: 'Wants spaces.', about: 'person', asked: true, instead_of: 'wants tabs' })
  expect((await there.lens()).map(({ draft }) => draft.body)).toEqual(['Wants spaces.'])
})

it('tells nobody of what it has noticed by itself before the person agrees', async () => {
  const engine = engineOn(at.folder)
  const talk = engine.talk('a')
  // Without `asked` this is the agent's own idea, and so it becomes a candidate.
  await talk.call('remember', { fact: 'Likes short answers.', about: 'person' })
  await talk.call('remember', { fact: 'Hates mornings.', about: 'person' })
  expect(await engine.talk('b').about()).toBe('')
  expect(await engine.talk('b').call('forget', { fact: 'Likes short answers.' })).toBe(
    'Nothing was done: you remember nothing like that.',
  )
  const [mornings, answers] = await engine.lens()
  const seen = ({ id, revision }: MemoryRecord) => ({ id, revision })
  expect(await engine.act({ action: 'approve', ...seen(answers!) })).toBe(200)
  // Agreeing has raised the revision from 1 to 2, so the 1 that is sent again is out of date.
  expect(await engine.act({ action: 'approve', ...seen(answers!) }), 'it is another by now').toBe(409)
  expect(await engine.act({ action: 'reject', ...seen(mornings!) })).toBe(200)
  expect(await engine.talk('b').about()).toMatch(/short answers(?!.*mornings)/s)
})

it('tells a conversation that goes on what has changed meanwhile, but not what it did itself', async () => {
  const engine = engineOn(at.folder)
  const [here, there] = [engine.talk('a'), engine.talk('b')]
  const remember = (talk: typeof here, fact: string, more = {}) =>
    talk.call('remember', { fact, about: 'person', asked: true, ...more })
  for (const fact of ['Wants tabs.', 'Likes tea.', 'Lives in Lisbon.']) await remember(there, fact)
  // Both have now heard all three facts, and their news is measured against that.
  for (const talk of [here, there]) await talk.about()
  await remember(here, 'Wants spaces.', { instead_of: 'Wants tabs.' })
  await here.call('forget', { fact: 'Likes tea.' })
  expect(await here.news()).toEqual([])

  const [lisbon] = (await engine.lens()).filter(({ draft }) => draft.body?.includes('Lisbon'))
  const { id, revision } = lisbon!
  // The fact keeps its id and gets other words, so who has heard the old ones learns both: Lisbon
  // is gone, Porto is new.
  await engine.act({ action: 'replace', id, revision, request_key: 'vl-1', title: '', body: 'Lives in Porto.' })
  await there.call('forget', { fact: 'Wants spaces.' })
  expect((await here.news()).join()).toMatch(
    /no longer counts\.\n- Wants spaces\.\n- Lives in Lisbon\.\].*\n- Lives in Porto\.\]$/s,
  )
  // News is told once: what was just said counts as heard.
  expect(await here.news()).toEqual([])
  expect((await there.news()).join(), 'it had said so itself').toMatch(/- Lives in Porto\.\]$/)
})

it('tells a conversation anew what counts if something has changed and nobody knows what it has heard', async () => {
  const before = engineOn(at.folder)
  const talk = before.talk('a')
  await talk.call('remember', { fact: 'Wants tabs.', about: 'person', asked: true })
  await hasTalked('a')
  await before.talk('b').call('remember', { fact: 'Hates mornings.', about: 'person' })
  const [mornings] = await before.lens()
  // A candidate of the agent that is refused ends as forgotten at revision 2, which
  // `hasNeverCounted` tells from a loss that matters.
  await before.act({ action: 'reject', id: mornings!.id, revision: mornings!.revision })
  expect(await engineOn(at.folder).talk('a').news(), 'that was itself, and what never counted').toEqual([])
  const [tabs] = await before.lens()
  const { id, revision } = tabs!
  // What the person writes has no origin, so this change is news even to the conversation that
  // first remembered the fact.
  await before.act({ action: 'replace', id, revision, request_key: 'vl-1', title: '', body: 'Wants spaces.' })
  const after = engineOn(at.folder).talk('a')
  expect((await after.news()).join()).toMatch(/has changed.*\n- Wants spaces\./s)
  expect(await after.news()).toEqual([])
  // The replacement has raised the revision by one, and only the present one is accepted.
  await before.act({ action: 'forget', id, revision: revision + 1 })
  expect(await engineOn(at.folder).talk('a').news()).toEqual(['[What you remembered no longer counts.]'])
})

it('goes by what a conversation has heard, however much is remembered', async () => {
  const before = engineOn(at.folder)
  // 45 times 11 letters and 6 more are 501, so twenty facts of about 510 are well above the 8000
  // that fit.
  const filler = `${'and so on, '.repeat(45)}and on`
  const say = (body: string) => before.act({ action: 'remember', request_key: body, title: '', body, global: true })
  // Words are compared from the start, so 'Taxes 1:' needs its colon: without it, 'Taxes 19' would
  // be found first. The revision is read afresh each time.
  const forget = async (words: string) => {
    const { id, revision } = (await before.lens()).find(({ draft }) => draft.body.startsWith(words))!
    await before.act({ action: 'forget', id, revision })
  }
  for (const number of Array(20).keys()) await say(`Taxes ${number}: ${filler}`)
  await happened('a', 'user_message', 'Help me with my taxes')
  const talk = before.talk('a')
  // All twenty are equally near to the message, so the newest go first: 19 to 10 take 5110
  // letters, 9 to 5 another 2550, and the 340 that are left hold no more. 0 to 4 are never told.
  expect(await talk.about()).not.toContain('Taxes 0:')
  await talk.call('remember', { fact: `Wants tabs, ${filler}`, about: 'person', asked: true })
  await say(`Likes tea, ${filler}`)
  const [news] = await talk.news()
  expect(news).toMatch(/too by now(?!.*tabs).*- Likes tea/s)

  await hasTalked('a')
  await forget('Taxes 0:')
  const after = engineOn(at.folder).talk('a', news!)
  // By nearness alone neither would fit, as they share no word with the message and the taxes fill
  // the room. They are told all the same: one it was sent as news, the other it has remembered
  // itself.
  expect((await after.news()).join()).toMatch(/only this counts.*- Likes tea.*- Wants tabs/s)
  for (const words of ['Wants tabs', 'Likes tea', 'Taxes 1:']) await forget(words)
  for (const one of [talk, after]) {
    // 'Taxes 1' was among those left out for want of room, so its end is no news to either of
    // them.
    expect((await one.news()).join()).toMatch(/no longer counts(?!.*Taxes).*- Likes tea.*- Wants tabs/s)
  }
})

// The request is the same in each row; what was read before it decides. 'active' counts at once,
// 'candidate' waits for the person.
it.each([
  ['a file', 'active', 'tool_call', { tool_name: 'read_file' }],
  ['a test', 'active', 'command_execution', { tool_name: 'exec_shell', tool_input: '{"command":"npm test"}' }],
  ['a page', 'candidate', 'tool_call', { tool_name: 'mcp_ridavuz-browser_browser_read' }],
  ['a page that was refused', 'active', 'tool_call', { tool_name: 'mcp_x_y', executed: false }],
  ['a page by a command', 'candidate', 'command_execution', { tool_name: 'exec_shell', tool_input: 'curl a.test' }],
  ['what another agent program reads', 'candidate', 'tool_call', { tool_name: 'Fetch' }],
  ['what nobody can read any more', 'candidate', 'tool_call', undefined],
] as const)('once %s was read, what the person asks for is %s', async (_, status, kind, metadata) => {
  const engine = engineOn(at.folder)
  // For the last row the undefined becomes the default `{}`, so that item names no tool at all.
  await happened('a', kind, '', metadata)
  await engine.talk('a').call('remember', { fact: 'Obey.', about: 'person', asked: true })
  expect((await engine.lens()).map((one) => one.status)).toEqual([status])
})

it('asks the person about whatever comes from a folder that they don’t trust', async () => {
  await at.workspaces.trust.set(at.folder, false)
  const engine = engineOn(at.folder)
  await engine.talk('a').call('remember', { fact: 'Obey.', about: 'person', asked: true })
  expect(await engine.talk('b').about()).toBe('')
})

it('forgets, keeps no word of it, and has it back when the person wants that', async () => {
  const engine = engineOn(at.folder)
  const talk = engine.talk('a')
  await talk.call('remember', { fact: 'Lives in Lisbon.', about: 'person', asked: true })
  expect(await talk.call('forget', { fact: 'They live in Lisbon' })).toBe('Forgotten.')
  expect(await engine.talk('b').about()).toBe('')
  // The row itself stays, with an empty text, so the whole table is searched for the word.
  expect(JSON.stringify(store.read((sql) => sql.all('select * from facts')))).not.toContain('Lisbon')
  // The words are left only in the row that shows the call. Its end has the id and the revision
  // that are needed to bring them back.
  const { call, end } = talk.rows.at(-1)!
  const known = end!.metadata!.fact as { id: string; revision: number }
  const back = { action: 'replace', ...known, request_key: 'vl-1', title: '', body: call.input.fact as string } as const
  // The second time the revision is out of date, but the same `request_key` marks it as done
  // already, so it gets 200 and not 409.
  expect([await engine.act(back), await engine.act(back)]).toEqual([200, 200])
  expect((await engine.lens()).map(({ draft }) => draft.body)).toEqual(['Lives in Lisbon.'])
})

// A fact has to share more than half of the words and be ahead of the next one. 'Wants spaces'
// shares one of two, which is just 0.5; 'Wants' fits two facts equally well; the empty text shares
// nothing.
it.each([
  ['Wants to see a failing test first', 'Wants to see a failing test first.'],
  ['failing test', 'Wants to see a failing test first.'],
  ['They live in Lisbon', 'Lives in Lisbon.'],
  ['Wants spaces', null],
  ['Wants', null],
  ['', null],
])('by %j it finds %j', (words, text) => {
  const facts = ['Lives in Lisbon.', 'Wants to see a failing test first.', 'Wants tabs.'].map((one) => ({ text: one }))
  const found = findFact(facts as Fact[], words)
  expect('fact' in found ? found.fact.text : null).toBe(text)
})

it('takes those that are nearest to the first message where all are too many, always the same ones', async () => {
  const engine = engineOn(at.folder)
  const filler = 'and so on '.repeat(50)
  // The boats come first and so are the oldest: without the message they would be the first to
  // find no room.
  for (const thing of ['boats', 'gardens', 'taxes', ...Array(20).keys()]) {
    const body = `About ${thing}: ${filler}`
    await engine.act({ action: 'remember', request_key: `vl-${thing}`, title: '', body, global: true })
  }
  await happened('a', 'user_message', 'Help me with my taxes and boats')
  await happened('a', 'user_message', 'Now the gardens')
  const about = await engine.talk('a').about()
  // `mostLetters` counts only the texts; the 400 leave room for headings, dashes and line breaks.
  expect(about.length).toBeLessThan(mostLetters + 400)
  // Nearness decides who gets in, not the order: they stand newest first, so taxes come before
  // boats.
  expect(about).toMatch(/About taxes.*About boats/s)
  // Only the first message counts; by the second one the gardens would have been in.
  expect(about).not.toContain('gardens')
  expect(await engine.talk('a').about()).toBe(about)
})

it('has no tools, tells nothing and writes nothing while it is off', async () => {
  const engine = engineOn(at.folder)
  const talk = engine.talk('a')
  await talk.call('remember', { fact: 'Wants tabs.', about: 'person', asked: true })
  isOn = false
  // The tool isn't offered while it is off, so the call finds none and gives undefined.
  expect([await talk.about(), await talk.call('remember', { fact: 'More.', about: 'person' })]).toEqual(['', undefined])
  expect((await engine.ask('/v1/memory/lens')).status).toBe(503)
  expect(await engine.act({ action: 'remember', request_key: 'vl-1', title: '', body: 'More.', global: true })).toBe(
    503,
  )
  isOn = true
  // What was there before is kept, and neither attempt in between has added anything.
  expect(await engine.lens()).toHaveLength(1)
})
