/*
 * Drives the settings window in a browser against a fake host and checks signing in, signing out
 * with unsent text, and the choice of what the agent may do in the cloud. Each test hands a state
 * and a few host functions to openSettingsWindow, presses buttons by their exact names, and then
 * compares what shows with what the fake collected. The table at the end calls problemMessage
 * directly, without a window.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { flushRecords, readRecord, writeRecord } from '#renderer/foundation/kept/records.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { problemMessage } from '#renderer/settings/general/cloudPosture.ts'
import { openSettingsWindow, shownRows } from '#renderer/settings/testing/settings.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const signedOut = hostState({}, null)
const says = (message: string) => ({ ...signedOut, account: { ...signedOut.account, message } })

test('somebody signs in here, hears why it failed, and nothing once they have given up', async () => {
  // Does nothing until signIn is called; the resolver of its promise then takes its place, so the
  // test itself decides when signing in ends and with which state.
  let end = (_: typeof signedOut) => {}
  const host: Partial<HostApi> = {
    signIn: () => new Promise((done) => (end = done)),
    // Cancelling also ends the pending signIn, and with a message, so the check for 'Given up'
    // below proves that useSignIn drops it.
    cancelSignIn: async () => end(says('Given up')),
  }
  openSettingsWindow({ at: '/account', state: signedOut, host })
  await button('Sign in').click()
  await expect.element(page.getByText('Finish signing in in your browser.')).toBeVisible()
  end(says('The browser could not be opened.'))
  await expect.element(page.getByText('The browser could not be opened.').first()).toBeVisible()
  await button('Sign in').click()
  await button('Cancel').click()
  // Waiting for Cancel to go comes first: before that signIn may not have ended, and the missing
  // text would prove nothing.
  await expect.element(button('Cancel')).not.toBeInTheDocument()
  expect(document.body.textContent).not.toContain('Given up')
  expect(shownRows()).toEqual(['sign_in', 'cloud_environments'])
})

test('whoever leaves with words that aren’t sent is asked about them first', async () => {
  const words = 'draft:["ada","one"]'
  const left: string[] = []
  const state = hostState({}, 'ada')
  const host: Partial<HostApi> = {
    state: async () => state,
    async signOut() {
      // The mark is read at the moment the host is asked to sign out, so this also checks that the
      // answer was recorded before the call.
      left.push((await readRecord('words-go:["ada"]')) ? 'let them go' : 'kept them')
      return signedOut
    },
  }
  openSettingsWindow({ at: '/account', state, host })
  await writeRecord(words, { text: 'unsent', items: [] })
  await button('Sign out').click()
  await page
    .getByRole('dialog', { name: 'Keep what you haven’t sent?' })
    .getByRole('button', { name: 'Cancel' })
    .click()
  // Cancel in the dialog must not reach the host at all.
  expect(left).toEqual([])
  for (const answer of ['Keep and sign out', 'Delete and sign out']) {
    await button('Sign out').click()
    await button(answer).click()
  }
  // Without the draft nobody is asked: one click signs out, and the mark to let words go is there
  // all the same.
  await writeRecord(words, null)
  await flushRecords()
  await button('Sign out').click()
  await expect.poll(() => left).toEqual(['kept them', 'let them go', 'let them go'])
})

test('what the agent may do in the cloud is the account’s, and everything only after a question', async () => {
  const profiles = [
    { id: 'careful', permissionPosture: 'ask' },
    { id: 'own', label: 'Our rules', permissionPosture: 'own' },
    { id: 'all', permissionPosture: 'full_access' },
    { label: 'Without an id' },
  ]
  const sent: unknown[] = []
  // The first answer is a refusal, which is why the row begins with Try again.
  let next: RequestResult = refusal(503)
  const { world } = openSettingsWindow({ at: '/general', state: hostState({}, 'ada') })
  const { answer } = world
  // Policy requests, reads and changes alike, get whatever `next` holds at the time; all others go
  // on to the former answer. Only the settings of a PATCH are collected.
  world.answer = (line, request) => {
    if (!line.includes('/api/policy-settings')) return answer(line, request)
    if (request.method === 'PATCH') sent.push((request.body as { settings: object }).settings)
    return next
  }
  const settings = (profile: string) => ok({ policySettings: { account: { profile } }, profiles })
  await expect.element(button('Try again')).toBeEnabled()
  next = settings('careful')
  await button('Try again').click()
  const choice = page.getByRole('combobox', { name: 'In the cloud' })
  const choose = async (name: string) => {
    await choice.click()
    await page.getByRole('option', { name }).click()
  }
  await expect.element(choice).toHaveTextContent('Ask first')
  await choose('Full access')
  await button('Cancel').click()
  expect(sent).toEqual([])
  // A refused change leaves the choice at 'Ask first', and the line break in the message is shown
  // as a space.
  next = { status: 409, body: { error: { message: 'Your organization\nsets this.' } } }
  await choose('Our rules')
  await expect.element(page.getByText('Your organization sets this.')).toBeVisible()
  await expect.element(choice).toHaveTextContent('Ask first')
  next = settings('all')
  await choose('Full access')
  await button('Turn on').click()
  await expect.element(choice).toHaveTextContent('Full access')
  // 'own' is here although it was refused, since it was sent; 'all' was sent once, after Turn on,
  // and not when the question was cancelled.
  expect(sent).toEqual([{ profile: 'own' }, { profile: 'all' }])
})

// A control character becomes a space beside the one already there, hence two in 'Not  now'. An
// empty message gives way to the error's, 300 characters are cut to 240, a token is blanked out,
// and a body without words gives null.
test.each([
  [{ message: ' Not\u0007 now ' }, 'Not  now'],
  [{ message: '', error: { message: 'Closed' } }, 'Closed'],
  [{ error: 'x'.repeat(300) }, 'x'.repeat(240)],
  [{ message: `Bad ghp_${'a1B2'.repeat(9)}` }, 'Bad [redacted]'],
  [{ error: { code: 'a' } }, null],
  ['text', null],
])('of %j a person reads %j', (body, words) => {
  expect(problemMessage(body)).toBe(words)
})
