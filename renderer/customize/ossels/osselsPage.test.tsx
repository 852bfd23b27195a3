/*
 * Drives the page in a browser as a person would, by labels and keys, against an engine that is a
 * `Map` in memory. `open` and `openFor` fill it, answer the page's requests from it and show the
 * page. Tests then change the returned engine behind the page's back to play an outage or somebody
 * else, and compare what is shown with what the engine holds.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { crewKey, updateCrew } from '#renderer/foundation/notices/crew.ts'
import { createWorld, hostState } from '#renderer/foundation/state/testing/world.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import '#renderer/customize/place/register.ts'
import '#renderer/vuzez/crew/register.ts'
import { noteChange } from '#renderer/vuzez/crew/changes.ts'
import { patchVuzezIdentity, removeVuzezIdentity } from '#renderer/vuzez/crew/registry.ts'
import { OsselsPage } from './OsselsPage.tsx'

type Kept = Record<string, unknown> & { id: string }

/** What was changed is kept for longer than a test: each has specialists of its own. */
function open(...names: string[]) {
  return openFor(null, ...names)
}

/**
 * Gives back the very objects that the answers are made from, so a test can change `kept` or
 * `isAway` while the page is open. `person` is null when nobody is signed in.
 */
function openFor(person: string | null, ...names: string[]) {
  const kept = new Map<string, Kept>()
  const put = (one: Kept) => {
    // Counts up from the revision that is kept and fills it to 64 digits: the first is 63 zeros
    // and a 1, the next ends in 2.
    const revision = `${Number(kept.get(one.id)?.['revision'] ?? 0) + 1}`.padStart(64, '0')
    // Merges, so a field that a request leaves out keeps its old value. The revision comes last,
    // so one in the body can't replace it.
    kept.set(one.id, { ...kept.get(one.id), ...one, revision })
    return ok(kept.get(one.id))
  }
  for (const id of names) put({ id, name: id, purpose: '', color: 'scout', soul: 'Be kind.', model: 'tern' })
  const engine = { kept, isAway: false }
  const world = createWorld()
  world.answer = (_, { method, path, body, target }) => {
    // Has to come before the next check, which would turn this path away. The 5 is there to show
    // that a broken entry doesn't cost the others.
    if (path === '/api/model-providers') return ok({ models: [{ id: 'heron' }, 5, { model: 'plover' }] })
    if (target === 'platform' || !path.startsWith('/v1/ossels')) return undefined
    // Read at each request, so flipping it works on a page that is already open. Account models
    // are still answered.
    if (engine.isAway) return lost
    // '/v1/ossels/keeper' splits into '', 'v1', 'ossels' and 'keeper'; for the list itself there
    // is no fourth part.
    const id = path.split('/')[3]
    if (method === 'POST') return put(body as Kept)
    if (!id) return ok([...kept.values()])
    // Comes before the check for unknown ids, so deleting one that is gone answers `deleted:
    // false` instead of a 404.
    if (method === 'DELETE') return ok({ deleted: kept.delete(id) })
    if (!kept.has(id)) return refusal(404, 'saved_vuzez_not_found')
    return method === 'PATCH' ? put({ ...(body as object), id }) : ok(kept.get(id))
  }
  showInWindow(<OsselsPage />, { world, state: hostState({}, person) })
  return engine
}

const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true })
const field = (name: string) => page.getByRole('textbox', { name })
/**
 * Waits until the editor has taken the focus, so that keys pressed next arrive there.
 */
const edit = async (name: string) => {
  await button(name).click()
  await expect.element(field('Name')).toHaveFocus()
}

test('Escape keeps what is begun, and “Cancel” lets go of it once that is said', async () => {
  const { kept } = open('keeper')
  await edit('keeper')
  await userEvent.fill(field('Instructions'), 'Half a thought')
  await userEvent.keyboard('{Escape}')
  // The dialog has to be gone before the row behind it is looked at and clicked again.
  await expect.poll(() => document.querySelector('[role="dialog"]')).toBeNull()
  await expect.element(page.getByText('Not saved yet')).toBeVisible()
  await edit('keeper')
  await expect.element(field('Instructions')).toHaveValue('Half a thought')
  // The first “Cancel” only asks. “Keep editing” goes back to the form, so it takes a second one
  // to reach “Discard changes”.
  await button('Cancel').click()
  await button('Keep editing').click()
  await button('Cancel').click()
  await button('Discard changes').click()
  await edit('keeper')
  await expect.element(field('Instructions')).toHaveValue('Be kind.')
  await expect.element(button('Save')).toBeDisabled()
  expect(kept.get('keeper')!['soul']).toBe('Be kind.')
})

test('what the Engine hasn’t confirmed is saved here, and tried again', async () => {
  const engine = open('pilot')
  await edit('pilot')
  // Goes away after the editor is open, so that saving is what fails.
  engine.isAway = true
  await userEvent.fill(field('Name'), 'Pilot fish')
  await userEvent.fill(field('Instructions'), '')
  await userEvent.click(page.getByRole('combobox', { name: 'Thinks with' }))
  await page.getByRole('option', { name: 'Default' }).click()
  await button('Save').click()
  await expect.element(page.getByText(/^Saved on this device/).first()).toBeVisible()
  engine.isAway = false
  await button('Try again').click()
  await expect.element(page.getByText('Pilot fish was updated')).toBeVisible()
  // What was cleared must be sent as '' and null: `put` merges, so left-out fields would still be
  // 'Be kind.' and 'tern'.
  expect(engine.kept.get('pilot')).toMatchObject({ name: 'Pilot fish', soul: '', model: null })
  await expect.element(button('Pilot fish')).toBeVisible()
})

test('somebody else’s change isn’t written over, and no word is lost for it', async () => {
  const { kept } = open('twice')
  await edit('twice')
  await userEvent.fill(field('Instructions'), 'Mine')
  const theirs = { name: 'Theirs', instructions: 'Be brief.' }
  // The engine's copy and the crew on this side both get the other person's words, while the form
  // still remembers 'Be kind.' as what it began from.
  Object.assign(kept.get('twice')!, { name: 'Theirs', soul: 'Be brief.' })
  updateCrew(crewKey(null, '/work'), (crew) => patchVuzezIdentity(crew, 'twice', theirs))
  await button('Save').click()
  await expect.element(page.getByText(/changed elsewhere/).first()).toBeVisible()
  await expect.element(button('Save')).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  await edit('Theirs')
  // Words that were typed stay, and the other version is shown beside them. The name wasn't
  // touched, so it follows the change to 'Theirs'.
  await expect.element(field('Instructions')).toHaveValue('Mine')
  await expect.element(page.getByText('Be brief.')).toBeVisible()
  await button('Save').click()
  await expect.element(page.getByText('Theirs was updated')).toBeVisible()
  expect(kept.get('twice')).toMatchObject({ name: 'Theirs', soul: 'Mine' })
})

test('what was written about one that is removed meanwhile can become another', async () => {
  const { kept } = open('doomed')
  await edit('doomed')
  await userEvent.fill(field('Name'), 'Phoenix')
  await userEvent.keyboard('{Escape}')
  // A change without an identity is how `useLeftForms` knows a removal. It is noted before the
  // crew is updated, since that update makes the hook look again.
  await noteChange('doomed', null, null)
  updateCrew(crewKey(null, '/work'), (crew) => removeVuzezIdentity(crew, 'doomed'))
  // Emptied too, so that reading the engine again can't bring 'doomed' back.
  kept.clear()
  await edit('Phoenix')
  await expect
    .element(
      page
        .getByRole('dialog')
        .getByText(/was removed elsewhere/)
        .first(),
    )
    .toBeVisible()
  await expect.element(field('Instructions')).toHaveValue('Be kind.')
  await button('Create vuzez').click()
  await expect.element(page.getByText('Phoenix was created')).toBeVisible()
  expect([...kept.values()]).toMatchObject([{ name: 'Phoenix', soul: 'Be kind.' }])
  expect(kept.has('doomed')).toBe(false)
  await expect.element(page.getByText('Not saved yet')).not.toBeInTheDocument()
  expect(document.activeElement).not.toBe(document.body)
})

test('whoever is signed in can choose a model of their account too', async () => {
  openFor('ada', 'scholar')
  await edit('scholar')
  await userEvent.click(page.getByRole('combobox', { name: 'Thinks with' }))
  const options = () => [...document.querySelectorAll('[role="option"]')].map(({ textContent }) => textContent)
  // The entry 5 is left out, and 'plover' is found although it is given as `model` and not as
  // `id`.
  await expect.poll(options).toEqual(['Default', 'tern', 'heron', 'plover'])
})

test('whoever is led here to edit somebody begins there', async () => {
  const { kept } = open('wanted')
  // The row shows that the crew has been read, so a missing id below is really unknown.
  await expect.element(button('wanted')).toBeVisible()
  // Matches nobody. The next intent follows at once, well within the patience of `useCrewIntent`,
  // and has to win.
  openCustomize('ossels', { kind: 'edit_vuzez', id: 'nobody' })
  openCustomize('ossels', { kind: 'edit_vuzez', id: 'wanted' })
  await expect.element(field('Name')).toHaveValue('wanted')

  // Nothing is written yet, so it goes on from what somebody has put there meanwhile.
  Object.assign(kept.get('wanted')!, { soul: 'By hand.' })
  // Stands for coming back to the window, after which the form is expected to show what the engine
  // has now.
  dispatchEvent(new Event('focus'))
  await expect.element(field('Instructions')).toHaveValue('By hand.')
  await userEvent.fill(field('Instructions'), 'Mine')
  await button('Save').click()
  await expect.element(page.getByText('wanted was updated')).toBeVisible()
})

test('one that is removed is gone, and the last place of the focus with it', async () => {
  // The second specialist shows that only the chosen one is removed.
  const { kept } = open('leaver', 'stayer')
  await button('More for leaver').click()
  await page.getByRole('menuitem', { name: 'Remove vuzez' }).click()
  // Looked up inside the dialog, as its button is called the same as the menu item that opened it.
  await page.getByRole('dialog').getByRole('button', { name: 'Remove vuzez' }).click()
  await expect.element(page.getByText('leaver was removed')).toBeVisible()
  await expect.poll(() => [...kept.keys()]).toEqual(['stayer'])
  // Polled, because `RemoveSpecialist` moves the focus a frame after it unmounts.
  await expect.poll(() => document.activeElement).not.toBe(document.body)
})
