/*
 * Types slash commands into a real composer in the browser, with a fake host behind it, and checks
 * what the menu lists, what is sent and what is left in the field. Each test starts from
 * `showMenu`, which answers the request for the command list and types the slash, so what a test
 * types next continues that slash. Tests that fill a slot do it before `showMenu`, so that the
 * menu is built with it. The last cases call `namesRepositories` directly, without a page.
 */
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { RequestResult } from '#core/records/requests.ts'
import { all, later, one, showComposer } from '#renderer/composer/box/testing/composer.tsx'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { namesRepositories } from './run.ts'
import { listSkills } from './slots.ts'

/**
 * Spread after a name, it makes a command of the person that is sent as a message.
 */
const prompt = { kind: 'user', binding: 'prompt', runtime_expands: true, composer_wants_trailing_space: true }
/**
 * Entries without a kind count as built in. The others each take another path: `secret` is hidden
 * and gets no row, `deploy` needs a conversation, `explain` can be sent, and `old` is left to the
 * terminal because the Engine doesn't expand it.
 */
const commands = [
  { name: 'new', aliases: ['clear'] },
  { name: 'rename' },
  { name: 'exit' },
  { name: 'share' },
  { name: 'secret', ...prompt, hidden: true },
  { name: 'deploy', kind: 'extension', registration_id: 'r1', summary: 'Ship it', plugin_id: 'hub/ship-tools' },
  { name: 'explain', ...prompt, show_in_empty_discovery: true, workspace_sourced: true },
  { name: 'old', ...prompt, runtime_expands: false },
]

/**
 * In the order of the page, so it checks ranking as well. A skill's row is told apart by its own
 * data attribute, which holds the skill's full name.
 */
const listed = () => all('[data-slash-menu] [role=option]').map(({ dataset }) => dataset.slash ?? dataset.slashSkill)
const toasted = (text: string) => expect.element(page.getByText(text).first()).toBeInTheDocument()

/** With the list loaded and a slash typed. */
async function showMenu({
  inConversation = false,
  answer = ok({ commands }),
}: {
  inConversation?: boolean
  answer?: RequestResult | Promise<RequestResult>
} = {}) {
  const world = createWorld()
  const id = crypto.randomUUID()
  world.thread(id, { workspace: '/work' })
  // Set before the composer is shown, because the list is asked for soon after. The two lines of
  // the reply to a command let a test see that the first is told.
  world.answer = (line) => {
    if (line.startsWith('GET /v1/commands')) return answer
    return line.endsWith(`${id}/commands`) ? ok({ text: 'Deployed\nto three hosts' }) : undefined
  }
  const composer = showComposer(inConversation ? { conversationId: id } : {}, { world })
  await (inConversation ? composer.open(id) : world.settle())
  await composer.type('/')
  // Exactly one request for the list. Its answer may still be pending when this returns, if the
  // test passed a promise.
  await expect.poll(() => world.fake.asked('/v1/commands').length).toBe(1)
  await world.settle()
  return composer
}

it('lists what can be found without typing, and ranks the rest by name', async () => {
  const { type, field } = await showMenu()
  // `exit` and `old` have rows too, but only a row marked `discover` shows before a letter is
  // typed.
  expect(listed().slice(0, 3)).toEqual(['new', 'deploy', 'explain'])
  expect(one('[data-slash=deploy]')?.textContent).toBe(
    `Ship it · From Ship tools · ${translate('slash.no_conversation')}/deploy`,
  )
  await type('ex')
  // Both score 3 for "ex", 2 for the beginning and 1 for containing it. `exit` has a reason not to
  // run, so it comes second, although it is first by the alphabet.
  expect(listed().slice(0, 2)).toEqual(['explain', 'exit'])
  await type('{Tab}')
  // `explain` wants a space after it, and with that space the menu is closed.
  expect([field().value, listed()]).toEqual(['/explain ', []])
})

// A null reason means that the line goes out as a message. "/etc/hosts" does because its second
// slash makes it a path, while "/tmp" is read as an unknown command. `rename` and `deploy` are
// refused here because no conversation is open.
it.each([
  ['explain the loop', null],
  ['etc/hosts is broken', null],
  ['tmp is full', translate('slash.unknown', { name: 'tmp' })],
  ['secret', translate('slash.unknown', { name: 'secret' })],
  ['exit', translate('slash.terminal_toast', { name: 'exit' })],
  ['old way', translate('slash.terminal_toast', { name: 'old' })],
  ['rename it', translate('slash.later_toast', { name: 'rename' })],
  ['deploy', translate('slash.no_conversation')],
])('/%s is sent, or refused with its reason, by key and by button', async (line, reason) => {
  const { type, send, rest, field } = await showMenu()
  await type(`${line}{Enter}`)
  await rest()
  if (reason === null) return expect(send.mock.calls.map(([text]) => text)).toEqual([`/${line}`])
  await toasted(reason)
  // The refused line is still in the field, so the button tries the very same words.
  one('[data-send]')!.click()
  await rest()
  expect([field().value, send.mock.calls.length]).toEqual([`/${line}`, 0])
})

it('runs the command of an extension in the folder of the conversation', async () => {
  const { type, world, field } = await showMenu({ inConversation: true })
  await type('deploy to prod{Enter}')
  await toasted('Deployed')
  const { body, operationKey } = world.fake.sent.find(
    ({ method, path }) => method === 'POST' && path.endsWith('/commands'),
  )!
  const expected = { name: 'deploy', args: 'to prod', registration_id: 'r1', expected_workspace: '/work' }
  // The operation key is new on each run, so the body is compared with the key that its own
  // request carried.
  expect([body, field().value]).toEqual([{ ...expected, operation_key: operationKey }, ''])
})

// Until the list has come, nobody can tell whether "/explain" is a command, so the line stays in
// the field and goes out by itself afterwards.
it('waits with a command that is finished before the list of them has come', async () => {
  const list = later<RequestResult>()
  const { type, world, send, field } = await showMenu({ answer: list.promise })
  await type('explain the loop{Enter}')
  await world.settle()
  expect([field().value, send.mock.calls.length]).toEqual(['/explain the loop', 0])
  list.give(ok({ commands }))
  await expect.poll(() => send.mock.calls.map(([text]) => text)).toEqual(['/explain the loop'])
})

it('runs an action with what follows its name, also without a list from the Engine', async () => {
  const { type, world, field } = await showMenu({ inConversation: true, answer: refusal(404) })
  await type('rename Better title{Enter}')
  await expect.poll(() => world.fake.asked('PATCH')[0]?.body).toMatchObject({ title: 'Better title' })
  expect(field().value).toBe('')
  // Many actions make nothing of the words: they must not be lost.
  await type('{Control>}z{/Control}')
  expect(field().value).toBe('/rename Better title')
})

it('says what pinning would do to this conversation now', async () => {
  const { type, world, field } = await showMenu({ inConversation: true, answer: refusal(404) })
  const pin = () => one('[data-slash=pin] bdi')?.textContent
  await type('pin')
  expect(pin()).toBe(translate('actions.pin_conversation'))
  // Enter runs the action and empties the field, so the slash has to be typed again to see the
  // row's new title.
  await type('{Enter}/pin')
  await world.settle()
  expect([field().value, pin()]).toEqual(['/pin', translate('actions.unpin')])
})

it('makes a request for an automation of the words after its chip, until the chip is taken away', async () => {
  // Without something in this slot, `slashRows` adds no automation row.
  fill(RoutinesSlot, () => null)
  const { type, field, send, rest } = await showMenu()
  // The first Enter turns the command into a chip and keeps the words after it; the second sends
  // them.
  await type('automation every Monday{Enter}{Enter}')
  await rest()
  expect(send.mock.calls[0]?.[0]).toBe(`${translate('composer.automation_prompt')}\n\nevery Monday`)
  expect(one('[data-composer-command]')).toBeNull()
  // The automation row is put before the others, so Enter on a bare slash picks it.
  await type('/{Enter}')
  expect(one('[data-composer-command]')).not.toBeNull()
  // Backspace at the very start takes the chip away and leaves its request as plain words in the
  // field.
  await type('daily{Home}{Backspace}')
  expect([one('[data-composer-command]'), field().value]).toEqual([null, 'Set up an automation: daily'])
})

it('closes with Escape until the next letter, and never sends a bare slash', async () => {
  const { type, draft, field } = await showMenu()
  // Escape closes the menu, so this Enter reaches the composer itself, which must keep the slash
  // and send nothing.
  await type('{Escape}{Enter}')
  expect([listed(), field().value, draft.getState().retryDraft]).toEqual([[], '/', null])
  await type('n')
  expect(listed()[0]).toBe('new')
})

it('offers a skill behind the command of its name', async () => {
  const skill = { label: 'Explain', enabled: true, invocation: 'model+user', group: 'project', plugin: null } as const
  // Both skills match the command `explain`, since what stands before the colon is dropped and
  // case is ignored. The disabled one must not be listed.
  fill(listSkills, async () => ({
    rows: [
      { ...skill, name: 'kit:Explain' },
      { ...skill, name: 'explain', enabled: false },
    ],
  }))
  const { type, field } = await showMenu()
  await type('expl')
  expect(listed()).toEqual(['explain', 'kit:Explain'])
  await userEvent.click(one('[data-slash-skill]')!)
  // Choosing the skill writes a request in words, not "/explain", which would run the command.
  expect(field().value).toBe(translate('composer.use_skill', { name: 'Explain' }))
})

// A repository's name may begin with a dot, but its owner can't begin with a hyphen. One word that
// doesn't fit spoils the whole line, and a branch doesn't make the same repository a different
// one.
it.each([
  ['a/b c/.d@main', true],
  ['', false],
  ['a/b A/B@main', false],
  ['a/b c', false],
  ['-a/b', false],
])('knows whether %j names repositories', (args, does) => {
  expect(namesRepositories(args)).toBe(does)
})
