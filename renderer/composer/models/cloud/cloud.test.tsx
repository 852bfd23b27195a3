/*
 * Follows a key from the question whom a route means, through the dialog, to the answer that the
 * caller of `ensureModelKey` gets, and checks separately how routes are remembered. The dialog
 * runs in a real page against made-up commands that note each key sent. Its steps build on each
 * other: the outcomes are used up in order, and the unconfirmed one must come last because it
 * stops further asking.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { draftScope } from '#renderer/foundation/kept/drafts.ts'
import type { CloudProviders, KeyOutcome } from '#renderer/foundation/thread/commandTypes.ts'
import { showInWindow } from '#renderer/shell/testing/window.tsx'
import { CloudKeyHost } from './CloudKeyHost.tsx'
import { ensureModelKey, providerFor } from './keyAsk.ts'
import { rememberRoute, routeOf } from './routes.ts'

const provider = (id: string, credentialState: string, routeId: string | null = null) => ({
  ...{ id, routeId, name: id, credentialState },
})
/**
 * 'house' is the current one and needs no key, the other two lack theirs, and 'custom' can only be
 * told by its route id.
 */
const known: CloudProviders = {
  current: 'house',
  providers: [provider('house', 'no_auth'), provider('harbour', 'missing'), provider('custom', 'missing', 'cellar')],
}

test('a model is asked of whom its route names, and of nobody else', () => {
  const named = (route: object) => providerFor(known, route)?.id
  expect(named({})).toBe('house')
  expect(named({ model_provider: 'harbour' })).toBe('harbour')
  expect(named({ model_provider: 'custom', model_provider_id: 'cellar' })).toBe('custom')
  expect(named({ model_provider: 'custom' })).toBeUndefined()
  // The provider exists, but a route id that doesn't fit rules it out: there is no falling back to
  // the name alone.
  expect(named({ model_provider: 'house', model_provider_id: 'gone' })).toBeUndefined()
})

test('a missing key is asked for until the computer has it, and never a second time while nobody knows', async () => {
  showInWindow(<CloudKeyHost />)
  const keys: string[] = []
  const outcomes: KeyOutcome[] = ['rejected', 'saved', 'unconfirmed']
  const commands = {
    cloudProviders: async () => known,
    async setKey(id: string, key: string) {
      // Noted before the outcome is given, so refused and unconfirmed keys are in the list too.
      keys.push(`${id} ${key}`)
      return outcomes.shift()!
    },
  }
  const ask = () => ensureModelKey(commands, { model_provider: 'harbour' })
  const field = page.getByLabelText('API key')
  // An empty route means 'house', so this is ready without a dialog.
  expect(await ensureModelKey(commands, {})).toBe('ready')

  const left = ask()
  await expect.element(field).toHaveFocus()
  // While one wish is open, a second fails at once and leaves the first as it was.
  expect(await ask()).toBe('failed')
  await userEvent.keyboard('{Escape}')
  expect(await left).toBe('cancelled')

  const given = ask()
  await field.fill('wrong')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByText('This key wasn’t accepted')).toBeVisible()
  await expect.element(field).toHaveValue('')
  // The spaces are there to be trimmed: the list at the end has 'harbour right'.
  await field.fill(' right ')
  await userEvent.keyboard('{Enter}')
  expect(await given).toBe('ready')

  // `known` never changes and still says 'missing', so the dialog comes again even after a saved
  // key.
  const unknown = ask()
  await field.fill('lost')
  await userEvent.keyboard('{Enter}')
  await expect.element(field).toBeDisabled()
  await page.getByRole('button', { name: 'Cancel' }).click()
  expect(await unknown).toBe('unconfirmed')
  // Answered without a dialog, and the list of keys below has no fourth entry.
  expect(await ask()).toBe('unconfirmed')
  expect(keys).toEqual(['harbour wrong', 'harbour right', 'harbour lost'])
})

test('a session keeps its model, and a new one begins with what this person chose last', () => {
  const [ada, bo] = ['ada', 'bo'].map((person) => (session: string) => draftScope(person, session)) as [
    (session: string) => string,
    (session: string) => string,
  ]
  const route = (model: string) => ({ model, model_provider: 'house' })
  rememberRoute(ada('t1'), route('small'))
  rememberRoute(ada('t2'), route('large'))
  // 'new:home' has no route of its own and gets 'large', the last one Ada chose. 't3' is not a new
  // session, and Bo has chosen nothing, so both stay undefined.
  expect(
    [ada('t1'), ada('t2'), ada('new:home'), ada('t3'), bo('new:home')].map((scope) => routeOf(scope)?.model),
  ).toEqual(['small', 'large', 'large', undefined, undefined])
  // A choice for the new session must not reach back into one that already has its model.
  rememberRoute(ada('new:home'), route('small'))
  expect(routeOf(ada('t2'))).toEqual(route('large'))
})
