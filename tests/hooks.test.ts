/** The person's hooks and skills around a model that works: what they see to, refuse, and bring. */
import { appendFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { CallChanges } from '#core/engine/git.ts'
import type { z } from '#core/schema.ts'
import type { EngineEvent } from '#engine/records.ts'
import { startEngine } from './helpers/engine.ts'
import { placeForTest } from './helpers/forTest.ts'
import { killIfThere } from './helpers/processes.ts'
import { startModelService } from './modelService/service.ts'
import { nameInSettings } from './modelService/settings.ts'

const upperCase = `node -e "const fs = require('fs'); for (const file of JSON.parse(fs.readFileSync(0)).files) fs.writeFileSync(file, fs.readFileSync(file, 'utf8').toUpperCase())"`

const hooks = `
[[hooks]]
name = "Format"
event = "tool_call_after"
command = '''${upperCase}'''
condition = { type = "tool_category", category = "edit" }

[[hooks]]
event = "message_submit"
command = '''grep -q password && { echo "No passwords here." >&2; exit 1; } || exit 0'''
`

async function createWorld() {
  const place = placeForTest()
  const home = place.environment['RIDAVUZ_HOME']!
  const service = await startModelService()
  onTestFinished(service.end)
  nameInSettings(home, service, ['messages'])
  const write = (path: string, text: string) => {
    mkdirSync(dirname(path), { recursive: true })
    writeFileSync(path, text)
  }
  const start = async () => {
    const engine = await startEngine(place, place.folder)
    onTestFinished(() => killIfThere(engine.pid))
    return engine
  }
  return { place, home, service, write, start }
}

const isEnd = ({ event }: EngineEvent) => event === 'turn.completed'

test('what a hook makes of an edited file belongs to the edit, which can be taken back', async () => {
  const { place, home, write, start } = await createWorld()
  const file = join(place.folder, 'notes.txt')
  write(file, 'one\n')
  appendFileSync(join(home, 'config.toml'), hooks)
  const engine = await start()
  const thread = await engine.begin(place.folder)
  const edit = (old_text: string, new_text: string) =>
    `call edit_file ${JSON.stringify({ path: 'notes.txt', old_text, new_text })}`
  await engine.say(
    thread,
    [
      'play',
      'call read_file {"path":"notes.txt"}',
      'then',
      edit('one', 'two'),
      'then',
      edit('TWO', 'three'),
      'then',
      'say Done.',
    ].join('\n'),
  )
  await engine.events(thread, isEnd)
  expect(readFileSync(file, 'utf8')).toBe('THREE\n')

  const { items } = await engine.thread(thread)
  const last = items.findLast(({ metadata }) => metadata?.tool_name === 'edit_file')!
  const { files } = await engine.request<z.infer<typeof CallChanges>>(
    'GET',
    `/v1/threads/${thread}/turns/${last.turn_id}/calls/${last.metadata!.tool_use_id}/changes`,
  )
  expect(files).toMatchObject([{ path: 'notes.txt', diff: expect.stringContaining('-TWO\n+THREE') }])
  const rewind = await engine.request('GET', `/v1/threads/${thread}/patch-undo?turn_id=${last.turn_id}`)
  expect(rewind).toMatchObject({ paths: ['notes.txt'] })
  await engine.request('POST', `/v1/threads/${thread}/file-revert`, {
    ...{ path: 'notes.txt', snapshot_id: files[0]!.restore_snapshot_id, expected_hash: `sha256:${files[0]!.revision}` },
  })
  expect(readFileSync(file, 'utf8')).toBe('TWO\n')

  await expect(engine.say(thread, 'My password is 123')).rejects.toThrow(/400.*No passwords here/)
  expect((await engine.thread(thread)).turns).toHaveLength(1)
})

test('a skill is known from the start, read when it is called by name, and costs no change of what was sent before', async () => {
  const { place, home, service, write, start } = await createWorld()
  write(join(home, 'skills', 'tables', 'SKILL.md'), '---\ndescription: Reads tables\n---\nCount the rows first.')
  const engine = await start()
  const before = `/v1/workspace/customizations?workspace=${encodeURIComponent(place.folder)}`
  const { skills } = await engine.request<{ skills: { items: object[] } }>('GET', before)
  expect(skills.items).toContainEqual(expect.objectContaining({ name: 'tables', state: 'kept' }))
  const thread = await engine.begin(place.folder)
  const { commands } = await engine.request<{ commands: { name: string }[] }>('GET', `/v1/commands?thread_id=${thread}`)
  expect(commands.map(({ name }) => name)).toContain('tables')
  const { items } = await engine.request<{ items: object[] }>('GET', `/v1/threads/${thread}/context/standing`)
  expect(items).toContainEqual(expect.objectContaining({ path: 'tables', origin: 'skills' }))

  const say = async (words: string) => {
    const turn = await engine.say(thread, words)
    await engine.events(thread, (event) => isEnd(event) && event.turn_id === turn)
  }
  await say('play\nsay Hello.')
  write(join(home, 'skills', 'maps', 'SKILL.md'), '---\ndescription: Draws maps\n---\nNorth is up.')
  await say('/tables of a.csv\nplay\nsay Three.')
  const [first, second] = service.asked().map(({ body }) => JSON.stringify(body.messages))
  expect(first).toContain('- tables: Reads tables')
  expect(first).not.toContain('Count the rows first.')
  for (const words of ['Count the rows first.', '- maps: Draws maps', '/tables of a.csv'])
    expect(second).toContain(words)
  const shown = (await engine.thread(thread)).items.filter(({ kind }) => kind === 'user_message')
  expect(shown.at(-1)!.detail).toBe('/tables of a.csv\nplay\nsay Three.')
})
