/*
 * Runs the environments page and its editor sheet in a browser against a made-up cloud, and checks
 * both what the person sees and which requests went out. `show` draws the window and returns
 * `cloud`, whose lists and `answer` a test may change at any time; the next request sees the
 * change. Requests other than GET are recorded with their keys and bodies. A few tests call the
 * form and script helpers directly, without a window.
 */
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { createTestClock } from '#core/clock.ts'
import { bindCloud } from '#renderer/foundation/cloud/stores.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { createWorld, hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import '#renderer/places/frame/register.ts'
import { PlaceRouter } from '#renderer/places/frame/PlaceRouter.tsx'
import { EnvironmentsSheetSlot } from '#renderer/shell/slots.ts'
import { closeEnvironmentsSheet, openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import { closePlace, openPlace } from '#renderer/shell/stores/place.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { button, choose } from '#renderer/sidebar/testing/sidebar.tsx'
import { readGuidedList } from './actions.ts'
import { variableRows, withoutVariable, withVariable } from './editor/form.ts'
import { setupBlock, withBlock } from './guide/proposal.ts'
import './register.ts'

type Fields = Record<string, unknown>

/**
 * `more` is spread last and replaces whole fields: a test that gives `setup` gives all of it.
 */
const environment = (id: string, label: string, more: Fields = {}) => ({
  ...{ id, label, kind: 'environment', revision: 1, repositories: [], setup: { script: 'make' } },
  ...{ network: { preset: 'open' }, actions: { save: { allowed: true } }, ...more },
})

/** Ada's cloud, and her window with a place and the sheet. */
function show() {
  // Boat comes first and is also the default in the answer below, which the deletion test relies
  // on.
  const cloud = {
    environments: [environment('boat', 'Boat'), environment('pier', 'Pier')],
    computers: [] as Fields[],
    /** What has changed something, with the key it went under. */
    sent: [] as string[],
    keys: [] as (string | undefined)[],
    bodies: [] as Fields[],
    // A test puts its own answers here. Undefined falls through to the two lists, so it need only
    // answer what it is about.
    answer: (_line: string): ReturnType<World['answer']> => undefined,
  }
  const world = createWorld()
  world.answer = (line, { target, method, body, operationKey }) => {
    if (target !== 'platform') return undefined
    // Recorded before it is answered, so a request whose answer gets lost still counts. The three
    // lists grow together, one entry for each request.
    if (method !== 'GET') {
      cloud.sent.push(line)
      cloud.keys.push(operationKey)
      cloud.bodies.push((body ?? {}) as Fields)
    }
    // Asked before the lists, so a test can also replace those.
    const own = cloud.answer(line)
    if (own) return own
    if (line === 'GET /api/environments') return ok({ defaultEnvironmentId: 'boat', environments: cloud.environments })
    if (line === 'GET /api/computers') return ok({ computers: cloud.computers })
    return undefined
  }
  // The repository that a new environment starts with when the sheet is opened without any.
  const worktrees = { hosted: async () => 'ada/quay' } as unknown as HostApi['worktrees']
  const shown = showInWindow(
    <>
      <PlaceRouter />
      <EnvironmentsSheetSlot />
    </>,
    { world, state: hostState({}, 'ada'), host: { ...(worktrees && { worktrees }) } },
  )
  // Unbinds the person from the cloud, so that nothing of this test's account carries over into
  // the next.
  onTestFinished(() => bindCloud(shown.api, null))
  return { cloud, ...shown }
}

/**
 * Runs in Boat unless `more` says otherwise.
 */
const computer = (id: string, more: Fields = {}) => ({
  ...{ id, name: id, status: 'running', environment: { id: 'boat' }, ...more },
})
const field = (name: string) => page.getByRole('textbox', { name, exact: true })
/**
 * What the window hears when somebody returns to it. The tests use it to have the environments
 * read again after changing them.
 */
const comeBack = () => dispatchEvent(new Event('focus'))

// An earlier test may have left the place or the sheet open.
beforeEach(async () => {
  closePlace()
  closeEnvironmentsSheet()
  await page.viewport(1200, 800)
})

it('stops all computers of an environment, also when one of them only waits until it is idle', async () => {
  const { cloud } = show()
  cloud.computers = [computer('c1', { updatedAt: '2026-01-02' }), computer('c2')]
  cloud.answer = (line) => {
    // Accepted but not done: the computer is still reported as running. The second one must be
    // asked to pause all the same.
    if (line === 'POST /api/computers/c1/pause')
      return ok({ pending: 'awaiting_provider_idle', computer: computer('c1') })
    if (line !== 'POST /api/computers/c2/pause') return undefined
    // Only now do both count as suspended, so the first stays in waiting until the second has
    // answered.
    cloud.computers = [computer('c1', { status: 'suspended' }), computer('c2', { status: 'suspended' })]
    return ok({ computer: computer('c2', { status: 'suspended' }) })
  }
  openPlace({ kind: 'environments' })
  await button('Stop Boat').click()
  await expect.element(page.getByText('Boat is stopping.')).toBeVisible()
  expect(cloud.sent).toEqual(['POST /api/computers/c1/pause', 'POST /api/computers/c2/pause'])
  // With nothing left to stop, the focus has to land on a button that is still there.
  await expect.element(button('Edit Boat')).toHaveFocus()
})

it('deletes an environment with its computers, and goes on where it was stopped', async () => {
  const { cloud } = show()
  cloud.computers = [computer('c1', { updatedAt: '2026-01-02' }), computer('c2')]
  let isBusy = true
  cloud.answer = (line) => {
    if (line === 'DELETE /api/computers/c1') return ok({ deleted: true })
    // The second computer refuses at first. The environment must then not be archived, as a
    // computer would be left without it.
    if (line === 'DELETE /api/computers/c2') return isBusy ? refusal(409, 'busy') : ok({ deleted: true })
    if (!line.startsWith('POST /api/environments')) return undefined
    // Taken before the list is shortened, so the answer still holds Boat after it has gone.
    const [boat] = cloud.environments
    if (line.endsWith('archive')) cloud.environments.shift()
    return ok({ environment: boat })
  }
  openPlace({ kind: 'environments' })
  await button('More for Boat').click()
  await choose('Delete…')
  await button('Delete environment').click()
  await expect.element(page.getByText('Reason: busy')).toBeVisible()
  expect(cloud.sent.filter((line) => line.includes('archive'))).toEqual([])
  isBusy = false
  // From here only the second attempt is compared.
  cloud.sent.length = 0
  await button('Delete environment').click()
  await expect.element(page.getByText('Boat was deleted')).toBeVisible()
  await expect.element(button('Edit Pier')).toHaveFocus()
  // The list still names both computers, so the first is deleted again, which the cloud accepts.
  // Pier becomes the default before Boat, the default until then, is archived.
  expect(cloud.sent).toEqual([
    ...['DELETE /api/computers/c1', 'DELETE /api/computers/c2'],
    ...['POST /api/environments/pier/default', 'POST /api/environments/boat/archive'],
  ])
})

it('leaves alone what somebody is typing when the environment changes elsewhere, and says so', async () => {
  const { cloud } = show()
  openEnvironmentsSheet('cloud:pier')
  await userEvent.fill(field('Name'), 'My pier')
  // Only the script differs from what was there when the name was typed. The name still stands at
  // "Pier" in the cloud, so the two changes don't meet and no notice is due.
  cloud.environments = [environment('pier', 'Pier', { revision: 2, setup: { script: 'make all' } })]
  comeBack()
  await expect.element(field('Setup script')).toHaveValue('make all')
  await expect.element(field('Name')).toHaveValue('My pier')
  await expect.element(page.getByText('changed elsewhere')).not.toBeInTheDocument()

  await userEvent.fill(field('Setup script'), 'make mine')
  // Now the name meets: "Pier" before, "My pier" typed, "Their pier" in the cloud. The script
  // doesn't, because "make all" was already there when "make mine" was written.
  cloud.environments = [environment('pier', 'Their pier', { revision: 3, setup: { script: 'make all' } })]
  comeBack()
  await expect.element(page.getByText('changed elsewhere')).toBeVisible()
  await expect.element(field('Name')).toHaveValue('My pier')
  // Takes over only the contested name; the typed script has to survive it.
  await button('Reload').click()
  await expect.element(field('Name')).toHaveValue('Their pier')
  await expect.element(field('Setup script')).toHaveValue('make mine')
})

it('takes in the repositories that a new environment is wanted for, and hears of no change elsewhere', async () => {
  show()
  // Without a name of its own, the form makes one from the part after the slash: "ada/boat" gives
  // "Linux · boat". There is no saved environment to compare with, so nothing can be contested.
  openEnvironmentsSheet('new', { guided: [{ repo: 'ada/boat', branch: null }] })
  await expect.element(field('Name')).toHaveValue('Linux · boat')
  await expect.element(page.getByText('ada/boat', { exact: true }).first()).toBeVisible()
  await expect.element(page.getByText('changed elsewhere')).not.toBeInTheDocument()
  await button('Cancel').click()
  await button('Discard changes').click()
})

it('follows computers while somebody looks, and leaves no question to the next person', async () => {
  const { cloud, api, tell } = show()
  openPlace({ kind: 'environments' })
  const clock = createTestClock()
  // Binds the same person again, now with a clock that the test moves by hand.
  bindCloud(api, null)
  bindCloud(api, 'ada', clock)
  await expect.element(button('Stop Boat')).not.toBeInTheDocument()
  cloud.computers = [computer('c1')]
  // No focus event here: the passing of time alone must bring in the new computer.
  await clock.advance(5000)
  await expect.element(button('Stop Boat')).toBeVisible()
  await button('More for Pier').click()
  await choose('Delete…')
  await expect.element(button('Delete environment')).toBeVisible()
  // Another person signs in while the question is open. It was about the first person's
  // environment, so it has to go.
  tell(hostState({}, 'bo'))
  await expect.element(button('Delete environment')).not.toBeInTheDocument()
})

it('asks before changes are left behind, whatever leads away from them', async () => {
  const { cloud } = show()
  openEnvironmentsSheet('cloud:pier')
  await userEvent.fill(field('Name'), 'Mine')
  await userEvent.keyboard('{Escape}')
  // The harmless choice has the focus, so an Enter pressed in haste loses nothing.
  await expect.element(button('Keep editing')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  await expect.element(field('Name')).toHaveValue('Mine')
  // It leads nowhere else.
  await page.getByRole('button', { name: 'Pier' }).click()
  // Choosing Pier again asked nothing, as it was already open. Boat would leave the changes
  // behind, so here the question comes.
  await page.getByRole('button', { name: 'Boat' }).click()
  await button('Discard changes').click()
  await expect.element(field('Name')).toHaveValue('Boat')
  await page.getByRole('button', { name: 'Pier' }).click()
  // The draft was really dropped and not just hidden, which is why the Escape that follows closes
  // the sheet without asking.
  await expect.element(field('Name')).toHaveValue('Pier')
  await userEvent.keyboard('{Escape}')
  await expect.element(field('Name')).not.toBeInTheDocument()
  expect(cloud.sent).toEqual([])
})

it('saves what still stands in an open row, and nothing that was given up', async () => {
  const { cloud } = show()
  // The request is recorded although its answer is lost, so its body can be checked and the draft
  // must stay.
  cloud.answer = (line) => (line.startsWith('PATCH') ? lost : undefined)
  openEnvironmentsSheet('cloud:pier')
  await button('Add').click()
  // Escape ends only the small row. Were it to reach the sheet, the next click would find no form.
  await userEvent.keyboard('ada/given-up{Escape}')
  await button('Add').click()
  await userEvent.keyboard('ada/quay@main')
  await button('Add a variable').click()
  // The name is put into capitals while typing, and the secret switch is on from the start. Both
  // show in the body below.
  await userEvent.keyboard('token{Tab}swordfish')
  // The last Cancel is the sheet's own; the ones before it belong to open rows.
  await button('Cancel').last().click()
  await button('Keep editing').click()
  await button('Save environment').click()
  // Arrays must match in length here, so "ada/given-up" would make this fail if it had been kept.
  await expect
    .poll(() => cloud.bodies[0])
    .toMatchObject({
      repositories: [{ repo: 'ada/quay', branch: 'main' }],
      variables: { set: { TOKEN: { value: 'swordfish', secret: true } } },
    })
  await expect.element(page.getByText('Your changes are still here')).toBeVisible()
  await button('Cancel').click()
  await button('Discard changes').click()
})

it('makes one environment of the window’s repository, though the first answer is lost', async () => {
  const { cloud } = show()
  cloud.answer = (line) => (line === 'POST /api/environments' ? lost : undefined)
  openEnvironmentsSheet('new')
  await expect.element(field('Name')).toHaveFocus()
  await expect.element(page.getByText('ada/quay')).toBeVisible()
  await userEvent.keyboard('Quay')
  const save = button('Save environment')
  await save.click()
  await expect.element(page.getByText('Your changes are still here')).toBeVisible()
  await save.click()
  await expect.poll(() => cloud.keys.length).toBe(2)
  // The second answer must have come back before the name changes, or the change would fall into a
  // request still under way.
  await expect.element(save).toBeEnabled()
  await userEvent.fill(field('Name'), 'The quay')
  cloud.answer = (line) => {
    if (line !== 'POST /api/environments') return undefined
    cloud.environments.push(environment('quay', 'The quay'))
    return ok({ environment: cloud.environments.at(-1) })
  }
  await save.click()
  await expect.element(page.getByText('The quay was saved')).toBeVisible()
  // Saving again unchanged repeats the key, so the cloud can tell that it is the same request. The
  // new name makes it another one.
  const [first, again, other] = cloud.keys
  expect([first === again, first === other]).toEqual([true, false])
  expect(cloud.bodies[2]).toMatchObject({ name: 'The quay', repositories: [{ repo: 'ada/quay', branch: null }] })
  await expect.element(page.getByRole('button', { name: 'The quay' })).toHaveAttribute('aria-current', 'true')
  openEnvironmentsSheet('new')
  // What was saved is no longer a draft, so the next new environment begins empty.
  await expect.element(field('Name')).toHaveValue('')
})

/**
 * The apostrophe in the path and the quotes in the second command are there to put the quoting to
 * the test.
 */
const proposal = {
  ...{ repo: 'ada/quay', branch: 'main', commitSha: 'a'.repeat(40), checkoutPath: "/home/user/project/it's" },
  ...{ platform: 'linux' as const, status: 'proposed' as const, warnings: [] },
  commands: ['npm ci', "echo 'a b'"].map((command) => ({
    ...{ phase: 'initialize' as const, label: `Do ${command}`, command, source: 'x', status: 'not_run' as const },
  })),
}

it('adds proposed commands only as they were shown', async () => {
  const { cloud } = show()
  let told = proposal
  cloud.answer = (line) => (line.includes('setup-proposal') ? ok({ proposal: told }) : undefined)
  openEnvironmentsSheet('new')
  await button('Suggest commands').click()
  await page.getByRole('checkbox', { name: 'Do npm ci' }).click()
  // The commit changes between showing the commands and adding them, so what was ticked is no
  // longer what would be added.
  told = { ...proposal, commitSha: 'b'.repeat(40) }
  await button('Add to setup script').click()
  await button('Try again').click()
  await page.getByRole('checkbox', { name: 'Do npm ci' }).click()
  // Neither the refused attempt nor ticking a box has written anything.
  await expect.element(field('Setup script')).toHaveValue('')
  let answer = () => {}
  // Holds the answer back until `answer` is called, leaving time to type while the request waits.
  // The promise sets `answer` at once, before anything can call it.
  const late = new Promise<void>((done) => {
    answer = done
  })
  cloud.answer = (line) => (line.includes('setup-proposal') ? late.then(() => ok({ proposal: told })) : undefined)
  await button('Add to setup script').click()
  await userEvent.fill(field('Setup script'), 'typed meanwhile')
  answer()
  // The block goes after the text as it stands when the answer arrives; the text from the moment
  // of the click would lose what was typed meanwhile.
  await expect.element(field('Setup script')).toHaveValue(`typed meanwhile\n\n${setupBlock(told, 0)}`)
})

it('wraps a command so that a shell runs it unchanged, and adds it once', () => {
  const block = setupBlock(proposal, 1)
  // Inside single quotes a shell needs `'\''` for one quote. The path is quoted twice, once for
  // `cd` and once for `sh -c`, so its apostrophe grows into the longest run. `String.raw` keeps
  // the backslashes as written.
  expect(block).toBe(
    String.raw`set -e
sh -e -c 'set -e
cd -- '\''/home/user/project/it'\''\'\'''\''s'\''
echo '\''a b'\''' || exit $?`,
  )
  const script = withBlock('make', block)
  // Adding a block that is already there gives back the same script.
  expect([script, withBlock(script, block)]).toEqual([`make\n\n${block}`, script])
})

it('takes back a new value of a variable before the variable itself', () => {
  const saved = [{ name: 'KEY', secret: true, set: true, version: 1 }]
  let form = { set: {}, clear: [] as string[] }
  const rows = () => variableRows(saved, form).map(({ name, pending }) => `${name}:${pending}`)
  // The steps build on each other through `form`, so their order matters: a new value, that value
  // taken back, the saved variable removed, and a value that brings it back.
  const seen = [
    () => withVariable(form, 'KEY', { value: 'new', secret: true }),
    () => withoutVariable(form, 'KEY'),
    () => withoutVariable(form, 'KEY'),
    () => withVariable(form, 'KEY', { value: 'back', secret: false }),
  ].map((step) => {
    form = step()
    return rows()
  })
  expect(seen).toEqual([['KEY:new'], ['KEY:null'], [], ['KEY:back']])
  // Bringing it back also takes the name out of `clear`; otherwise the same save would both set
  // and remove it.
  expect(form).toEqual({ set: { KEY: { value: 'back', secret: false } }, clear: [] })
})

it('reads which repositories a setup is wanted for', () => {
  expect(readGuidedList('ada/boat  bo/pier@dev')).toEqual([
    { repo: 'ada/boat', branch: null },
    { repo: 'bo/pier', branch: 'dev' },
  ])
  // In turn: nothing at all, no owner, the same repository twice in different case, two branches,
  // and an empty branch. One wrong entry spoils the whole list.
  for (const wrong of ['', 'boat', 'ada/boat Ada/Boat', 'ada/boat@a@b', 'ada/boat@'])
    expect(readGuidedList(wrong), wrong).toBeNull()
})
