/*
 * Tests the summary of found setups and the importer that works on them. The fixture `found`
 * serves all of the tests, and `open` builds an importer on a fake host whose answers each test
 * decides. That host also logs the commands it gets, so the tests can check their order as well as
 * the state that ends up in the store.
 */
import { expect, test } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { ExternalSetupsAnswer, ExternalSetupsCommand, SetupServerView } from '#core/records/connectors.ts'
import { createFakeHost } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { normalizeSourcePath, summarizeExternalSetups } from './setups.ts'
import { createSetupsImport, sourcesOf } from './setupsImport.ts'

const server = (name: string, target: string, more: Partial<SetupServerView> = {}): SetupServerView => ({
  ...{ name, saveAs: name, kind: 'command', target, state: 'ready', presentAs: null, notes: [] },
  ...more,
})
const source = (id: string, ...servers: SetupServerView[]) => ({
  ...{ id, app: id, scope: 'user' as const, path: `/home/${id}.json`, hash: 'h', problem: null },
  servers,
})
/**
 * `files` and `same` differ in name and in a leading space of the target, which is trimmed, so
 * they count as one server in two sources. `db` is the one that gets another name.
 */
const found = [
  source('One', server('files', 'npx files'), server('db', 'db', { state: 'attention', saveAs: 'db-2' })),
  source('Two', server('same', ' npx files'), server('mail', 'mail'), server('old', 'old', { state: 'present' })),
]

test('the summary counts each state, and tells who else has the same server', () => {
  const { duplicateSourcesByTarget, ...counts } = summarizeExternalSetups(found)
  // Ready are `files`, `same` and `mail`. `db` counts both as `attention` and as `renamed`, so the
  // parts add up to more than the total.
  expect(counts).toEqual({ total: 5, ready: 3, attention: 1, present: 1, renamed: 1, unsupported: 0 })
  expect([...duplicateSourcesByTarget]).toEqual([['command:npx files', ['One', 'Two']]])
  expect(normalizeSourcePath('C:\\Users\\A\\')).toBe('c:/users/a')
})

function open(answer: (command: ExternalSetupsCommand) => ExternalSetupsAnswer) {
  const said: string[] = []
  // Counts the commands under way. It goes up before the `await` and down after it, so an add that
  // starts while another command still runs would see 2 and fail.
  let adding = 0
  const externalSetups = async (command: ExternalSetupsCommand) => {
    // An add is logged by its server's name, other commands by their own word.
    said.push('name' in command ? command.name : command.command)
    adding += 1
    if (command.command === 'add') expect(adding).toBe(1)
    await Promise.resolve()
    adding -= 1
    return answer(command)
  }
  const importer = createSetupsImport({ ...createFakeHost().host, externalSetups } as unknown as HostApi, () => {})
  return { importer, said, now: importer.store.getState }
}

const scanned = { ok: true, engine: true, sources: found } as const

test('all that are ready come over one by one, each server once', async () => {
  const { importer, said, now } = open((command) => {
    if (command.command !== 'add') return scanned
    if (command.name === 'mail') return { ok: false, problem: 'conflict' }
    return { ok: true, added: { name: command.name, savedAs: 'files', notes: [{ code: 'token_needed', detail: [] }] } }
  })
  await importer.scan()
  await importer.addAllReady()
  // `same` is left out because `files` has its target, `db` and `old` because they aren't ready.
  // The refusal of `mail` doesn't keep the closing scan from running.
  expect(said).toEqual(['scan', 'files', 'mail', 'scan'])
  // `mail` leaves no step behind. `files` is followed by `open` and not `check`, as its answer
  // says that a token is needed.
  expect([...now().steps]).toEqual([['One\nfiles', { step: 'added', savedAs: 'files', follow: 'open' }]])
  expect(now()).toMatchObject({ busy: null, status: 'Connectors imported: 1' })
  expect(now().problem).toContain('already one')
})

test('a look that fails is no proof that there is nothing', async () => {
  // A variable, so that the same importer gets another answer at its second scan.
  let answer: ExternalSetupsAnswer = { ok: false, problem: 'engine' }
  const { importer, now } = open(() => answer)
  await importer.scan()
  expect(now()).toMatchObject({ blocked: true, busy: null })
  answer = scanned
  await importer.scan()
  expect([now().blocked, sourcesOf(now()).length]).toEqual([false, 2])
})

test('a file that changed is looked at again, and one that was found isn’t shown twice', async () => {
  const { importer, said, now } = open(({ command }) => {
    if (command === 'add') return { ok: false, problem: 'changed' }
    // The chosen file has an id of its own but the path of `One`. It is therefore the path that
    // must keep it from being shown twice.
    return command === 'choose' ? { ...scanned, sources: [{ ...found[0]!, id: 'file' }] } : scanned
  })
  await importer.scan()
  await importer.add({ source: found[0]!, server: found[0]!.servers[0]! })
  // The second scan comes from the importer itself, after the answer `changed`; the test asks for
  // just one.
  expect(said).toEqual(['scan', 'files', 'scan'])
  expect(now().problem).toContain('The file changed')
  await importer.choose()
  expect(sourcesOf(now()).map(({ id }) => id)).toEqual(['One', 'Two'])
})
