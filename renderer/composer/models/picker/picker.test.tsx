/*
 * Drives the picker in a browser page by keyboard and mouse, and checks which callbacks it calls,
 * which rows it lists and what its status line says. Each test of the mounted picker begins with
 * `show`, which reads a catalog from a scripted engine through a fake host, draws the picker with
 * spies as its callbacks, and hands back those spies with a way to change the props. The spies
 * change no props by themselves, so the picker goes on with the old ones until a test calls
 * `change`. The table at the end needs no page and calls `shortProviderLabel` directly.
 */
import { expect, it, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createModelEngine, model } from '#renderer/composer/models/testing/engine.ts'
import { later } from '#renderer/composer/box/testing/composer.tsx'
import { createFakeHost } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { loadModelCatalog } from '#renderer/foundation/models/catalog.ts'
import type { CatalogProvider } from '#renderer/foundation/models/records.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { ModelPicker } from './ModelPicker.tsx'
import type { ModelPickerProps } from './types.ts'
import { shortProviderLabel } from './view.ts'

const one = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
/**
 * The parts of a key are parted by spaces and the model's id is the last: `otter otter otter-2`
 * gives `otter-2`. Rows come in document order, so the comparisons check the order too.
 */
const rows = () =>
  [...document.querySelectorAll<HTMLElement>('[data-row]')].map(({ dataset }) => dataset.row?.split(' ').at(-1))
const field = () => page.getByRole('combobox', { name: translate('model.search') })
/**
 * Looks only inside the group of providers, so that a row of the list with a like name isn't taken
 * for a place.
 */
const place = (name: string | RegExp) =>
  page.getByRole('group', { name: translate('model.providers') }).getByRole('button', { name })
/**
 * Undefined while no picker is drawn, and an empty text while it has nothing to say.
 */
const word = () => one('[data-model-picker] p[role=status]')?.textContent

/**
 * A test that needs other models prepares `engine` first, since the catalog is read from it once,
 * before the picker is drawn.
 */
async function show(wishes: Partial<ModelPickerProps> = {}, engine = createModelEngine()) {
  const { host } = createFakeHost((request, line) => engine.answer(line, request)!)
  const catalog = await loadModelCatalog(host)
  const heard = {
    onOpenChange: vi.fn(),
    onRefresh: vi.fn(),
    onApply: vi.fn(async (): Promise<boolean | string> => true),
    onSetDefault: vi.fn(async () => true),
    onTogglePin: vi.fn(),
    onConnect: vi.fn(),
  }
  await page.viewport(1000, 800)
  // What comes later wins, so `wishes` can replace a spy. The spy that `show` returns under that
  // name then hears nothing, and the test has to look at its own.
  const props = {
    ...{ open: true, catalog, loading: false, failed: false, currentEffort: 'high', defaultKey: null },
    ...{ current: catalog.byKey.get('otter otter otter-3')!, activeProvider: 'otter otter' },
    ...{ recents: [], pinned: [], hiddenModels: new Set<string>(), hiddenProviders: new Set<string>() },
    ...heard,
    ...wishes,
  }
  const window = showInWindow(<ModelPicker {...props} />)
  await expect.poll(() => one('[data-model-picker]')).not.toBeNull()
  // `change` starts from the first props each time, so one change doesn't last into the next.
  return { ...heard, change: (more: Partial<ModelPickerProps>) => window.show(<ModelPicker {...props} {...more} />) }
}

it('takes a model with the thinking that it knows, and closes only when that worked', async () => {
  // Stays open until the test gives the answer, so that the second Enter comes while the first
  // choice is still under way.
  const answer = later<boolean | string>()
  const onApply = vi.fn(() => answer.promise)
  const picker = await show({ onApply })
  await userEvent.keyboard('otter 2{Enter}{Enter}')
  // One call for two Enters, because `inTurn` drops what comes while it is busy. The effort is
  // null because `high` isn't among the levels of this model.
  expect(onApply.mock.calls).toMatchObject([[{ id: 'otter-2' }, null]])
  answer.give('Choose it again.')
  await expect.poll(word).toBe('Choose it again.')
  expect(picker.onOpenChange).not.toHaveBeenCalled()

  onApply.mockResolvedValue(true)
  // The failed choice left `otter 2` in the field, so this makes it `otter 3`. Typing also takes
  // the problem away.
  await userEvent.keyboard('{Backspace}3{Enter}')
  await expect.poll(() => picker.onOpenChange.mock.calls).toEqual([[false]])
  expect([word(), onApply.mock.lastCall]).toMatchObject(['', [{ id: 'otter-3' }, 'high']])
})

it('makes a model the default by its key or by the switch, and stays open', async () => {
  const picker = await show()
  await userEvent.keyboard('seal 1{Control>}d{/Control}')
  await expect.poll(word).toBe(translate('model.default_set', { name: 'Seal 1' }))
  // From here on `pick` leads to `makeDefault` and no longer to `apply`.
  await page.getByRole('button', { name: translate('model.use_new') }).click()
  await page.getByRole('option', { name: /^Seal 1/ }).click()
  // The second call comes although the first one worked: `defaultKey` is still null in the props,
  // so `makeDefault` doesn't take the model for the default already.
  expect(picker.onSetDefault.mock.calls).toMatchObject([[{ id: 'seal-1' }], [{ id: 'seal-1' }]])
  expect([picker.onApply.mock.calls, picker.onOpenChange.mock.calls]).toEqual([[], []])
})

it('pins by key, at the foot and at the row, without taking the model or the focus', async () => {
  const picker = await show()
  await userEvent.keyboard('{Control>}{Shift>}p{/Shift}{/Control}')
  expect(picker.onTogglePin.mock.lastCall).toMatchObject([{ id: 'otter-3' }])
  // The pin lies within the row, so the click reaches `pick` as well. That finds `data-model-pin`
  // around the target and pins instead of applying.
  await userEvent.click(one('[data-model-pin="seal seal seal-2"]')!)
  expect(picker.onTogglePin.mock.lastCall).toMatchObject([{ id: 'seal-2' }])
  // The words follow from the `pinned` prop as it was before the click. It is empty, so this says
  // pinned and not unpinned.
  expect(word()).toBe(translate('model.pinned_said', { name: 'Seal 2' }))
  await expect.element(field()).toHaveFocus()
  await page.getByRole('button', { name: translate('model.pin') }).click()
  expect([picker.onTogglePin.mock.calls.length, picker.onApply.mock.calls]).toEqual([3, []])
})

it('searches everywhere, goes back to where one was, and closes at the second Escape', async () => {
  const picker = await show()
  await place(/^Seal/).click()
  await expect.poll(rows).toEqual(['seal-1', 'seal-2'])
  await field().click()
  await userEvent.keyboard('otter')
  await expect.poll(rows).toEqual(['otter-2', 'otter-3'])
  // The first Escape only ends the search. The chosen place was kept in the wishes meanwhile, so
  // the rows of Seal come back.
  await userEvent.keyboard('{Escape}')
  await expect.poll(rows).toEqual(['seal-1', 'seal-2'])
  expect(picker.onOpenChange).not.toHaveBeenCalled()
  await userEvent.keyboard('{Escape}')
  expect(picker.onOpenChange).toHaveBeenCalledWith(false)
})

it('offers a key for the provider that one looks for, and says when there is nothing', async () => {
  const picker = await show()
  await userEvent.keyboard('nobody')
  await expect.element(page.getByText(translate('model.no_match'))).toBeVisible()
  await page
    .getByRole('button', { name: translate('ui.search.clear') })
    .last()
    .click()
  await expect.element(field()).toHaveFocus()
  // `wal` begins a word of a provider that lacks only its key, so `viewPicker` has it among the
  // offers and Enter hands `walrus` to `onConnect`.
  await userEvent.keyboard('wal{Enter}')
  expect(picker.onConnect.mock.calls).toEqual([['walrus']])
})

it('keeps what is hidden away until it is asked for', async () => {
  await show({ hiddenModels: new Set(['otter otter otter-2']), hiddenProviders: new Set(['seal seal']) })
  expect(rows()).toEqual(['otter-3'])
  // Two are hidden: one model and one provider. The provider counts once, although it has two
  // models.
  await place(translate('model.show_hidden', { n: 2 })).click()
  await expect.poll(rows).toEqual(['otter-3', 'otter-2', 'seal-1', 'seal-2'])
})

it('lists a model that isn’t ready without letting it be taken', async () => {
  const engine = createModelEngine()
  // Readiness alone isn't enough: the route says `ready`, and still the model has to count as one
  // that can't be taken.
  const route = {
    selection: { route_id: 'r', binding_id: 'b' },
    model: 'seal-1',
    evidence: 'absent',
    readiness: 'ready',
  }
  engine.models['seal'] = [model('seal-1', 'Seal 1', { route })]
  const inventory = { inventory_revision: '1', inventory_status: { state: 'fresh' }, discovery_supported: true }
  // Kept before it is replaced, or the new function would call itself without end.
  const answer = engine.answer
  engine.answer = (line, request) => {
    const told = answer(line, request)
    return line.includes('/seal/models?') ? { ...told!, body: { ...(told!.body as object), ...inventory } } : told
  }
  const picker = await show({}, engine)
  await userEvent.keyboard('seal 1{Enter}{Control>}d{/Control}')
  await expect.element(page.getByText(translate('model.not_ready'))).toBeVisible()
  expect([picker.onApply.mock.calls, picker.onSetDefault.mock.calls]).toEqual([[], []])
})

it('draws the many models of one provider as one gets to them', async () => {
  const engine = createModelEngine()
  // More than two steps of 60, so that the last step is a short one: 60, 120, 150.
  engine.models['seal'] = Array.from({ length: 150 }, (_, n) => model(`m-${n}`))
  await show({}, engine)
  await place(/^Seal/).click()
  await expect.poll(() => rows().length).toBe(60)
  for (const length of [120, 150]) {
    // Far beyond the end; the browser stops at the last row drawn so far, which is what asks for
    // more.
    one('[role=listbox]')!.scrollTop = 1e6
    await expect.poll(() => rows().length).toBe(length)
  }
})

it('says that lists are read anew, and when that failed', async () => {
  const picker = await show()
  await page.getByRole('button', { name: translate('model.refresh') }).click()
  // Nothing is said yet: a refresh was asked for, but `loading` is still false in the props and
  // nothing has failed.
  expect([picker.onRefresh.mock.calls.length, word()]).toEqual([1, ''])
  picker.change({ loading: true })
  expect(word()).toBe(translate('model.refreshing'))
  // `loading` is false again here, as `change` begins from the first props. While it was true, the
  // failure would be held back.
  picker.change({ failed: true })
  expect(word()).toBe(translate('model.refresh_failed'))
  picker.change({ catalog: null, current: null, loading: true })
  await expect.element(page.getByText(translate('model.refreshing')).last()).toBeInTheDocument()
})

// In order: a detail in brackets, one after a dash, neither of them, so the last two words count,
// and a name short enough to stay whole.
it.each([
  ['Northlight inference (EU)', 'Northlight · EU'],
  ['Northlight inference - own key', 'Northlight · own key'],
  ['Northlight inference for big teams', 'Northlight · big teams'],
  ['Northlight', 'Northlight'],
])('Beside a name that begins alike "%s" is "%s"', (name, expected) => {
  // The cast is enough because only `key` and `name` are read.
  const called = (key: string, name: string) => ({ key, name }) as CatalogProvider
  const own = called('a', name)
  // Both names begin with `northlight inf` once case is ignored, which makes them twins. Without
  // the other one, the next line expects the full name.
  expect(shortProviderLabel(own, [own, called('b', 'Northlight Inference gateway')])).toBe(expected)
  expect(shortProviderLabel(own, [own])).toBe(name)
})
