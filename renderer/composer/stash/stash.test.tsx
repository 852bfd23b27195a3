import { expect, it, onTestFinished, vi } from 'vitest'
import { page } from 'vitest/browser'
import { all, one, picture, problemText, showComposer } from '#renderer/composer/box/testing/composer.tsx'
import type { ImageItem } from '#renderer/foundation/attachments/items.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { stashOf } from './stash.ts'
import './register.ts'

const setAside = '{Alt>}{Shift>}S{/Shift}{/Alt}'
const button = (name: string) => page.getByRole('button', { name, exact: true })
const listed = () => all('[data-stash-item] > :first-child').map(({ textContent }) => textContent)
const open = (n: number) => button(translate('composer.stash_open', { n })).click()

/** Each test has a folder of its own, and with it its own drafts. */
function showDesk() {
  const folder = `/work/${crypto.randomUUID()}`
  const options = { state: hostState({ workspace: folder }) }
  return { folder, ...showComposer({}, options) }
}

it('takes a draft out with its pictures, and leaves one that was only inserted', async () => {
  const { type, field, paste, draft, folder } = showDesk()
  paste([await picture('one.png'), await picture('two.png')])
  await expect.poll(() => draft.getState().items.length).toBe(2)
  const [first] = draft.getState().items as readonly ImageItem[]
  await type(`Look at these${setAside}`)
  await expect.poll(() => field().value).toBe('')
  expect(draft.getState().items).toEqual([])

  await open(1)
  await button(translate('composer.stash_insert')).click({ force: true })
  await expect.poll(() => field().value).toBe('Look at these')
  expect(draft.getState().items[0]).toMatchObject({ name: 'one.png', url: first!.url })
  draft.setState({ text: '', items: [] })
  await open(1)
  await button(translate('composer.stash_pop')).click({ force: true })
  await expect.poll(() => draft.getState().items.length).toBe(2)
  await expect.poll(() => stashOf(null, folder).entries.getState()).toEqual([])
})

it('brings a deleted draft back to its place', async () => {
  const { type } = showDesk()
  for (const words of ['first', 'second', 'third']) {
    await type(words + setAside)
    await expect.poll(() => one<HTMLTextAreaElement>('[data-composer] textarea')!.value).toBe('')
  }
  await open(3)
  await expect.poll(listed).toEqual(['third', 'second', 'first'])
  all('[data-stash-delete]')[1]!.click()
  await expect.poll(listed).toEqual(['third', 'first'])
  await button(translate('action.undo')).first().click()
  await expect.poll(listed).toEqual(['third', 'second', 'first'])
  expect(one('[data-stash-undo]')).toBeNull()
  expect(document.activeElement, 'else the list closes').toBe(one('[data-composer-stash-popover]'))
})

it('gives the words back of a draft whose picture can’t be read now, and keeps both', async () => {
  const { type, field, paste, draft, folder } = showDesk()
  paste([await picture()])
  await expect.poll(() => draft.getState().items.length).toBe(1)
  await type(`precious${setAside}`)
  await expect.poll(() => field().value).toBe('')
  const text = vi.spyOn(Blob.prototype, 'text').mockRejectedValue(new DOMException('gone', 'NotReadableError'))
  onTestFinished(() => text.mockRestore())
  await open(1)
  await button(translate('composer.stash_pop')).click({ force: true })
  await expect.poll(() => field().value).toBe('precious')
  await expect.element(page.getByText(translate('composer.images_unreadable', { name: 'shot.png' }))).toBeVisible()
  expect(stashOf(null, folder).entries.getState()).toMatchObject([{ text: 'precious', attached: 1 }])
})

it('keeps the newest twenty, whole', async () => {
  const stash = stashOf('ann', crypto.randomUUID())
  const long = 'x'.repeat(70_000)
  for (let at = 0; at <= 20; at++) await stash.add({ text: `${at}${long}`, items: [], createdAt: at })
  await expect.poll(() => stash.entries.getState().length).toBe(20)
  expect(stash.entries.getState().at(-1)?.text).toBe(`1${long}`)
})

it('leaves the words where they are when the disk takes no more', async () => {
  const { type, field } = showDesk()
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  onTestFinished(() => put.mockRestore())
  await type(`precious${setAside}`)
  await expect.poll(problemText).toBe(translate('composer.save_failed'))
  expect(field().value).toBe('precious')
})
