/*
 * Lets a page call the handlers for signing in, for a person's data and account, and for computer
 * use, and compares the answers with what happened outside. `world.sent` holds the requests to the
 * platform, `world.asked` the calls to services, and `dialogs` the questions to the person.
 * Refusals are mostly tried first, while these lists are empty, so that anything they let through
 * would show.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { HostState } from '#core/records/hostState.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { createWorld, json } from './testing/world.ts'

async function start() {
  const world = createWorld()
  world.bind()
  const window = await world.openWindow()
  const page = world.pageOf(window)
  const { dialogs } = world.shell.seen
  return { world, window, page, dialogs, person: world.shell.person }
}

test('signing in ends what others followed, and a page learns why it could not begin', async () => {
  const { world, page } = await start()
  const signIn = async () => ((await page.invoke('vl:sign-in', {})) as HostState).account.message
  expect(await signIn()).toBeUndefined()
  world.signInResult = 'unavailable'
  expect(await signIn()).toMatch(/^Couldn’t start signing in/)
  await page.invoke('vl:sign-in-cancel')
  // The sign-ins before may have left calls too, so the last two count: first the attempt is given
  // up, then the state is broadcast.
  expect(world.asked.slice(-2)).toEqual([['abandonSignIn'], ['broadcastHostState']])
  expect(await page.invoke('vl:sign-out')).toMatchObject({ account: { signedIn: false } })
})

/**
 * `b` stands before `a`, and `note` is an extra: the saved text is compared exactly, so order and
 * extras must survive.
 */
const exported = (id: string) => ({
  export: {
    sections: { b: 1, a: [] },
    manifest: { format: 'ridavuz.user-data-export', version: 1, note: 'kept' },
    profile: { id, email: 'ada@example.org' },
    exportedAt: '2026-03-04T05:06:07+02:00',
  },
})

test('a person saves all that the platform knows of them, and nothing of anybody else', async () => {
  const { world, page, dialogs, person } = await start()
  const path = join(temporaryFolder(), 'data.json')
  const save = (id = 'person-1') => page.invoke('vl:export-account-data', id)
  expect(await save('person-2')).toBe('failed')
  expect(world.sent).toEqual([])
  // Somebody else's export, one without a profile, and the right one with status 500: each fails
  // before a dialog opens.
  for (const answer of [json(exported('person-2')), json({ export: {} }), json(exported('person-1'), 500)]) {
    world.answers = () => answer
    expect(await save()).toBe('failed')
  }
  expect(dialogs).toEqual([])

  world.answers = () => json(exported('person-1'))
  // Two answers are prepared: the first dialog is dismissed, the second gives the path.
  person.willAnswer(null, path)
  expect(await save()).toBe('cancelled')
  expect(await save()).toBe('saved')
  expect(dialogs[0]!.options).toEqual({
    name: 'ridavuz-data-2026-03-04.json',
    kinds: [{ name: 'JSON', extensions: ['json'] }],
  })
  expect(readFileSync(path, 'utf8')).toBe(`${JSON.stringify(exported('person-1').export, null, 2)}\n`)
  expect(statSync(path).mode & 0o777).toBe(0o600)

  // Somebody else signs in while the dialog is open.
  const late = save()
  // The dialog must be open before the person changes; otherwise the call could fail at its first
  // check, and the one after the dialog would go untested.
  await world.shell.clock.advance(0)
  world.person = 'person-2'
  await dialogs.at(-1)!.answer(path)
  expect(await late).toBe('failed')
})

test('an account is deleted only after a question, and kept without one', async () => {
  const { world, page, dialogs, person } = await start()
  const change = (action: string, id = 'person-1') => page.invoke('vl:change-account-deletion', id, action)
  expect(await change('schedule', 'person-2')).toEqual({ status: 401, body: null })
  person.willAnswer('Cancel', 'Schedule account deletion')
  expect(await change('schedule')).toBeNull()
  expect(world.sent).toEqual([])
  expect(dialogs[0]!.options).toMatchObject({ message: 'Delete the account for Ada?', default: 0, cancel: 0 })

  world.answers = () => json({ deletion: {} })
  expect(await change('schedule')).toEqual({ status: 200, body: { deletion: {} } })
  await change('cancel')
  // Both come from 'schedule'; 'cancel' asked nothing.
  expect(dialogs).toHaveLength(2)
  expect(world.sent.map(({ method, url, body }) => [method, url, body])).toEqual([
    ['POST', 'https://platform.test/api/data/delete-account', { reason: 'user_requested', gracePeriodDays: 30 }],
    ['DELETE', 'https://platform.test/api/data/delete-account', undefined],
  ])

  // When nobody is known the answer is 503, not the 401 that a wrong id got above.
  world.person = undefined
  expect(await change('cancel')).toMatchObject({ status: 503 })
})

test('an agent gets this computer only from a person who asks for it in the window in front', async () => {
  const { world, window, page, dialogs, person } = await start()
  const enable = () => page.invoke('vl:computer-use-set-enabled', true)
  const why = async (asked: Promise<unknown>) => ((await asked) as { error: string | null }).error

  await person.focuses(null)
  const behind = why(enable())
  // The gate waits 2000 ms for focus, so the call is awaited after the clock has moved; awaiting
  // it before would hang.
  await world.shell.clock.advance(2000)
  expect(await behind).toBe('Focus the window first.')
  // The click that brings it forward can be heard of before that.
  const first = why(enable())
  // Focus that comes within the wait passes the first check, and the missing gesture is what
  // refuses now.
  await person.focuses(window.window)
  expect(await first).toBe('User gesture required.')
  // The update is looked at before the gesture, so it is named although nobody pressed anything.
  world.update = 'waiting'
  expect(await why(enable())).toBe('An app update is holding work.')
  world.update = 'idle'
  for (const asked of [enable(), page.invoke('vl:computer-use-control', 'resume')]) {
    expect(await why(asked)).toBe('User gesture required.')
  }
  expect(await why(page.invoke('vl:computer-use-open-permission', 'accessibility'))).toBe('User gesture required.')
  expect([dialogs, world.asked]).toEqual([[], []])

  page.pressed()
  // A person who says no is no error: the answer is null, and the service isn't called.
  person.willAnswer('Cancel', 'Enable Computer Use')
  expect(await why(enable())).toBeNull()
  expect(world.asked).toEqual([])
  await enable()
  expect(world.asked).toEqual([['setComputerUseEnabled', true]])

  world.computerUse.pendingConsent = { id: 'c1', expiresAt: 0, headline: '', reason: 'To test', lines: ['', 'Editor'] }
  await page.invoke('vl:computer-use-consent', 'c0', true)
  await page.invoke('vl:computer-use-consent', 'c1', true)
  // Two for enabling; the consents opened none, and 'c0', which isn't the pending one, is passed
  // over.
  expect(dialogs).toHaveLength(2)

  // To stop it, nobody has to prove anything.
  await person.focuses(null)
  await page.invoke('vl:computer-use-control', 'stop')
  await page.invoke('vl:computer-use-set-enabled', false)
  await page.invoke('vl:computer-use-consent', 'c1', false)
  expect(world.asked.slice(1)).toEqual([
    ['respondComputerUseConsent', 'c1', true],
    ['controlComputerUse', 'stop'],
    ['setComputerUseEnabled', false],
    ['respondComputerUseConsent', 'c1', false],
  ])
})
