/*
 * Drives the project settings in a browser, through renames, folder moves, undo and search, and
 * checks the plain functions of the inventory beside them. Tests that need local projects go
 * through one helper, which keeps two of them in the prefs before the window opens. Tests of
 * account projects answer the requests themselves. Results are read from the page and from the
 * kept projects, by polling where a write may come a little later.
 */
import { beforeEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { read } from '#core/records/open.ts'
import { standingLines } from '#core/engine/skills.ts'
import { writePref } from '#renderer/foundation/kept/prefs.ts'
import { localProjectKey } from '#renderer/foundation/projects/key.ts'
import { readLocalProjects } from '#renderer/foundation/projects/localProjects.ts'
import { parseLocalProjects } from '#renderer/foundation/projects/records.ts'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { hostState, type World } from '#renderer/foundation/state/testing/world.ts'
import { summaryOf } from '#renderer/foundation/state/summaries/summaries.ts'
import { openSettingsWindow } from '#renderer/settings/testing/settings.tsx'
import { listUnassignedSessions } from '#renderer/settings/unassigned/listUnassigned.ts'
import { budgetPercentText, isOverBudget, standingInventory } from './inventory.ts'

/**
 * Exact, because a name may begin another: 'Wint' would otherwise match 'Winter' as well.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * Read from what is kept, not from the page. One string per project lets a single comparison cover
 * names, folders and their order.
 */
const projects = () => readLocalProjects(null).map(({ name, folders }) => `${name}: ${folders.join(' ')}`)

/**
 * The projects must be written before the window opens at Harbor. A test can pass its own pieces
 * of the host, such as a folder picker.
 */
function open(host = {}) {
  const kept = [
    { id: 'h', name: 'Harbor', folders: ['/w/pier', '/w/quay'] },
    { id: 'f', name: 'Field', folders: ['/w/field'] },
  ]
  writePref('local-projects:local', JSON.stringify(kept))
  return openSettingsWindow({ at: `/projects/${localProjectKey('h')}`, host })
}

// The same size before each test, so no layout depends on the test before it.
beforeEach(() => page.viewport(1300, 800))

it('keeps a half-written name while one is elsewhere', async () => {
  open()
  await button('Rename project').click()
  await userEvent.fill(page.getByRole('textbox', { name: 'Rename project' }), 'Harbour')
  // Leaves with 'Harbour' typed but not saved.
  await button('Field').click()
  await expect.element(page.getByRole('heading', { name: 'Field' })).toBeVisible()
  await button('Harbor').click()
  const field = page.getByRole('textbox', { name: 'Rename project' })
  await expect.element(field).toHaveValue('Harbour')
  // The draft is back, but the field doesn't take the focus from whoever merely returned to the
  // page.
  await expect.element(field).not.toHaveFocus()
  await field.click()
  await userEvent.keyboard('{Enter}')
  await expect.poll(projects).toEqual(['Harbour: /w/pier /w/quay', 'Field: /w/field'])
  // The field goes away on saving, so the focus must land somewhere: on the button that opened it.
  await expect.element(button('Rename project')).toHaveFocus()
  // Focused and pressed by key, as the removed button takes its focus with it; the neighbouring
  // folder's button should get it.
  button('Remove quay from the project').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(button('Remove pier from the project')).toHaveFocus()
})

it('asks before a project goes with its last folder, and can bring it back', async () => {
  open()
  await button('Remove quay from the project').click()
  await expect.poll(projects).toEqual(['Harbor: /w/pier', 'Field: /w/field'])
  // The first folder went without a question. This is the last one, so a second button has to
  // confirm.
  await button('Remove pier from the project').click()
  await button('Remove from list').click()
  await expect.poll(projects).toEqual(['Field: /w/field'])
  // The page shown belonged to the removed project, so the window moves to the one that is left.
  await expect.element(page.getByRole('heading', { name: 'Field' })).toBeVisible()
  // The name holds the shortcut too, whose form depends on the platform; the pattern asks only for
  // a Z in it.
  await page.getByRole('button', { name: /^Undo .*Z/ }).click()
  // Harbor is back in its old place, ahead of Field, and with the one folder it had at the end.
  await expect.poll(projects).toEqual(['Harbor: /w/pier', 'Field: /w/field'])
})

it('takes a folder from the project that had it, and gives it back', async () => {
  // The picker answers with the only folder of Field.
  open({ pickFolder: async () => '/w/field' })
  await button('Add folder').click()
  await expect.element(page.getByText('field now belongs to Harbor')).toBeVisible()
  // Having lost its only folder, Field is gone from the list; undoing must restore it and take the
  // folder from Harbor in one step.
  expect(projects()).toEqual(['Harbor: /w/pier /w/quay /w/field'])
  await page.getByRole('button', { name: /^Undo .*Z/ }).click()
  await expect.poll(projects).toEqual(['Harbor: /w/pier /w/quay', 'Field: /w/field'])
  await button('Remove quay from the project').click()
  await expect.element(page.getByText('quay no longer belongs to Harbor')).toBeVisible()
})

it('is found by a folder', async () => {
  const { search } = open()
  // Away from Harbor first, so that its heading at the end proves the search led there.
  await button('General').click()
  // Matches a folder of Harbor, not the project's name.
  await userEvent.fill(search, 'quay')
  await page.getByRole('article', { name: 'Projects' }).getByRole('button', { name: 'Harbor' }).click()
  await expect.element(page.getByRole('heading', { name: 'Harbor' })).toBeVisible()
})

it('gives a project of the account another name there, and leaves others’ projects theirs', async () => {
  // Plays the server's record: a rename changes it, and later listings answer with it.
  let name = 'Autumn'
  let release = () => {}
  const answer: World['answer'] = (line, { body }) => {
    if (line === 'PATCH /api/projects/own') {
      // Refused before the name is changed, so the record keeps 'Autumn'.
      if ((body as { name: string }).name === 'Taken') return refusal(409, 'taken', 'There is one of that name.')
      name = (body as { name: string }).name
      const saved = ok({ project: { id: 'own', name } })
      // Saving 'Wint' hangs until release is called, which gives the test time to type on; other
      // names are saved at once.
      return name === 'Wint' ? new Promise((answer) => (release = () => answer(saved))) : saved
    }
    if (line === 'GET /api/projects') return ok({ projects: [{ id: 'own', name }] })
    // Owned by somebody else, so its page must offer no renaming.
    const sharedProjects = [{ id: 'other', name: 'Field tests', owner: 'Ben' }]
    return line === 'GET /api/project-invitations' ? ok({ invitations: [], sharedProjects }) : undefined
  }
  openSettingsWindow({ at: '/projects/own', answer, state: hostState({}, 'ada') })
  await button('Rename project').click()
  const field = page.getByRole('textbox', { name: 'Rename project' })
  await userEvent.fill(field, 'Taken')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('There is one of that name.')).toBeVisible()
  await userEvent.fill(field, 'Wint')
  // Whoever writes on while that is saved has another name in mind.
  await userEvent.keyboard('{Enter}er')
  // The answer arrives when the field already reads 'Winter': the list takes the saved 'Wint', and
  // the field must keep what was typed.
  release()
  await expect.element(button('Wint')).toBeVisible()
  await expect.element(field).toHaveValue('Winter')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('heading', { name: 'Winter' })).toBeVisible()
  await expect.element(button('Winter')).toBeVisible()
  await button('Field tests').click()
  await expect.element(page.getByRole('heading', { name: 'Field tests' })).toBeVisible()
  expect(button('Rename project').query()).toBeNull()
})

// Each row is a description for the title, the person in the state and the words expected. Every
// request is lost in both cases; only the person differs.
it.each([
  ['somebody who is signed out', null, 'Sign in to open this project.'],
  ['somebody whose account can’t be reached', 'eva', 'Couldn’t reach your account. Try again.'],
])('doesn’t tell %s that their project is gone', async (_, person, words) => {
  openSettingsWindow({ at: '/projects/own', answer: () => lost, state: hostState({}, person) })
  await expect.element(page.getByText(words).first()).toBeVisible()
})

it('doesn’t speak of members where a project of this computer is gone', async () => {
  // The address names a project of this computer that isn't in the list.
  openSettingsWindow({ at: '/projects/l-00000000', state: hostState() })
  await expect.element(page.getByText('It may have been removed from the list.')).toBeVisible()
})

it('reads what an Engine has measured as far as it makes sense', () => {
  const measure = (body: object) => read(standingLines['GET /v1/workspace/customizations'].answer, body)!
  // The first item has a fraction and no scope or action; the second has no path.
  const rules = { budget_tokens: 20, items: [{ path: 'a', tokens_kept: 12.5 }, { tokens: 1 }] }
  const measured = { ...measure({ rules, skills: 'many', not_measured: 'x' }), source: 'workspace' } as const
  // 12.5 is rounded to 13, the gaps are filled with 'other' and 'kept', and the item without a
  // path is dropped.
  expect(measured.rules.items).toEqual([{ path: 'a', scope: 'other', action: 'kept', tokens: 13 }])
  // Skills that aren't an object read as null and a not_measured that isn't a list as an empty
  // one; neither spoils the rules.
  expect([measured.skills, measured.not_measured, isOverBudget(measured)]).toEqual([null, [], false])
  // One token above the budget of 20.
  expect(isOverBudget({ ...measured, rules: { ...measured.rules, tokens: 21 } })).toBe(true)
  const [rule] = measured.rules.items
  // Changes only the action of the one rule, with the tokens within budget, so the action alone
  // decides.
  const left = (action: string) =>
    isOverBudget({ ...measured, rules: { ...measured.rules, items: [{ ...rule!, action }] } })
  expect([left('skipped'), left('untrusted')]).toEqual([true, false])
  expect([budgetPercentText(30, 20), budgetPercentText(3, 0)]).toEqual(['150.0%', '0.0%'])
})

it('takes skills and connectors of an older Engine for no rules', () => {
  const item = (path: string, origin: string) => ({ path, origin, scope: 'x', action: 'kept', tokens_kept: 5 })
  const items = [item('AGENTS.md', 'rules'), item('tables', 'skills'), item('maps', 'connectors')]
  // A cap of 0 brings in the usual size: 65,536 / 4 = 16,384 tokens. Each origin has one item of 5
  // tokens, and only the rule's may count as rules.
  const { rules, skills, mcp_tools: tools, not_measured: rest } = standingInventory(items, 0, [])
  expect([rules.tokens, rules.budget_tokens, skills?.tokens, tools?.items[0]?.server]).toEqual([5, 16_384, 5, 'maps'])
  // Skills and connectors were told of, so they aren't among the unmeasured.
  expect(rest).toEqual(['agents', 'memory'])
})

it('lists as other sessions only what no project holds', () => {
  // The length of the id sets the day: 'bb' is of the 2nd, 'eeee' of the 4th. What is in more
  // comes last and can override the rest.
  const listing = (id: string, workspace: string | null, more = {}) =>
    [id, summaryOf({ id, title: id, workspace, updated_at: `2026-01-0${id.length}T00:00:00Z`, ...more })] as const
  const summaries = new Map([
    ...[listing('a', '/w/pier/deep'), listing('bb', '/w/x'), listing('ccc', '/scratch'), listing('home', '/w/x')],
    ...[
      listing('d', '/w/pier/.ridavuz/worktrees/fix'),
      listing('eeee', null),
      listing('f', '/w/x', { archived: true }),
    ],
  ])
  // The scratch folder is kept as a project here, yet its conversation should still be listed.
  const kept = parseLocalProjects('[{"folder":"/w/pier"},{"folder":"/scratch"}]')
  const shared = { id: 'g', title: 'g', group: true, ended: null }
  // Older than all that the Engine lists.
  const followed = { id: 'old', title: 'old', group: false, ended: null, folder: '/w/pier' }
  const found = listUnassignedSessions({
    ...{ conversations: [shared, followed], summaries, projects: kept, homeId: 'home', scratchFolder: '/scratch' },
  })
  // Newest first. Left out are those in the pier folder, its worktree included, the archived one,
  // the home conversation and the group. No workspace and the scratch folder both give an empty
  // folder name.
  expect(found.map(({ id, folder }) => `${id} ${folder}`)).toEqual(['eeee ', 'ccc ', 'bb x'])
})
