/*
 * Tests the retry offer at two levels. The table calls pickRetryModels directly with ten small
 * models and compares the order of their keys. The browser test renders the menu in a world with a
 * fake engine, picks a model, then opens the menu again and follows the way to connecting another.
 */
import { expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { createModelEngine } from '#renderer/composer/models/testing/engine.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { useConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { StyledToolbar } from '#renderer/kit/button/StyledToolbar.tsx'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { useOpened } from '#renderer/transcript/list/testing/useOpened.ts'
import { pickRetryModels } from './pickRetryModels.ts'
import { RetryWithModelMenu } from './RetryWithModelMenu.tsx'

const providers = ['otter', 'seal'].map((key) => ({ key }) as CatalogModel['provider'])
/**
 * Ids repeat across the providers but keys don't: id "1" belongs to both otter1 and seal1. The
 * last two rows of the table need this to tell a match by id from one by id and provider.
 */
const models = [0, 1].flatMap((at) =>
  [1, 2, 3, 4, 5].map(
    (id) => ({ id: `${id}`, key: `${providers[at]!.key}${id}`, provider: providers[at] }) as CatalogModel,
  ),
)

// In the first row each provider gives two, the rest follow in catalog order, and the cut at eight
// drops seal4 and seal5. In the second, "gone" matches no model and vanishes, and seal5, both
// pinned and recent, appears once.
test.each([
  [{}, 'otter1 otter2 seal1 seal2 otter3 otter4 otter5 seal3'],
  [
    { pinnedOrder: ['seal5', 'gone'], recents: ['otter4', 'seal5'] },
    'seal5 otter4 otter1 otter2 seal1 seal2 otter3 otter5',
  ],
  [
    { pinnedOrder: ['seal1'], hidden: ['seal1', 'seal2', 'otter3', 'otter4'] },
    'otter1 otter2 seal3 seal4 otter5 seal5',
  ],
  [{ current: { model: '1', provider: 'otter' } }, 'otter2 seal1 seal2 otter3 otter4 otter5 seal3 seal4'],
  [{ current: { model: '1', provider: null } }, 'otter2 seal2 otter3 otter4 otter5 seal3 seal4 seal5'],
])('offers for %j: %s', (wishes, offered) => {
  // The cast treats every wish as a list of words, which current isn't; hence its second cast
  // below.
  const { pinnedOrder = [], recents = [], hidden = [], current } = wishes as Record<string, string[]>
  const preferences = {
    ...{ pinnedOrder, pinned: new Set(pinnedOrder) },
    ...{ hiddenModels: new Set(hidden), hiddenProviders: new Set<string>() },
  }
  const none = { model: null, provider: null }
  const found = pickRetryModels(
    { models, providers },
    preferences,
    recents,
    (current as unknown as typeof none) ?? none,
  )
  expect(found.map(({ key }) => key).join(' ')).toBe(offered)
})

const onSelect = vi.fn()

/**
 * Prints the thread of the connect request after the menu, so that the test can read it from the
 * toolbar's text.
 */
function Reply() {
  useOpened('a')
  return (
    <StyledToolbar>
      <RetryWithModelMenu model="otter-2" onSelect={onSelect} />
      {useConnectRequest()?.threadId}
    </StyledToolbar>
  )
}

test('another model can answer, or one that has yet to be connected', async () => {
  const world = createWorld()
  // With this provider and the model "otter-2" from Reply, Otter 2 is the current model, which the
  // menu must leave out.
  world.thread('a', { model_provider: 'otter' })
  world.answer = createModelEngine().answer
  showInWindow(<Reply />, { world })
  await expect.poll(() => world.settle().then(() => world.line('a'))).toBeDefined()
  const opener = page.getByRole('button', { name: 'Retry with another model' })
  await opener.click()
  await page.getByRole('menuitem', { name: /^Seal 2/ }).click()
  // Expects exactly one call, but compares just the id of the model passed.
  expect(onSelect.mock.calls).toMatchObject([[{ id: 'seal-2' }]])

  await opener.click()
  await expect.element(page.getByRole('menuitem', { name: /^Otter 3/ })).toBeVisible()
  expect(page.getByRole('menuitem', { name: /^Otter 2/ }).query()).toBeNull()
  await page.getByRole('menuitem', { name: 'Connect another model' }).click()
  // The text ends in "a" once the request carries this conversation's id.
  await expect.element(page.getByRole('toolbar')).toHaveTextContent(/a$/)
})
