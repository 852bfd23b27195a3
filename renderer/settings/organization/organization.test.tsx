/*
 * Drives the organization settings in a real browser page against a fake server. A test opens a
 * route with openOrganization, acts by mouse or keyboard, and then checks what the page says and,
 * where it matters, which requests were recorded in written. Changing org alters what the server
 * would answer, but the page learns of it on its next read, which comeBack sets off. Because reads
 * and redraws are asynchronous, expectations mostly wait and retry instead of looking once.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { readHash, writeHash } from '#renderer/foundation/routes/hash.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { event, member, openOrganization } from './testing/organization.ts'

// The size is set again before each test, as one of them makes the window lower and would
// otherwise leave it so for the next.
beforeEach(() => page.viewport(1300, 800))

const button = (name: string | RegExp) => page.getByRole('button', { name })
/** What a notice says stands on the page a second time, for screen readers. */
const text = (words: string, options?: { exact: boolean }) => page.getByText(words, options).first()
/**
 * A focus event on the window stands for the person returning to the app, upon which the pages
 * read their data again.
 */
const comeBack = () => dispatchEvent(new Event('focus'))
/**
 * Reads the document once, at the moment of the call. Where rows may still be on their way, wrap
 * it in vi.waitFor.
 */
const rows = (selector: string) => [...document.querySelectorAll(selector)].map((row) => row.textContent)

describe('there is always a way on', () => {
  test('from an organization that is not this person’s, and for whoever has signed out', async () => {
    const { org, tell } = openOrganization('/org-members?organization=gone')
    await expect.element(button('Open organization')).toBeVisible()
    // The button is focused and pressed by keyboard, not clicked, because the check below is about
    // where the focus goes once the button has disappeared.
    button('Open organization').element().focus()
    await userEvent.keyboard('{Enter}')
    await expect.element(page.getByRole('heading', { name: 'Members and roles' })).toBeInTheDocument()
    // The button is gone, and the keyboard goes on from where it was.
    expect(document.activeElement?.closest('[data-settings-page]')).not.toBeNull()
    expect(readHash()).toBe('#/settings/org-overview?organization=o1')
    // From here on the server no longer knows the organization; the page notices with the comeBack
    // that follows.
    org.isThere = false
    comeBack()
    await button('Open organization').click()
    await expect.element(text('You aren’t in an organization.')).toBeVisible()
    // Pushes a new host state to the page, one in which nobody is signed in, as the next text
    // shows.
    tell(hostState())
    await expect.element(text('Sign in to see your organization.')).toBeVisible()
  })

  test('while nobody answers, and nothing that was there goes', async () => {
    const { world } = openOrganization('/org-members')
    await vi.waitFor(() => expect(rows('[data-org-member]')).toHaveLength(4))
    // The working answer is kept, both to pass other requests on and to put it back later.
    const { answer } = world
    // Requests for organizations fail with 503 while everything else is still answered, so the
    // failure is limited to these pages.
    world.answer = (line, request) => (line.includes('/api/organizations') ? refusal(503) : answer(line, request))
    comeBack()
    await expect.element(text('Couldn’t load this. Try again.')).toBeVisible()
    // The four rows are still there beside the error: a failed read does not throw away what an
    // earlier one brought.
    expect(rows('[data-org-member]')).toHaveLength(4)
    world.answer = answer
    await button('Try again').click()
    await expect.element(text('Couldn’t load this. Try again.')).not.toBeInTheDocument()
  })

  test('without any right: every page opens, shows where one is, and nothing on it can be changed', async () => {
    // In a window this low, the check below that the rail shows the current page to at least nine
    // tenths means more than it would at 800 pixels.
    await page.viewport(1300, 500)
    // The last argument is the list of rights, and here it is empty.
    const { org } = openOrganization('/org-overview', {}, [])
    org.limit = 200
    for (const name of ['overview', 'members', 'sign-in', 'policies', 'audit', 'usage']) {
      writeHash(`#/settings/org-${name}`)
      // Wait for the page to be there first. Counting controls too early would find none simply
      // because nothing was drawn.
      await vi.waitFor(() => expect(document.querySelector(`[data-org-page="org-${name}"]`)).not.toBeNull())
      const inRail = document.querySelector<HTMLElement>(`[data-settings-nav="org-${name}"]`)
      await expect.element(inRail).toBeInViewport({ ratio: 0.9 })
      // Switches and forms are the means of changing something here, so a person without rights
      // must see neither.
      expect(document.querySelectorAll('[data-org-page] :is([role="switch"], form)')).toHaveLength(0)
    }
  })
})

test('the profile names the organization to which the person belongs now', async () => {
  const { org } = openOrganization('/account')
  const profile = page.getByText('Ada Northlight')
  await expect.element(profile).toBeVisible()
  // The profile was seen before the organization goes. Without that step its absence would prove
  // nothing.
  org.isThere = false
  comeBack()
  await expect.element(profile).not.toBeInTheDocument()
})

test('those who decide come first, and each can be asked what one may do with them', async () => {
  // Removing Cleo will be refused, which lets the test see the refusal while the other two changes
  // go through.
  const { written, org } = openOrganization('/org-members', {
    'DELETE members/cleo': refusal(409, 'organization_owner_required'),
  })
  // Owners come first, by name, then the member, and the suspended Eva last, which is the order
  // that MembersPage builds from rank and name.
  await vi.waitFor(() =>
    expect([...document.querySelectorAll('[data-org-member]')].map((row) => row.getAttribute('aria-label'))).toEqual([
      ...['Ada, Owner', 'Cleo, Owner', 'Ben, Member', 'Eva, Suspended'],
    ]),
  )
  // Looks the row up anew on each call, since a change redraws the list and an element kept from
  // before might no longer be in the page.
  const row = (id: string) => document.querySelector<HTMLElement>(`[data-org-member="${id}"]`)!
  expect(row('eva').tabIndex).toBe(-1)
  row('ben').focus()
  // The button for more is reached through its row: focus brings it out here, and hovering does
  // the same for Cleo and Ada below.
  await expect.element(button('More for Ben')).toBeInTheDocument()
  // Tab goes from the row to its button, and Enter opens the menu with the focus on its first
  // item.
  await userEvent.keyboard('{Tab}{Enter}')
  await expect.element(page.getByRole('menuitem', { name: 'Change role' })).toHaveFocus()
  await userEvent.keyboard('{ArrowRight}')
  await page.getByRole('menuitem', { name: 'Admin' }).click()
  await expect.element(text('Ben now has the role Admin')).toBeVisible()
  await userEvent.hover(row('cleo'))
  await button('More for Cleo').click()
  await page.getByRole('menuitem', { name: 'Remove from organization' }).click()
  // The harmless button has the focus when the dialog opens, as RemoveDialog asks for with
  // initialFocus.
  await expect.element(button('Cancel')).toHaveFocus()
  await button('Remove from organization').click()
  // The dialog has closed by now, and the refusal is said in words that belong to its code.
  await expect.element(text('An organization needs at least one owner.')).toBeVisible()

  await userEvent.hover(row('ada'))
  await button('More for Ada').click()
  // Ada is the person using the app, so her menu offers leaving in place of removing.
  await expect.element(page.getByRole('menuitem', { name: 'Remove' })).not.toBeInTheDocument()
  await page.getByRole('menuitem', { name: 'Leave' }).click()
  // Set before the confirmation, so that whatever is read after the DELETE already finds the
  // organization closed to her.
  org.isThere = false
  await button('Leave organization').click()
  await expect.element(text('Your account has no access to this organization.')).toBeVisible()
  // The refused request for Cleo is listed too: written records what was sent, not what succeeded.
  expect(written).toEqual(['PATCH members/ben {"role":"admin"}', 'DELETE members/cleo', 'DELETE members/ada'])
})

test('an invitation that is half written, or refused, is still there when one comes back', async () => {
  // The server refuses the address at first, so the dialog stays open with its text and an
  // explanation.
  const answers = { 'POST invitations': refusal(422, 'organization_invitation_email_invalid') }
  const { org, written } = openOrganization('/org-overview', answers)
  await button('Invite people').click()
  const field = page.getByRole('textbox', { name: 'Email' })
  await userEvent.fill(field, 'sofia@')
  await userEvent.keyboard('{Enter}')
  await expect.element(text('Enter an email address.')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await button('Usage and limits').click()
  await button('Members and roles').click()
  // Coming by the rail does not open the dialog. The ask from the overview was used up on the
  // first visit, and the unfinished text waits until the button is pressed.
  await expect.element(field).not.toBeInTheDocument()
  await button('Invite people').click()
  await expect.element(field).toHaveValue('sofia@')
  // Without prepared answers the fake server goes back to accepting the invitation.
  org.answers = {}
  await userEvent.fill(field, 'sofia@northlight.example')
  await userEvent.keyboard('{Enter}')
  await expect.element(field).not.toBeInTheDocument()
  // Just the last entry is compared, so whatever the first attempt recorded does not matter here.
  expect(written.at(-1)).toBe('POST invitations {"email":"sofia@northlight.example","role":"member"}')
  await button('Invite people').click()
  // A sent invitation leaves no draft behind, unlike the refused one above.
  await expect.element(field).toHaveValue('')
})

test('an answer that comes late takes nothing of the next invitation, and a refused one is said all the same', async () => {
  const { org, world } = openOrganization('/org-members')
  const { answer } = world
  // Replaced at once by the function that resolves the promise, because a promise runs its
  // executor immediately. The empty function gives the variable a value and a type until then.
  let tell = (_: RequestResult) => {}
  const late = new Promise<RequestResult>((done) => {
    tell = done
  })
  // Requests that write hang until tell is called, while reads are answered as usual so the page
  // can load.
  world.answer = (line, request) => (line.startsWith('POST') ? late : answer(line, request))
  const field = page.getByRole('textbox', { name: 'Email' })
  await button('Invite people').click()
  await userEvent.fill(field, 'sofia@northlight.example')
  // Enter sends the invitation, and Escape closes the dialog while the answer is still
  // outstanding.
  await userEvent.keyboard('{Enter}{Escape}')
  await expect.element(field).not.toBeInTheDocument()
  await button('Invite people').click()
  await userEvent.fill(field, 'omar@northlight.example')
  // The answer to Sofia's invitation arrives while Omar's address is already in the field.
  tell(ok({ audit: null }))
  await expect.element(text('Invitation sent · Member')).toBeVisible()
  // A success clears the draft it belongs to, and this one belongs to a later invitation, so it
  // has to stay.
  await expect.element(field).toHaveValue('omar@northlight.example')
  // The usual answer must be back before the next Enter. Otherwise the POST would get the late
  // success again and never meet the refusal set below.
  world.answer = answer
  org.answers = { 'POST invitations': refusal(403, 'organization_capability_denied') }
  await userEvent.keyboard('{Enter}{Escape}')
  // The dialog was closed before the refusal came, so the message has to show outside it.
  await expect.element(text('Your role doesn’t allow this.')).toBeVisible()
})

describe('the connectors that people may add', () => {
  // Locators look for their element at the time of use, so these two can be shared by tests that
  // each open their own page.
  const only = page.getByRole('switch', { name: 'Only approved connectors' })
  const linear = page.getByRole('checkbox', { name: 'Linear' })

  test('are chosen before they are saved, and the choice waits on other pages', async () => {
    const { written } = openOrganization('/org-policies')
    await only.click()
    // Restricting without naming a connector is not a complete choice, so there is nothing to save
    // until Linear is ticked.
    await expect.element(button('Save')).toHaveAttribute('aria-disabled', 'true')
    await linear.click()
    await button('Usage and limits').click()
    await button('Policies').click()
    // The tick was not saved yet and survives a visit to another page.
    await expect.element(linear).toBeChecked()
    await button('Save').click()
    // The exact match passes over longer texts that merely contain these words.
    await expect.element(text('Only Linear', { exact: true })).toBeVisible()
    await expect.element(button('Cancel')).not.toBeInTheDocument()
    // Turning the switch off takes effect without Save, as the second recorded request shows.
    await only.click()
    await expect.element(text('Any connector')).toBeVisible()
    // A list allows just what it names, while null lifts the restriction.
    expect(written).toEqual([
      'PUT connector-policy {"allowedCatalogIds":["linear"],"allowArbitraryMcp":true}',
      'PUT connector-policy {"allowedCatalogIds":null,"allowArbitraryMcp":true}',
    ])
  })

  test('stay as somebody else has saved them in the meantime, who is named before anything is lost', async () => {
    const { org, written } = openOrganization('/org-policies')
    await only.click()
    await linear.click()
    // Somebody else saves in the meantime: the revision and the policy change on the server, while
    // the page still holds the old ones.
    org.revision = 'c'
    org.connectors = { allowedCatalogIds: ['own_server', 'exa'], allowArbitraryMcp: true }
    await button('Save').click()
    // Saving on the outdated revision offers to reload, so the other person's choice is not
    // overwritten.
    await button('Reload').click()
    await expect.element(text('Only Own Server and Exa')).toBeVisible()
    await expect.element(button('Save')).toHaveAttribute('aria-disabled', 'true')
    await button('Cancel').click()
    await expect.element(page.getByRole('checkbox', { name: 'Own Server' })).toBeChecked()
    // Cancel disappears when pressed, so the focus moves to the switch and is not lost.
    await expect.element(only).toHaveFocus()
    // The one request is the attempt that met the newer revision; reloading and cancelling write
    // nothing.
    expect(written).toHaveLength(1)
  })

  test('are said on the page where a person adds them', async () => {
    const { org } = openOrganization('/general')
    // The plugins row proves that the page is drawn. Only then does the missing row on the next
    // line mean that no restriction is shown.
    await vi.waitFor(() => expect(document.querySelector('[data-setting="plugins"]')).not.toBeNull())
    expect(document.querySelector('[data-setting="org_connectors"]')).toBeNull()
    org.connectors = { allowedCatalogIds: ['linear'], allowArbitraryMcp: false }
    comeBack()
    await expect.element(text('Only Linear · None outside the catalog · For work in the cloud')).toBeVisible()
  })
})

test('a limit is a whole number, however it is written, and nothing typed is lost', async () => {
  const { written, org } = openOrganization('/org-usage')
  const field = page.getByRole('textbox', { name: 'Monthly limit' })
  // The field can be typed in once the current limit has been read.
  await expect.element(field).toBeEnabled()
  await userEvent.fill(field, '2.5')
  await userEvent.keyboard('{Enter}')
  await expect.element(text('Enter a whole number.')).toBeVisible()
  // The comma is taken as a separator between digits and dropped, so 2,00 is saved as 200, while
  // 2.5 was refused as a fraction.
  await userEvent.fill(field, '2,00')
  await button('Overview').click()
  await button('Usage and limits').click()
  await expect.element(field).toHaveValue('2,00')
  await button('Save').click()
  await expect.element(field).toHaveValue('200')
  // With 250 requests against a limit of 200 the share would be 125 percent; the meter stops at
  // its end, 100.
  await expect.element(page.getByRole('meter', { name: 'Requests' })).toHaveAttribute('aria-valuenow', '100')
  // What was typed and taken back is no wish to keep the old one.
  await userEvent.fill(field, '20')
  await userEvent.fill(field, '200')
  // The field holds the saved 200 again, so it counts as untouched and follows the server to 300.
  org.limit = 300
  comeBack()
  await expect.element(field).toHaveValue('300')
  // An empty field means no limit and is sent as null, not as 0.
  await userEvent.clear(field)
  await button('Save').click()
  await expect.element(text('Requests: 250')).toBeVisible()
  expect(written).toEqual(['PUT usage-cap {"monthlyRequestLimit":200}', 'PUT usage-cap {"monthlyRequestLimit":null}'])
})

describe('the log', () => {
  /** Pages of two, the newest first. */
  function openLog(count: number) {
    // Ids count down from the newest, and the kinds alternate. With nine entries, e9 is created,
    // e8 updated, and so on, which makes the even ids the updated ones.
    const events = Array.from({ length: count }, (_, at) => event(`e${count - at}`, at % 2 ? 'updated' : 'created'))
    const saved: { path: string; content: string }[] = []
    const answers = {
      'GET audit': ({ path }: { path: string }) => {
        const query = new URLSearchParams(path.split('?')[1])
        // The page starts after the entry named by the cursor. Without a cursor findIndex gives
        // -1, and adding 1 starts at the top; with e5 out of six, index 1 leads to 2, which is e4.
        const from = events.findIndex(({ id }) => id === query.get('cursor')) + 1
        // Even a request for 1000 gets three at most, so an export of nine entries has to follow
        // the cursor over several pages.
        const size = query.get('limit') === '1000' ? 3 : 2
        const shown = events.slice(from, from + size)
        // The last page carries no cursor, which tells the reader to stop. Six entries in pages of
        // two end when from is 4.
        const isLast = from + size >= events.length
        return ok({ events: shown, nextCursor: isLast ? null : shown.at(-1)!.id })
      },
      'GET audit/verify': ok({ verification: { ok: false, checked: 2 } }),
    }
    const opened = openOrganization('/org-audit', answers)
    // Saving is replaced on the fake host, so the test can read the file that would have been
    // written.
    Object.assign(opened.api, {
      saveCloudFile: async (file: (typeof saved)[number]) => {
        saved.push(file)
        return 'saved'
      },
    })
    return { ...opened, events, saved }
  }
  const ids = () => rows('[data-org-audit]').length

  test('keeps what was loaded when one comes back, with what is new before it', async () => {
    const { events, org } = openLog(6)
    await button('Show more').click()
    await vi.waitFor(() => expect(ids()).toBe(4))
    // Goes in at the front, as the newest entry does in this log.
    events.unshift(event('e7', 'domain_added', { metadata: { domain: 'new.example' } }))
    comeBack()
    // Four loaded entries and one new make five. Starting over with the first page would leave
    // two.
    await vi.waitFor(() => expect(ids()).toBe(5))
    expect(rows('[data-org-audit]')[0]).toContain('added the domain new.example')
    org.answers = { 'GET audit': refusal(403, 'organization_capability_denied') }
    comeBack()
    await expect.element(text('Your role doesn’t allow this.')).toBeVisible()
    // A refusal for lack of rights takes the rows away, in contrast to the 503 further up, where
    // the old rows stay.
    await vi.waitFor(() => expect(ids()).toBe(0))
  })

  test('is exported as far as the filter goes, also what never showed', async () => {
    const { saved } = openLog(9)
    await userEvent.fill(page.getByRole('searchbox', { name: 'Find an entry' }), 'changed the organization’s name')
    // Of the first page, e9 and e8, just e8 fits the search.
    await vi.waitFor(() => expect(ids()).toBe(1))
    await button('Export JSON').click()
    await vi.waitFor(() => expect(saved).toHaveLength(1))
    expect(saved[0]!.path).toBe('northlight-audit-log.json')
    // The export holds all four that fit, though e6, e4 and e2 were not loaded on the page.
    expect(JSON.parse(saved[0]!.content).map(({ id }: { id: string }) => id)).toEqual(['e8', 'e6', 'e4', 'e2'])
    await button('Verify').click()
    await expect.element(text('An entry was changed after it was written.')).toBeVisible()
  })
})

test('of thousands of members, only those in sight are drawn, and whoever has the keyboard', async () => {
  const { org } = openOrganization('/org-usage')
  // The ids run from p1000 to p2999, all with four digits, so sorting them as text gives the same
  // order as sorting by number.
  org.members = Array.from({ length: 2000 }, (_, at) => member(`p${1000 + at}`))
  await button('Members and roles').click()
  await expect.element(text('2,000 members')).toBeInTheDocument()
  const names = () =>
    [...document.querySelectorAll<HTMLElement>('[data-org-member]')].map((row) => row.dataset.orgMember)
  await vi.waitFor(() => expect(names()[0]).toBe('p1000'))
  document.querySelector<HTMLElement>('[data-org-member]')!.focus()
  const main = document.querySelector('[data-settings-page]')!
  // The scrolling is repeated with each try, since the height may still change while rows are
  // drawn, and one jump might stop short of the end.
  await vi.waitFor(() => {
    main.scrollTop = main.scrollHeight
    expect(names().at(-1)).toBe('p2999')
  })
  // The first row is far out of sight by now and stays in the document because it has the focus.
  expect(names()[0]).toBe('p1000')
  expect(names().length).toBeLessThan(60)
  // With another role they stand elsewhere, and keep the keyboard.
  org.members = org.members.map((one) => (one.userId === 'p1000' ? { ...one, role: 'billing' } : one))
  comeBack()
  await vi.waitFor(() => expect(names().at(-1)).toBe('p1000'))
  main.scrollTop = 0
  await vi.waitFor(() => expect(names()[0]).toBe('p1001'))
  // Back at the top the row is out of sight at the other end, and it still has the focus.
  expect(document.activeElement).toHaveAttribute('data-org-member', 'p1000')
})
