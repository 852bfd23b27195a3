/** A large company: its admin never waits for the page, its log can't be changed unseen, and its rules bind its people. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { systemClock } from '#core/clock.ts'
import { openSql } from '#engine/store/sql.ts'
import { createPeople } from '#platform/account/people.ts'
import { createOrganizations } from '#platform/organizations/organizations.ts'
import { startPlatform } from '#platform/platform.ts'
import { createProjects } from '#platform/projects/projects.ts'
import { openStore } from '#platform/store/store.ts'
import { callerFor } from '#platform/testing/person.ts'
import { median } from '../../scripts/bench/figure.ts'
import { busyFor, pictureAfter } from '../../scripts/bench/picture.ts'
import { signIn, withPlatform } from '../helpers/account.ts'
import { cloudOf } from '../helpers/cloud.ts'
import { placeForTest, startForTest } from '../helpers/forTest.ts'
import { windowOf } from '../helpers/window.ts'
import { startModelService } from '../modelService/service.ts'
import { nameInSettings } from '../modelService/settings.ts'

/** Ada runs it: with 2,000 people, 500 projects of her own, and 10,000 entries in the log. */
function foundCompany(folder: string) {
  // The store is opened, filled and closed here before any platform runs, so the platform later
  // starts on a folder that already holds the whole company.
  const store = openStore(folder)
  const people = createPeople(store)
  const organizations = createOrganizations({ store, people, clock: systemClock })
  const projects = createProjects({ store, people, clock: systemClock })
  const ada = people.named('Ada')
  const fields = { description: '', instructions: '', defaultRepoProvider: '', defaultRepo: '', defaultBranch: '' }
  store.write(() => {
    const { id } = organizations.found('Northlight', ada)
    // Counting starts at 2 because the founder is a member already: 1,999 rows and Ada make the
    // "2,000 members" that the page must show.
    for (let n = 2; n <= 2000; n++) {
      const person = people.named(`Person ${n}`)
      // Going straight into the table, these memberships add nothing to the log, whose total of
      // 10,000 is checked later.
      store.run(
        "insert into organization_members (organization, person, role, joined_at) values (?, ?, 'member', ?)",
        ...[id, person.id, organizations.now()],
      )
    }
    for (let n = 1; n <= 500; n++) projects.add(ada, { ...fields, name: `Project ${n}` })
    // 9,999 entries follow the one left by the founding. Starting at 2 also keeps each limit equal
    // to the entry's seq, so the entry with seq 5000 holds the limit 5000. The last tampering
    // below relies on that: with other numbers its replace would find nothing to change.
    for (let n = 2; n <= 10_000; n++)
      organizations.trail.add(id, ada.id, { action: 'usage_cap_set', metadata: { monthlyRequestLimit: n } })
  })
  store.close()
}

test('among 500 projects, 2,000 people and 10,000 entries no key or press waits, and the log tells who touched it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'platform-'))
  // Vitest runs these hooks in reverse order by default, so the folder is removed after the
  // platform that uses it has stopped.
  onTestFinished(() => rmSync(folder, { recursive: true }))
  foundCompany(folder)
  const platform = await startPlatform({ folder })
  onTestFinished(platform.stop)
  const place = placeForTest()
  const application = await startForTest(place, { environment: withPlatform(place, platform.url) })
  const { page, button, ready, go } = windowOf(application.page)
  await ready()
  await signIn(page, place, 'Ada')
  /** What the page does for each key or press until the next picture, or the one that shows what it asks for. */
  const works: Record<string, number[]> = { projects: [], people: [], log: [] }
  // Takes one sample: the act is done inside pictureAfter, which busyFor measures, and the figure
  // is filed under its room. Callers await each sample before the next, so no two acts share a
  // measurement.
  const measure = async (room: string, selector: string, act: () => Promise<void>) =>
    works[room]!.push(await busyFor(page, () => pictureAfter(page, { selector }, act)))
  // The default selector, body, is there on any page, so it asks for no particular result. A
  // narrower one makes the sample last until that element is there.
  const press = (room: string, key: string, selector = 'body') =>
    measure(room, selector, () => page.keyboard.press(key))
  // The box is looked up before the measuring starts, and the raw mouse is used because a
  // locator's own click would add Playwright's checks and waiting to the figure. Nothing here
  // scrolls, so the button must already be in view.
  async function click(room: string, name: string, selector = 'body') {
    const box = (await button(name).boundingBox())!
    await measure(room, selector, () => page.mouse.click(box.x + box.width / 2, box.y + box.height / 2))
  }

  await go('#/projects')
  const projects = page.locator('[data-account-projects] li')
  await expect.poll(() => projects.count()).toBe(500)
  // Gives the filter the focus, since the keys below go to whatever holds it.
  await page.locator('[data-projects-filter] input').click()
  // The words match apart from each other and anywhere in a name. "project 49" leaves Project 49,
  // 149, 249, 349 and 449 and Project 490 to 499, which makes 15. The 7 that follows leaves
  // Project 497 alone, hence the wait for an only child.
  for (const letter of 'project 49') await press('projects', letter)
  await expect.poll(() => projects.count()).toBe(15)
  await press('projects', '7', '[data-account-projects] li:only-child')
  // One Backspace for each of the 11 characters typed, so the filter ends empty and all 500 are
  // back.
  for (const _ of 'project 497') await press('projects', 'Backspace')
  await expect.poll(() => projects.count()).toBe(500)

  await go('#/settings/org-members')
  await page.getByText('2,000 members').waitFor()
  await page.locator('[data-org-member]').first().focus()
  for (let pages = 0; pages < 20; pages++) await press('people', 'PageDown')
  await press('people', 'End', '[aria-posinset="2000"]')
  // Playwright's hover scrolls the row into view, which click() does not do. It stands outside the
  // measuring, so the scrolling isn't counted.
  await page.locator('[data-org-member="person-999"]').hover()
  await click('people', 'More for Person 999', '[role="menu"]')
  await press('people', 'Escape')

  await go('#/settings/org-audit')
  await page.locator('[data-org-audit]').first().waitFor()
  const box = page.getByRole('searchbox', { name: 'Find an entry' })
  // The file dialog that this opens is answered only after the search has been typed, so those
  // keys are measured while the export is still pending.
  await click('log', 'Export CSV')
  await box.focus()
  for (const letter of 'the monthly limit') await press('log', letter)
  const chooser = await application.dialog('chooser')
  await chooser.getByRole('button', { name: 'Save' }).click()
  await page.getByText('Exported').waitFor()
  const [head, ...entries] = readFileSync(join(place.root, 'northlight-audit-log.csv'), 'utf8').split('\n')
  expect(head).toMatch(/^id,createdAt,actor,/)
  // Distinct ids are counted, so a row written twice can't stand in for a missing one. The search
  // that was typed doesn't narrow the export either: all 10,000 are there.
  expect(new Set(entries.map((entry) => entry.split(',')[0])).size).toBe(10_000)

  // Each room is judged by itself, so quick keys in one can't hide slow ones in another. A median
  // lets a few slow samples pass, but not a room where half of them are slow.
  for (const [room, all] of Object.entries(works)) expect(median(all), room).toBeLessThan(100)

  // Whoever has the disk can change what stands there, but not unseen.
  const disk = openSql(join(folder, 'platform.db'), 5000)
  onTestFinished(disk.close)
  // Calls must alternate between the two answers, as they do below. Otherwise words still standing
  // there from the last check could satisfy the wait before the new answer has come.
  const verify = async (words: string) => {
    await button('Verify').click()
    await page.getByText(words).first().waitFor()
  }
  const [broken, intact] = ['An entry was changed after it was written.', 'All entries are intact · Checked: 10,000']
  await verify(intact)
  const at = "seq = 5000 and organization = (select id from organizations where slug = 'northlight')"
  // The copy has to be taken before the delete: it is what puts the entry back value for value.
  disk.exec(`create table taken as select * from organization_trail where ${at}`)
  disk.exec(`delete from organization_trail where ${at}`)
  await verify(broken)
  // With the same values back in place the log counts as intact again, so what is judged is the
  // content, not whether the row was ever gone.
  disk.exec('insert into organization_trail select * from taken')
  await verify(intact)
  // This time the row stays and one value in it changes, the limit from 5000 to 9000. A missing
  // entry and an altered one must both be noticed.
  disk.exec(`update organization_trail set json = replace(json, '5000', '9000') where ${at}`)
  await verify(broken)
  expect(await application.quit()).toBe(0)
}, 240_000)

test('a connector that the organization forbids is offered to nobody, and gone with the next message of who had it', async () => {
  const place = placeForTest()
  const cart = { shop: 'tea.shops.test', lines: [{ variantId: 'gid://shopify/ProductVariant/7', quantity: 2 }] }
  // A script for the model service, played when the message "Two bags of tea" comes: first the
  // call of the cart tool, then, as a step of its own, the closing words.
  const propose = `call mcp_shop-cart_prepare_cart ${JSON.stringify(cart)}\nthen\nsay It waits for you.`
  const service = await startModelService({ plays: { 'Two bags of tea': propose } })
  onTestFinished(service.end)
  nameInSettings(place.environment.RIDAVUZ_HOME!, service, ['chat'])
  // Platform and application are given the same shops domain, and the shop in the cart,
  // tea.shops.test, lies under it.
  const platform = await (await cloudOf(place, { shops: 'shops.test' })).start()
  const application = await startForTest(place, {
    environment: { ...withPlatform(place, platform.url), RIDAVUZ_SHOPS_DOMAIN: 'shops.test' },
  })
  const window = windowOf(application.page)
  const { page, button } = window
  await window.trust()
  await signIn(page, place, 'Yuki Tanabe')

  const connectors = page.locator('[data-account-connector]')
  async function toConnectors() {
    await window.go('#/customize/connectors')
    await button('Account').click()
  }
  await toConnectors()
  await button('Shopify carts').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByText('Ask your vuzez to put Shopify items in a cart').waitFor()
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')

  await page.locator('[data-where]').click()
  await page.locator('[data-where-choice^="cloud:"]').click()
  await window.send('Two bags of tea')
  await window.button('Allow once').click()
  await expect.poll(async () => (await window.rows()).at(-1)).toContain('It waits for you.')
  // Looks at the tools offered in the latest request to the model. It says something about a
  // message only once that message has been answered, so both uses wait for the reply first.
  const canPropose = () => JSON.stringify(service.asked().at(-1)!.body.tools).includes('prepare_cart')
  expect(canPropose()).toBe(true)

  const mira = await callerFor('Mira Okafor', platform.url)
  const [{ id }] = (await mira('GET', '/api/organizations')).organizations
  const policy = `/api/organizations/${id}/connector-policy`
  // The etag of the policy as read goes back as if-match, so the change applies to that state and
  // not to one somebody else has made since.
  const { etag } = await mira('GET', policy)
  // The list names one connector, so both Shopify carts, which is installed, and context7, which
  // is asked for below, fall outside it.
  await mira('PUT', policy, { allowedCatalogIds: ['exa'], allowArbitraryMcp: false }, { 'if-match': etag })

  await toConnectors()
  await expect.poll(() => connectors.allInnerTexts()).toHaveLength(2)
  // The forbidden connector is still listed for the person who had installed it, but as switched
  // off.
  await button('Shopify carts').getByText('Off').waitFor()
  await page.keyboard.press('Escape')
  await window.send('Two bags of tea')
  // Two replies in the conversation mean that the second message has been answered. With less,
  // canPropose could still be reading the request from before the policy.
  await expect.poll(async () => (await window.rows()).filter((row) => row.startsWith('reply:'))).toHaveLength(2)
  expect(canPropose()).toBe(false)

  const yuki = await callerFor('Yuki Tanabe', platform.url)
  const asked = { enabledScopes: ['docs:read'], expectedAbsent: true, permissions: { default: 'ask', tools: {} } }
  // Asks the platform directly, past the page: a connector that isn't allowed must be refused
  // there too, not just left out of the list.
  expect(await yuki('POST', '/api/connectors/installations', { catalogId: 'context7', ...asked })).toMatchObject({
    status: 403,
  })
  expect(await application.quit()).toBe(0)
}, 240_000)
