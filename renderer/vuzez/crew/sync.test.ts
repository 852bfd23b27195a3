/*
 * Runs saving, removing and syncing of a crew against an Engine and an account that live in
 * memory, and checks what pages, Engine and account hold afterwards. A test makes a world, sets
 * its flags so that the Engine is away, silent or refusing, acts through the functions of sync.ts,
 * and lets a later sync deliver what has waited. Crews are read back per folder, while noted
 * changes outlast the clearing of localStorage. Importing register.ts matters for its side effect,
 * which fills the slots for parsing and syncing.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { systemClock } from '#core/clock.ts'
import type { HostState } from '#core/records/hostState.ts'
import { createFakeHost, lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { crewKeyIn, readCrew } from '#renderer/foundation/notices/crew.ts'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { crewFormEdits, crewForms } from './forms.ts'
import './register.ts'
import { introduce, removeSpecialist, saveSpecialist, syncCrew, withAccountSelf } from './sync.ts'

beforeEach(() => localStorage.clear())

type Kept = Record<string, unknown> & { id: string }

/** An Engine that all folders share, and an account. Each test has specialists of its own: what was changed is kept. */
function createWorld({ agents }: { agents?: Kept[] } = {}) {
  const kept = new Map<string, Kept & { revision: string }>()
  const world = {
    kept,
    isAway: false,
    isSilent: false,
    isRefusing: false,
    folder: '/here',
    isSignedIn: agents !== undefined,
  }
  const put = (one: Kept) => {
    // Counts up from the last revision: a first save gives 1, and after somebody has set '7' by
    // hand the next is 8, filled up to 64 characters.
    const revision = `${Number(kept.get(one.id)?.revision ?? 0) + 1}`.padStart(64, '0')
    // Fields that aren't sent keep their old value, so emptying one takes an explicit null or ''.
    kept.set(one.id, { ...kept.get(one.id), ...one, revision })
    // When silent, the Engine has already kept the change and only the answer is lost. When away,
    // it keeps nothing.
    return world.isSilent ? lost : ok(kept.get(one.id))
  }
  const fake = createFakeHost(({ target, method, path, body, ifMatch, expectedWorkspace }) => {
    // Comes before everything else: a request meant for another folder than the window's present
    // one gets a 409.
    if (expectedWorkspace !== undefined && expectedWorkspace !== world.folder) return refusal(409)
    const id = path.split('/').at(-1)!.split('?')[0]!
    if (target === 'platform') {
      if (!agents) return refusal(404)
      if (path === '/api/agents' && method === 'POST') {
        // The id comes after the body's fields, so the account's own number wins.
        agents.push({ revision: 1, ...(body as object), id: `agt_${agents.length + 1}` })
        return ok(agents.at(-1))
      }
      if (path === '/api/agents') return ok({ agents })
      const agent = agents.find((one) => one.id === id)
      if (!agent) return refusal(404)
      if (method === 'DELETE') return ok(agents.splice(agents.indexOf(agent), 1))
      // Takes the change whatever revision was expected, unlike the Engine below, and counts its
      // own up.
      if (method === 'PATCH') Object.assign(agent, body, { revision: Number(agent['revision']) + 1 })
      return ok(agent)
    }
    // The account has answered above by now, so being away concerns the Engine alone.
    if (world.isAway) return lost
    // Only a body with instructions is refused. A new name or colour by itself still gets through,
    // which the test of a surviving change relies on.
    if (world.isRefusing && body && 'soul' in (body as Kept)) return refusal(403)
    if (method === 'POST') return put(body as Kept)
    if (path === '/v1/ossels') return ok([...kept.values()])
    if (method === 'DELETE') return ok({ deleted: kept.delete(id) })
    const one = kept.get(id)
    if (!one) return refusal(404, 'saved_vuzez_not_found')
    if (method !== 'PATCH') return ok(one)
    // An outdated revision gets a 412. The id from the path comes last, so a body can't move the
    // change to another specialist.
    return ifMatch === one.revision ? put({ ...(body as object), id }) : refusal(412)
  })
  // The folder is read when state is asked for, so a sync that is tried again later sees where the
  // window is by then.
  const api = { ...fake.host, state: async () => on(world.folder).state } as unknown as HostApi
  /** The window, on that folder from now on. */
  function on(folder: string) {
    world.folder = folder
    const account = { signedIn: world.isSignedIn, person: world.isSignedIn ? { id: 'ann' } : null }
    const state = { engine: { state: 'ready' }, account, workspace: folder } as unknown as HostState
    return { api, state }
  }
  // Goes through `on` and so moves the window to that folder too. Reading a crew has this side
  // effect on later requests.
  const crewIn = (folder: string) => readCrew(crewKeyIn(on(folder).state)).crew.ossels
  return { world, on, crewIn, sync: (folder: string) => syncCrew(on(folder)) }
}

/**
 * The name is the id unless `more` says otherwise.
 */
const one = (id: string, more: Partial<VuzezIdentity> = {}): VuzezIdentity => ({
  ...{ id, name: id, purpose: '', color: 'scout', instructions: 'Be kind.' },
  ...more,
})

test('what is changed while the Engine is away outlives the browser, and reaches it and all folders', async () => {
  const { world, on, crewIn, sync } = createWorld()
  expect(await saveSpecialist(on('/here'), one('away', { model: 'small', permissionPosture: 'ask' }), null)).toBe(
    'done',
  )
  await sync('/there')
  const before = crewIn('/here')[0]!
  world.isAway = true
  // Emptied fields are said as '' and null. If they were just missing, the Engine would keep its
  // old text and model.
  const changed = { ...before, name: 'Eve', instructions: '', model: null }
  expect(await saveSpecialist(on('/here'), changed, before)).toBe('waiting')
  // A killed browser loses the last minute.
  localStorage.clear()
  // The Engine is still away here. The name comes from the noted change alone, which syncCrew
  // merges into the crew before it asks anybody.
  await sync('/there')
  expect(crewIn('/there')).toMatchObject([{ name: 'Eve' }])
  world.isAway = false
  await sync('/here')
  expect(world.kept.get('away')).toMatchObject({ name: 'Eve', soul: '', model: null })
  const [{ name, instructions, model }] = crewIn('/here') as [VuzezIdentity]
  // The Engine holds '' and null, but the registry leaves out what is empty, so pages see
  // undefined for both.
  expect([name, instructions, model]).toEqual(['Eve', undefined, undefined])
  // Now the Engine knows best, also that something is no longer said.
  Object.assign(world.kept.get('away')!, { name: 'Zoe', permission_posture: null })
  await sync('/there')
  expect([crewIn('/there')[0]!.name, crewIn('/there')[0]!.permissionPosture]).toEqual(['Zoe', undefined])
})

test('what somebody has written into its files stays when something else is changed in a window', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('byhand'), null)
  Object.assign(world.kept.get('byhand')!, { soul: 'Written by hand.', revision: '7' })
  // No sync has run since the text was written by hand, so `first` still says 'Be kind.'. Only the
  // changed name may be sent, or this older text would go back over the newer one.
  const first = crewIn('/here')[0]!
  expect(await saveSpecialist(on('/here'), { ...first, name: 'Eve' }, first)).toBe('done')
  world.isAway = true
  for (const change of [{ color: 'amber' }, { purpose: 'Tests' }]) {
    // Read anew in each round: after the first change the crew is no longer what it was, and
    // saving from the older one would answer 'conflict'.
    const before = crewIn('/here')[0]!
    expect(await saveSpecialist(on('/here'), { ...before, ...change }, before)).toBe('waiting')
  }
  world.isAway = false
  await sync('/here')
  const all = { name: 'Eve', color: 'amber', purpose: 'Tests' }
  expect(world.kept.get('byhand')).toMatchObject({ ...all, soul: 'Written by hand.' })
  expect(crewIn('/here')).toMatchObject([{ ...all, instructions: 'Written by hand.' }])
})

test('whoever comes back to a folder finds there what they have changed in another', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await sync('/there')
  await saveSpecialist(on('/here'), one('both', { homeThreadId: 'home here' }), null)
  // The folder wasn't synced after the save. Saving writes the words into the crews of other
  // folders at once, but not the home, which belongs to one folder.
  const [old] = crewIn('/there')
  expect(old).toMatchObject({ id: 'both', instructions: 'Be kind.' })
  expect(old!.homeThreadId).toBeUndefined()
  world.isAway = true
  await saveSpecialist(on('/there'), { ...old!, instructions: 'A long new text' }, old!)
  expect(crewIn('/here')).toMatchObject([{ instructions: 'A long new text', homeThreadId: 'home here' }])
  // `old` still has 'Be kind.' while the crew has the long text, so the save is turned away before
  // anything is noted. Once the specialist is gone, the same call answers 'removed'.
  expect(await saveSpecialist(on('/here'), { ...old!, name: 'Eve' }, old!)).toBe('conflict')
  await removeSpecialist(on('/there'), 'both')
  expect(crewIn('/here')).toEqual([])
  expect(await saveSpecialist(on('/here'), { ...old!, name: 'Eve' }, old!)).toBe('removed')
})

test('who is removed while the Engine is away stays away in all folders, unless somebody makes it anew', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('gone'), null)
  await sync('/there')
  const [old] = crewIn('/there')
  world.isAway = true
  expect(await removeSpecialist(on('/here'), 'gone')).toBe('waiting')
  world.isAway = false
  await sync('/here')
  // Another window was about to open its home.
  expect(await introduce(on('/there').api, old!)).toBe(false)
  expect([crewIn('/here'), crewIn('/there'), world.kept.size]).toEqual([[], [], 0])
  // Somebody makes the same id anew at the Engine. The removal has been delivered by now, so
  // seeing the id in the list settles it and the specialist shows again.
  world.kept.set('gone', { id: 'gone', name: 'Again', soul: '', revision: '1' })
  await sync('/there')
  expect([crewIn('/there'), world.kept.size]).toMatchObject([[{ name: 'Again' }], 1])
})

test('a change whose answer is lost isn’t undone, and one made to an older text is refused', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('doubt'), null)
  const before = crewIn('/here')[0]!
  // The Engine takes the new name but its answer is lost, so the change counts as waiting and the
  // pages keep it.
  world.isSilent = true
  expect(await saveSpecialist(on('/here'), { ...before, name: 'Eve' }, before)).toBe('waiting')
  // The crew already says 'Eve', and `before` is older than that.
  expect(await saveSpecialist(on('/here'), { ...before, name: 'Zoe' }, before)).toBe('conflict')
  world.isSilent = false
  await sync('/here')
  expect(crewIn('/here')).toMatchObject([{ name: 'Eve' }])
  // 61 letters are one more than a name may have. The registry throws, and nothing is noted or
  // sent.
  expect(await saveSpecialist(on('/here'), one('long', { name: 'x'.repeat(61) }), null)).toBe('failed')
})

test('what the Engine will never take is nowhere', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('closed'), null)
  const before = crewIn('/here')[0]!
  world.isRefusing = true
  expect(await saveSpecialist(on('/here'), { ...before, instructions: 'New.' }, before)).toBe('failed')
  // After the refusal the crew is put back to what it was before the save.
  expect(crewIn('/here')).toMatchObject([{ instructions: 'Be kind.' }])

  // It says so only later: then the words are being written again.
  world.isAway = true
  expect(await saveSpecialist(on('/here'), { ...before, instructions: 'New.' }, before)).toBe('waiting')
  expect(await saveSpecialist(on('/here'), one('newcomer', { color: 'amber' }), null)).toBe('waiting')
  world.isAway = false
  // The Engine is back but still refuses instructions. The words go to the unsaved forms, the
  // changes are settled, and the newcomer, whom the Engine doesn't list, leaves the crew.
  await sync('/here')
  expect(crewIn('/here')).toMatchObject([{ id: 'closed', instructions: 'Be kind.' }])
  const left = await crewFormEdits.left(crewForms)
  expect(left.get('crew-form:closed:')).toMatchObject({ now: { instructions: 'New.' }, was: { name: 'closed' } })
  expect(left.get('crew-form:new:')).toMatchObject({
    id: 'newcomer',
    now: { name: 'newcomer', color: 'amber' },
    // As in a new form, or this choice would give way to that one.
    was: { color: 'scout' },
  })
})

test('a change that waits survives one that the Engine refuses', async () => {
  const { world, on, crewIn } = createWorld()
  await saveSpecialist(on('/here'), one('renamed'), null)
  const before = crewIn('/here')[0]!
  world.isAway = true
  expect(await saveSpecialist(on('/here'), { ...before, name: 'Eve' }, before)).toBe('waiting')
  Object.assign(world, { isAway: false, isRefusing: true })
  // Has to be read after the first change, since the save compares it with the crew as it is now.
  const eve = crewIn('/here')[0]!
  expect(await saveSpecialist(on('/here'), { ...eve, instructions: 'New.' }, eve)).toBe('failed')
  expect(crewIn('/here')).toMatchObject([{ name: 'Eve', instructions: 'Be kind.' }])
  // The refused save puts the waiting rename back and syncs. The rename carries no instructions,
  // so this time the Engine takes it.
  expect(world.kept.get('renamed')).toMatchObject({ name: 'Eve', soul: 'Be kind.' })
})

test('instructions that somebody has written by hand meanwhile aren’t written over', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('raced'), null)
  const change = async (instructions: string) => {
    const before = crewIn('/here')[0]!
    return saveSpecialist(on('/here'), { ...before, instructions }, before)
  }
  // Any other value will do as a revision, because the Engine only compares it for equality.
  const writeByHand = (soul: string) => Object.assign(world.kept.get('raced')!, { soul, revision: soul })
  world.isAway = true
  // The second change starts from the first, so one waiting change now covers both.
  expect([await change('Mine.'), await change('Mine, longer.')]).toEqual(['waiting', 'waiting'])
  writeByHand('By hand.')
  world.isAway = false
  await sync('/here')
  // The Engine's instructions are no longer those that the waiting change was made from, so the
  // change is given up and the crew takes the text written by hand.
  expect([world.kept.get('raced')!['soul'], crewIn('/here')[0]!.instructions]).toEqual(['By hand.', 'By hand.'])
  const left = await crewFormEdits.left(crewForms)
  // So the form shows what else there is.
  const form = { now: { instructions: 'Mine, longer.' }, was: { instructions: 'Be kind.' } }
  // `was` is the text from before the first of the two changes, 'Be kind.', and not 'Mine.', which
  // the Engine never had.
  expect(left.get('crew-form:raced:')).toMatchObject(form)

  writeByHand('Again.')
  // The page still shows 'By hand.', so the clash is only found at the Engine. The sync that
  // follows brings 'Again.' to the crew, and a second try that starts from there goes through.
  expect(await change('New.')).toBe('conflict')
  expect([world.kept.get('raced')!['soul'], crewIn('/here')[0]!.instructions]).toEqual(['Again.', 'Again.'])
  expect(await change('New.')).toBe('done')
})

test('a window without a folder has the crew of all, and another one tells the Engine what is changed there', async () => {
  const { world, on, sync } = createWorld()
  await saveSpecialist(on('/here'), one('anywhere', { homeThreadId: 'home' }), null)
  await sync('/here')
  // This window has a host of its own that never answers, so what it changes can reach the Engine
  // only through the other window.
  const { host } = createFakeHost(() => lost)
  const state = { ...on('/here').state, workspace: null, engine: { state: 'stopped' } } as HostState
  const nowhere = { api: host as unknown as HostApi, state }
  // Without a folder, the crew is gathered from the crews of other folders. Only their words are
  // copied, so the home stays behind.
  await syncCrew(nowhere)
  const [known] = readCrew(crewKeyIn(state)).crew.ossels
  expect(known).toMatchObject({ id: 'anywhere', instructions: 'Be kind.' })
  expect(known!.homeThreadId).toBeUndefined()

  expect(await saveSpecialist(nowhere, { ...known!, name: 'Eve' }, known!)).toBe('waiting')
  // Catches the waits that a message sets off, so that the test can run them at once instead of
  // sitting through them.
  const waits = vi.spyOn(systemClock, 'after')
  onTestFinished(() => waits.mockRestore())
  // As the database tells the other windows.
  new BroadcastChannel('ridavuz:ridavuz-composer').postMessage(['crew-change:anywhere'])
  // The message arrives some time later, and so does what the sync does with it, hence a poll here
  // and another for the name.
  await expect.poll(() => waits.mock.calls.length).toBeGreaterThan(0)
  // The windows of other tests have Engines of their own.
  for (const [, run] of waits.mock.calls.slice(-2)) run()
  await expect.poll(() => world.kept.get('anywhere')!['name']).toBe('Eve')
})

test('homes of another folder are never taken for this one’s', async () => {
  const { world, crewIn, sync } = createWorld()
  world.kept.set('settled', { id: 'settled', name: 'Settled', soul: '', revision: '1', home_thread_id: 'there' })
  const done = sync('/here')
  // The sync has only just begun and goes on to ask for '/here'. The window is elsewhere by then,
  // so the list is refused and the home 'there' isn't taken over.
  world.folder = '/there'
  await done
  expect(crewIn('/here')).toEqual([])
})

test('an account that has changed something else meanwhile takes the new text too', async () => {
  const agent = { id: 'cloud', name: 'Ada', about: '', instructions: 'Old.', isMain: false, revision: 1 }
  const { on, crewIn, sync } = createWorld({ agents: [{ id: 'main', isMain: true, name: 'Vuzez' }, agent] })
  await sync('/here')
  const before = crewIn('/here')[0]!
  expect(before).toMatchObject({ name: 'Ada', instructions: 'Old.', accountAgentId: 'cloud' })
  // The crew has read revision 1. Telling the account reads the agent again first and goes by the
  // revision found then.
  agent.revision = 7
  expect(await saveSpecialist(on('/here'), { ...before, instructions: 'New.' }, before)).toBe('done')
  await sync('/here')
  expect([agent.instructions, crewIn('/here')[0]!.instructions]).toEqual(['New.', 'New.'])
})

test('an account hears later what was done while nobody was signed in, and has one self of each', async () => {
  const agents: Kept[] = []
  const { world, on, crewIn, sync } = createWorld({ agents })
  const edited = one('edited')
  // The first try ended there, and the window went on.
  await withAccountSelf(on('/here'), edited)
  await sync('/here')
  for (const it of [edited, one('left')]) {
    await saveSpecialist(on('/here'), await withAccountSelf(on('/here'), it), null)
  }
  await sync('/there')
  // A second self for 'edited' would have been 'agt_2' and pushed 'left' to 'agt_3'. The self
  // noted at the first try is read again instead.
  expect(crewIn('/there').map(({ id, accountAgentId }) => [id, accountAgentId])).toEqual([
    ['edited', 'agt_1'],
    ['left', 'agt_2'],
  ])

  world.isSignedIn = false
  await sync('/here')
  const before = crewIn('/here').find(({ id }) => id === 'edited')!
  // Done, although the account hasn't heard: what is meant for a person who isn't signed in stays
  // noted, but doesn't make this save wait.
  expect(await saveSpecialist(on('/here'), { ...before, instructions: 'New.' }, before)).toBe('done')
  expect(await removeSpecialist(on('/here'), 'left')).toBe('done')
  world.isSignedIn = true
  await sync('/there')
  // Signed in again, the same person's noted changes are due: one self gets the new text and the
  // other is deleted.
  expect(crewIn('/there')).toMatchObject([{ id: 'edited', instructions: 'New.' }])
  expect(agents).toMatchObject([{ id: 'agt_1', instructions: 'New.' }])

  // On another computer it was removed from the account: here it goes on without.
  agents.length = 0
  const [known] = crewIn('/there')
  // The account answers with a list that lacks the agent, which counts as removed there, so the
  // link is dropped. No answer at all would have left the change waiting.
  expect(await saveSpecialist(on('/there'), { ...known!, name: 'Eve' }, known!)).toBe('done')
  await sync('/there')
  expect(crewIn('/there')).toMatchObject([{ name: 'Eve' }])
  expect(crewIn('/there')[0]!.accountAgentId).toBeUndefined()
})

test('what is written by hand here, or on another computer, reaches the other side', async () => {
  const agents: Kept[] = []
  const { world, on, crewIn, sync } = createWorld({ agents })
  await saveSpecialist(on('/here'), await withAccountSelf(on('/here'), one('shared')), null)
  await sync('/here')
  // Gathers the text from crew, Engine and account. A set with one member means that all three
  // agree.
  const texts = () => {
    const crew = crewIn('/here')[0]!.instructions
    return new Set([crew, world.kept.get('shared')!['soul'], agents[0]!['instructions']])
  }
  const writeByHand = (soul: string) => Object.assign(world.kept.get('shared')!, { soul, revision: soul })
  writeByHand('By hand.')
  // The account still has the text that both agreed on, so the Engine's is the newer one and goes
  // there.
  await sync('/here')
  expect(texts()).toEqual(new Set(['By hand.']))

  agents[0]!['instructions'] = 'From afar.'
  const before = crewIn('/here')[0]!
  // Only the colour is sent from here. The account's text differs from the agreed 'By hand.' while
  // this side's doesn't, so the account keeps it and the next sync brings it to the Engine.
  expect(await saveSpecialist(on('/here'), { ...before, color: 'amber' }, before)).toBe('done')
  await sync('/here')
  expect(texts()).toEqual(new Set(['From afar.']))

  agents[0]!['instructions'] = 'Theirs.'
  writeByHand('Ours.')
  await sync('/here')
  // Both sides have left the agreed 'From afar.'. The text on this side holds, and 'Theirs.' is
  // kept in an unsaved form so that it isn't lost.
  expect(texts()).toEqual(new Set(['Ours.']))
  expect((await crewFormEdits.left(crewForms)).get('crew-form:shared:')).toMatchObject({
    now: { instructions: 'Theirs.' },
  })
})

test('the beginning of its instructions is never taken for all of them', async () => {
  const { world, on, crewIn, sync } = createWorld()
  await saveSpecialist(on('/here'), one('short'), null)
  // Replaces the whole record, so there is a preview and no soul. The new name is taken over, but
  // the instructions already known stay instead of being cut to 'Be …'.
  world.kept.set('short', { id: 'short', name: 'Short', soul_preview: 'Be …', revision: '1' })
  await sync('/here')
  expect(crewIn('/here')).toMatchObject([{ name: 'Short', instructions: 'Be kind.' }])
})
