/*
 * Runs the whole profiles page in a browser against a small fake engine that keeps files in a map
 * and answers requests by their method and path. Each test opens the page with open(), works it
 * through roles and names as a person would, and then checks both the rows on screen and the files
 * in the engine. The engine object is shared with the running fake, so a test can also change it
 * behind the page's back, as another program would.
 */
import { beforeEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { composerStore, draftScope } from '#renderer/foundation/kept/drafts.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ProfilesPage } from './ProfilesPage.tsx'

beforeEach(() => page.viewport(1440, 900))

/** A folder with a profile of its own, beside one that comes with the program. */
function open({ trusted = true, text = 'id = "scribe"\r\nmodel = "small"' } = {}) {
  // ghost is an id whose file exists but which the list of profiles leaves out. revision is one
  // number for all files and goes up with each document saved.
  const engine = { trusted, revision: 1, files: new Map([['scribe', text]]), hidden: new Set(['ghost']) }
  const world = createWorld()
  const status = () => ({ workspace: '/work', workspace_trusted: engine.trusted })
  world.answer = (line, { body, ifMatch }) => {
    // Empty for requests that aren't about a profile's document; those are answered before id is
    // needed.
    const [, id = ''] = /profiles\/(\w+)\/document/.exec(line) ?? []
    if (line.startsWith('GET /v1/workspace/status')) return ok(status())
    if (line.startsWith('POST /v1/workspace/trust')) {
      engine.trusted = true
      return ok(status())
    }
    if (line === 'GET /v1/fleet/profiles') {
      // Project profiles come in the order the files were added, with builder after them. They are
      // listed even without trust, so hiding them is left to the page.
      const own = [...engine.files.keys()].map((id) => ({ id, origin: 'project' }))
      return ok({ profiles: [...own, { id: 'builder', description: 'Builds', origin: 'built-in' }] })
    }
    if (line.startsWith('GET /v1/workspace/files/read')) {
      // The answer for ghost says that a file is there; any other id gets a 404, which means the
      // name is free.
      return engine.hidden.has(/agents%2F(\w+)/.exec(line)![1]!) ? ok({ content: 'broken =' }) : refusal(404, 'none')
    }
    if (line === 'PUT /v1/workspace/files') {
      const { path, content } = body as { path: string; content: string }
      // The id is the file name without its ending: a path ending in planner.toml is stored under
      // planner.
      engine.files.set(/(\w[\w-]*)\.toml$/.exec(path)![1]!, content)
      return ok({ path, revision: 'new' })
    }
    if (!id) return undefined
    if (line.startsWith('DELETE')) return engine.files.delete(id) ? ok() : refusal(404)
    if (line.startsWith('PUT')) {
      // A save must name the revision it started from. If the engine has moved on, it answers 412
      // and leaves the file as it was.
      if (ifMatch !== `${engine.revision}`) return refusal(412, 'revision_changed', 'It was changed.')
      engine.revision += 1
      // No return here: a successful save goes on to the answer below, which carries the new text
      // and revision.
      engine.files.set(id, (body as { text: string }).text)
    }
    const known = engine.files.get(id)
    const about = { id, kind: 'profile', revision: `${engine.revision}`, activation: { state: 'applied' } }
    const own = { path: `/work/.ridavuz/agents/${id}.toml`, origin: 'project', text: known, writable: true }
    const fixed = { path: null, origin: 'built-in', text: 'x', writable: false, refusal_reason: 'It comes along.' }
    // An id without a file is answered as a built-in, read-only profile, which is how builder gets
    // its document.
    return ok({ ...about, ...(known === undefined ? fixed : own) })
  }
  showInWindow(<ProfilesPage />, { world })
  return engine
}

const button = (name: string | RegExp) => page.getByRole('button', { name })
/**
 * The ids in the order they stand on the page, so comparing them checks grouping and order as
 * well.
 */
const rows = () => [...document.querySelectorAll<HTMLElement>('[data-profile]')].map(({ dataset }) => dataset.profile)

test('what the folder brings shows once it is trusted, and only then a profile can be made for it', async () => {
  const engine = open({ trusted: false })
  await expect.poll(rows).toEqual(['builder'])
  await button('New profile').click()
  await userEvent.fill(page.getByRole('textbox', { name: 'Profile ID' }), 'planner')
  // The id planner is free, so it is the missing trust that holds the button back.
  await expect.element(button('Create profile')).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  await button('Trust workspace').click()
  await expect.poll(rows).toEqual(['scribe', 'builder'])
  // What was begun is still there.
  await button('New profile').click()
  // The id isn't typed again: the file below can be named planner just because the draft outlived
  // the closed dialog.
  await userEvent.fill(page.getByRole('textbox', { name: 'Instructions' }), 'Plan.')
  await button('Create profile').click()
  await expect.poll(rows).toEqual(['scribe', 'planner', 'builder'])
  // The fields left empty, name and description, don't appear in the file.
  expect(engine.files.get('planner')).toBe('id = "planner"\n\n[instructions]\ntext = "Plan."\n')
})

test('no file is lost to a new profile, whether it is listed or not', async () => {
  const engine = open()
  await expect.poll(rows).toHaveLength(2)
  await button('More for Scribe').click({ force: true })
  await page.getByRole('menuitem', { name: 'Duplicate' }).click()
  const id = page.getByRole('textbox', { name: 'Profile ID' })
  await expect.element(id).toHaveValue('scribe-copy')
  // scribe is in the list, ghost can be found just by asking for its file. Both have to be
  // refused, or creating would overwrite them.
  for (const taken of ['scribe', 'ghost']) {
    await userEvent.fill(id, taken)
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByText(/^There is already a profile/).first()).toBeVisible()
    await expect.element(button('Create profile')).toBeDisabled()
  }
  expect([...engine.files.keys()]).toEqual(['scribe'])
  await userEvent.fill(id, 'second')
  await userEvent.keyboard('{Enter}')
  // The copy carries over the source's settings, not merely its name.
  await expect.poll(() => engine.files.get('second')).toContain('model = "small"')
})

test('a change is looked at before it is saved, over what others have saved meanwhile, and keeps its line ends', async () => {
  const engine = open()
  await button('Scribe').first().click()
  await button('Edit').click()
  const text = page.getByRole('textbox', { name: '/work/.ridavuz/agents/scribe.toml' })
  await userEvent.fill(text, 'id = "scribe"\nmodel = "large"\nloadout = "all"')
  await button('Review changes').click()
  // Also what goes.
  const shown = () => document.querySelector('[data-profile-review]')?.textContent
  // The old line has to come before the new one, so the removed text is shown too.
  await expect.poll(shown).toMatch(/model = "small".*model = "large"/)
  // The page still holds revision 1, so the save that follows is refused.
  engine.revision = 7
  await button('Save').click()
  // After the conflict, saving is blocked until the latest version was read; then the same edit
  // can be saved against revision 7.
  await expect.element(button('Save')).toBeDisabled()
  await button('Read the latest version').click()
  await expect.element(button('Save')).toBeEnabled()
  await button('Save').click()
  await expect.element(button('Edit')).toBeVisible()
  // The field was filled with \n alone, yet the file gets its \r\n back, on the added line too.
  expect(engine.files.get('scribe')).toBe('id = "scribe"\r\nmodel = "large"\r\nloadout = "all"')
})

test('leaving a changed text asks first, and a profile that can’t be changed says why', async () => {
  open()
  await button('Scribe').first().click()
  await button('Edit').click()
  await userEvent.fill(page.getByRole('textbox', { name: /scribe/ }), 'id = "scribe"')
  // The text differs from the file, so Escape brings up the question instead of closing the sheet.
  await userEvent.keyboard('{Escape}')
  await button('Keep editing').click()
  await expect.element(page.getByRole('textbox', { name: /scribe/ })).toHaveValue('id = "scribe"')
  await userEvent.keyboard('{Escape}')
  await button('Discard changes').click()
  await expect.poll(() => document.querySelector('[data-customize-detail]')).toBeNull()
  await button('Builder').first().click()
  await expect.element(page.getByText('This profile can’t be edited here. It comes along.')).toBeVisible()
  await expect.element(button('Edit')).not.toBeInTheDocument()
})

test('what was being written comes back after the sheet was drawn, and no key empties the field away', async () => {
  open()
  await button('Scribe').first().click()
  await expect.element(button('Edit')).toBeVisible()
  // Writes to the store under the key that the sheet builds from folder and id, while the sheet
  // already stands at reading. It has to move to writing by itself.
  composerStore(draftScope(null, `profile ${JSON.stringify(['/work', 'scribe'])} document`)).setState({ text: 'x' })
  const text = page.getByRole('textbox', { name: /scribe/ })
  await expect.element(text).toHaveValue('x')
  // An empty text must not send the sheet back to reading; if it did, the next fill would find no
  // field.
  await userEvent.fill(text, '')
  await userEvent.fill(text, 'id = "kept"')
  await userEvent.keyboard('{Escape}')
  await expect.element(button('Discard changes')).toBeVisible()
  await button('Discard changes').click()
})

test('deleting one takes its file and its row', async () => {
  const engine = open()
  await expect.poll(rows).toHaveLength(2)
  await button('More for Scribe').click({ force: true })
  await page.getByRole('menuitem', { name: 'Delete profile' }).click()
  await button('Delete profile').click()
  await expect.poll(rows).toEqual(['builder'])
  // The row could vanish from the page alone, so the engine's files are checked as well.
  expect(engine.files.size).toBe(0)
})
