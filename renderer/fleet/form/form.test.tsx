/*
 * Checks the mission form from two sides. `objectionTo` and `clearDraft` are called directly with
 * hand-made drafts, while the other tests drive the whole board in a browser against the world
 * that `createFleetWorld` makes. Those share `write`, which opens a new mission and fills in one
 * member, and they read `engine.changes` to see what was asked of the engine. The order of steps
 * matters there: some words go in by keyboard and land wherever the focus is.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createStore } from 'zustand/vanilla'
import { refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createFleetWorld, showBoard } from '#renderer/fleet/testing/missions.tsx'
import { clearDraft, type MissionDraft, newMember } from './draft.ts'
import { objectionTo } from './queueMission.ts'

/**
 * Complete by default, so that a case spoils just the one thing it is about.
 */
const member = (more = {}) => newMember({ name: 'Scout', brief: 'Look.', ...more })

// The long name is counted in bytes: 86 letters of 3 bytes make 258, which is over 256 although
// there are far fewer letters than that.
test.each([
  ['a kept model that is gone', { members: [member({ choice: 'unavailable' })] }, 'fleet.pool.changed'],
  ['no objective', { goal: ' ' }, 'fleet.mission.fields_required'],
  ['a member without a brief', { members: [member(), member({ brief: '' })] }, 'fleet.mission.fields_required'],
  ['86 letters of three bytes', { name: '界'.repeat(86) }, 'fleet.mission.name_limit'],
  ['a way out of the folder', { members: [member({ paths: 'src\n../etc' })] }, 'fleet.mission.paths_invalid'],
  ['nothing', {}, null],
] as const)('%s is no reason to look further', (_, more, key) => {
  // `more` comes last and replaces whole fields: a case that gives `members` gives the full list.
  const draft = { name: 'Kites', goal: 'Let them fly.', members: [member()], ...more }
  const message = key && translate(key as 'fleet.mission.paths_invalid', { name: 'Scout' })
  expect(objectionTo(draft)?.message ?? null).toBe(message)
})

const button = (name: string) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name, exact: true })

async function write() {
  await button('New mission').click()
  // The keyboard writes to whatever has the focus, so typing has to wait until the name field has
  // it.
  await expect.element(field('Mission name')).toHaveFocus()
  await userEvent.keyboard('Kites')
  await field('Objective').fill('Let them fly.')
  await field('Name').fill('Red')
  await field('Brief').fill('The red one.')
}

test('what was written outlives the form, until there is such a mission', async () => {
  const engine = createFleetWorld()
  const { show, board } = showBoard(engine)
  await write()
  await button('Add vuzez').click()
  await userEvent.keyboard('Blue')
  // Something else takes its place.
  show(null)
  // The board is mounted anew here, so the words can't have come from the state of the old form.
  show(board)
  await expect.element(field('Name').nth(1)).toHaveValue('Blue')
  await expect.element(field('Objective')).toHaveValue('Let them fly.')

  // Only the request that makes a mission is refused.
  engine.answer = (line) => (line === 'POST /v1/fleet/runs' ? refusal(503, 'starting', 'Not yet.') : undefined)
  await field('Brief').nth(1).fill('The blue one.')
  await button('Queue mission').click()
  await expect.element(page.getByText(translate('fleet.mission.create_unconfirmed'))).toBeVisible()
  // Perhaps it was made: the person has to look first.
  await expect.element(button('Queue mission')).toBeDisabled()
  await button('Save these ossels').click()
  await expect.element(button('Saved')).toBeVisible()
  // Keeping the team settles nothing about the mission, so the button stays as it was.
  await expect.element(button('Queue mission')).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  await expect.element(button('New mission')).toHaveFocus()
  engine.answer = () => undefined
  await button('New mission').click()
  await button('Queue mission').click()

  await expect.element(page.getByRole('heading', { name: 'Kites' })).toBeVisible()
  // The first change is skipped: two attempts were made, and the second is the one that went
  // through.
  const [, made] = engine.changes
  expect(made!.body).toMatchObject({
    labels: { goal: 'Let them fly.' },
    workflow: { tasks: [{ name: 'Red', instructions: 'Let them fly.\n\nThe red one.' }, { name: 'Blue' }] },
  })
  // The team comes back by name, but the mission's name and the briefs start empty.
  await button('New mission').click()
  await expect.element(field('Mission name')).toHaveValue('')
  await expect.element(field('Name').nth(1)).toHaveValue('Blue')
  await expect.element(field('Brief').nth(1)).toHaveValue('')
})

test('a form that comes back into sight leaves the focus where it is', async () => {
  const engine = createFleetWorld()
  showBoard(engine)
  await write()
  const tab = (name: string) => page.getByRole('tab', { name })
  await tab('Activity').click()
  // Two steps to the left lead from Activity to Overview, where the form is. The focus has to rest
  // on the tab, or the arrow keys would stop working halfway.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  await expect.element(field('Mission name')).toBeVisible()
  await expect.element(tab('Overview')).toHaveFocus()
})

test('once a mission is made elsewhere, only what was written since is left of its form', () => {
  const red = member({ id: 'red', name: 'Red', brief: 'The red one.' })
  const made = { ...{ name: 'Kites', goal: 'Fly.', members: [red, member({ id: 'blue' })] }, isOpen: true }
  const draft = { ...made, coordinator: 'thr_1', isUnsure: false }
  const afterwards = (more: Partial<MissionDraft>) => {
    const store = createStore<MissionDraft>(() => ({ ...draft, ...more }))
    // `draft` is what was sent, the store holds what is written by now. Only the difference may
    // stay.
    clearDraft(store, draft)
    return store.getState()
  }
  expect(afterwards({})).toMatchObject({ name: '', members: [], isOpen: false })
  // "The red one. And green." loses the part that was sent and keeps "And green.". Blue is
  // unchanged and goes; `toMatchObject` compares the length of arrays, so that is checked too.
  const longer = afterwards({ members: [{ ...red, brief: 'The red one. And green.' }, draft.members[1]!] })
  expect(longer).toMatchObject({ name: '', isOpen: true, members: [{ name: 'Red', brief: 'And green.' }] })
  expect(afterwards({ goal: 'Fly. High.' })).toMatchObject({ goal: 'High.', members: [{ brief: '' }] })
})

test('nobody is sent into a folder before the person was asked about it', async () => {
  const engine = createFleetWorld()
  engine.trusted = false
  showBoard(engine)
  await write()
  await button('Queue mission').click()
  await expect.element(page.getByText(translate('trust.heading'))).toBeVisible()
  // The question about trust has to come before any change, not beside it.
  expect(engine.changes).toEqual([])
})
