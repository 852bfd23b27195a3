/*
 * Drives a whole composer in a real browser: keys are typed, files pasted and buttons pressed, and
 * then the field, the notice, the draft store and the calls to `send` are compared. `showComposer`
 * gives the handles for that, and `redraw` changes the props as if the view had moved on. Where
 * order matters, `later` makes a promise that the test answers by hand, so that something can
 * happen between the leaving of a message and its result. Drafts, prompts and the current model
 * live outside the component, so tests use random keys or put back what they have set.
 */
import { Profiler } from 'react'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { ComposerResult } from '#renderer/foundation/kept/draft.ts'
import { composerStore, draftScope, flushDraft } from '#renderer/foundation/kept/drafts.ts'
import { firstTurn } from '#renderer/foundation/kept/handOver.ts'
import { enqueue, queueStore } from '#renderer/foundation/kept/queues.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { setCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { fill } from '#renderer/foundation/slots.ts'
import { createWorld, hostState, message } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { RoutinesSlot } from '#renderer/shell/slots.ts'
import { setMidTurnEnter, setSendKey } from './preferences.ts'
import { readRecentPrompts, rememberRecentPrompt } from './recentPrompts.ts'
import { stashWithAttachments } from './slots.ts'
import { later, one, picture, problemText, showComposer } from './testing/composer.tsx'

// With it, messages can ask for automations.
fill(RoutinesSlot, () => null)

const ok: ComposerResult = { kind: 'ok' }
/**
 * Has no `retry`: the words come back with the message, and the next Enter is a new send.
 */
const refused = { kind: 'error', message: 'Refused' } as const
/**
 * A folder of its own for each call, so that prompts remembered by another test can't turn up.
 */
const inOwnFolder = (person: string | null = null) => hostState({ workspace: `/${crypto.randomUUID()}` }, person)

describe('sending', () => {
  it('has the words and their key on the disk before they leave, and empties both afterwards', async () => {
    const { type, send, field, scope, rest } = showComposer()
    let kept: unknown
    // The record is read from within the send. Had the draft been written only afterwards, `kept`
    // would lack the words or the key.
    send.mockImplementation(async () => {
      kept = await readRecord(`draft:${scope}`)
      return ok
    })
    // Spaces stand at both ends on purpose: the message goes out trimmed as 'one\ntwo', while the
    // disk keeps '  one\ntwo ' just as it was typed.
    await type('  one{Shift>}{Enter}{/Shift}two {Enter}')
    await rest()
    const [text, images, draft] = send.mock.calls[0]!
    expect([text, images]).toEqual(['one\ntwo', []])
    expect(kept).toMatchObject({ text: '  one\ntwo ', operationKey: draft.operationKey })
    expect(field().value).toBe('')
    await expect.poll(() => readRecord(`draft:${scope}`)).toBeUndefined()
  })

  it('keeps the key for the same words, and takes a new one for others', async () => {
    const { type, send, rest, field } = showComposer()
    // A send that throws carries no message of its own, so the general 'not sent' sentence has to
    // appear.
    send.mockRejectedValue(new Error('gone'))
    // The words come back after each failure, so the three sends carry 'hi', 'hi' and 'hi!'. The
    // first two must share a key, by which a repeated send can be recognised; the third is another
    // message.
    for (const keys of ['hi{Enter}', '{Enter}', '!{Enter}']) {
      await type(keys)
      await rest()
    }
    const [first, second, third] = send.mock.calls.map(([, , { operationKey }]) => operationKey)
    expect(second).toBe(first)
    expect(third).not.toBe(first)
    expect([field().value, problemText()]).toEqual(['hi!', translate('outcome.not_sent')])
  })

  it('runs the retry of a failure by its button and by the send key', async () => {
    const { type, send, rest, field } = showComposer()
    // The running call is already counted. The first one sees 1 and fails again, the second sees 2
    // and succeeds.
    const retry = vi.fn(async (): Promise<ComposerResult> => (retry.mock.calls.length < 2 ? failure : ok))
    const failure: ComposerResult = { kind: 'error', message: 'No answer', retry }
    send.mockReturnValue(failure)
    await type('hi{Enter}')
    await page.getByRole('button', { name: 'Try again' }).click()
    await rest()
    await type('{Enter}')
    await rest()
    // Both further attempts went through `retry`, so `send` itself was called just once.
    expect([send.mock.calls.length, retry.mock.calls.length, field().value, problemText()]).toEqual([1, 2, '', null])
  })

  it.each([
    [ok, '> quoted', null],
    [refused, 'hi\n> quoted', 'Refused'],
  ])('sends once, and keeps only what is unsaid: %j', async (result, left, problem) => {
    const { type, send, rest, field, handle } = showComposer()
    const answer = later<ComposerResult>()
    send.mockReturnValue(answer.promise)
    // The second Enter comes while 'hi' is on its way and nothing has been written since, so it
    // has nothing to send.
    await type('hi{Enter}{Enter}')
    await expect.poll(() => send.mock.calls.length).toBe(1)
    // Text put in during the wait belongs to the next message. After a success it is all that
    // remains; after a refusal 'hi' is put back before it.
    handle().insert('> quoted')
    answer.give(result)
    await rest()
    expect([field().value, problemText(), send.mock.calls.length]).toEqual([left, problem, 1])
  })

  it.each([
    [ok, 'one\ntwo\nthree!', null],
    [refused, 'hi\none\ntwo\nthree!', 'Refused'],
  ])('leaves the field to the next message, which is on the disk too: %j', async (result, text, problem) => {
    const { type, send, field, scope, rest } = showComposer()
    const answer = later<ComposerResult>()
    send.mockReturnValue(answer.promise)
    await type('hi{Enter}')
    // The message on its way has moved to the placeholder: still to be seen, while the field
    // itself is empty.
    expect([field().value, field().placeholder]).toEqual(['', 'hi'])
    // The plain Enter after 'one' can't send yet and leaves a line break. Typing on takes back the
    // wish to send, so all three lines stay one unsent draft.
    await type('one{Enter}two{Shift>}{Enter}{/Shift}three')
    expect(field().value).toBe('one\ntwo\nthree')
    await flushDraft(scope)
    // Both messages are in one record. Closing the window now would lose neither the one on its
    // way nor the one being written.
    expect(await readRecord(`draft:${scope}`)).toMatchObject({ text: 'hi', next: { text: 'one\ntwo\nthree' } })
    answer.give(result)
    await rest()
    // Typed after the answer to show that the caret is still at the end, also when 'hi' was put in
    // front.
    await type('!')
    expect([field().value, problemText()]).toEqual([text, problem])
  })

  it.each([
    [ok, ['hi', 'one'], ''],
    [refused, ['hi'], 'hi\none\n'],
  ])('lets a message that is finished meanwhile follow the first: %j', async (result, sent, left) => {
    const { type, send, field, rest } = showComposer()
    const answer = later<ComposerResult>()
    send.mockReturnValueOnce(answer.promise)
    // Here the Enter after 'one' is the last key, so that message stands finished and follows by
    // itself. If the first is refused it must not overtake, and both come back as 'hi\none\n'.
    await type('hi{Enter}one{Enter}')
    // Whoever does something else meanwhile goes on with that.
    const elsewhere = document.body.appendChild(document.createElement('button'))
    onTestFinished(() => elsewhere.remove())
    // The focus is away from the field when the answer comes, and has to stay there.
    elsewhere.focus()
    answer.give(result)
    await expect.poll(() => send.mock.calls.map(([text]) => text)).toEqual(sent)
    await rest()
    expect([field().value, document.activeElement]).toEqual([left, elsewhere])
  })

  it.each([
    ['is still on its way here', 'hi{Enter}', ['hi'], ''],
    ['and the person writes on', 'hi{Enter}you', [], 'hi\nyou'],
  ])('sends as soon as it can what was finished while the place %s', async (_, keys, sent, left) => {
    // The place isn't ready, but one may write already. Enter then marks the message to leave
    // later.
    const early = { disabled: true, allowDraftWhileDisabled: true }
    const { type, send, field, redraw, rest } = showComposer(early)
    await type(keys)
    expect(send).not.toHaveBeenCalled()
    // Once ready, the finished 'hi' goes out. With 'you' written after the Enter it is no longer
    // finished, and 'hi\nyou' stays in the field.
    redraw({ disabled: false })
    await expect.poll(() => field().value).toBe(left)
    await rest()
    expect([send.mock.calls.map(([text]) => text), problemText()]).toEqual([sent, null])
  })

  it.each([
    ['/work/notes.txt', 'shows', 1, ''],
    ['/work/notes.txt', 'is gone', 1, ''],
    [null, 'shows', 0, 'look\n'],
    [null, 'is gone', 0, 'look\n'],
  ])(
    'sends with the file that is still being read, and never without: %j, the view %s',
    async (path, view, sent, left) => {
      // Stands for a file whose path isn't known yet. A null in the end means that it can't be
      // attached.
      const found = later<string | null>()
      const { type, send, paste, rest, draft, redraw } = showComposer(
        {},
        { host: { pathForFile: () => found.promise } },
      )
      paste([new File(['x'], 'notes.txt')])
      await type('look{Enter}')
      // Another draft takes over the view with a `send` that refuses. A message that strayed there
      // would be missing from the calls counted below.
      if (view === 'is gone') redraw({ draftKey: crypto.randomUUID(), send: () => refused })
      found.give(path)
      await expect.poll(() => draft.getState()).toMatchObject({ text: left, preparing: null, leaves: null })
      await rest()
      // The expected list is [true] or []: either one message that names the file, or none at all.
      expect(send.mock.calls.map(([text]) => text.includes('notes.txt'))).toEqual(Array(sent).fill(true))
      // While the draft shows, its failure stands in the notice. Once the view is gone only a
      // toast can tell of it, and it has to name the file or the words.
      const told = () => (view === 'shows' ? problemText() : one('[data-toast]')?.textContent)?.match(/notes.txt|look/)
      await expect.poll(() => Boolean(told())).toBe(path === null)
    },
  )

  it.each(['message', 'file'])(
    'sends what was finished behind a message and a file, the %s being the later',
    async (late) => {
      const [found, answer] = [later<string | null>(), later<ComposerResult>()]
      const { type, send, paste, rest, draft, field } = showComposer({}, { host: { pathForFile: () => found.promise } })
      send.mockReturnValueOnce(answer.promise)
      await type('first{Enter}')
      paste([new File(['x'], 'notes.txt')])
      await type('look{Enter}')
      // The two things that the second message waits for, each ended by hand, so that both orders
      // run through the same test.
      const ends = {
        async message() {
          answer.give(ok)
          await rest()
        },
        async file() {
          found.give('/work/notes.txt')
          await expect.poll(() => draft.getState().preparing).toBeNull()
        },
      }
      // Ends the one that isn't the later. The second message must still be held: one send so far,
      // and 'look\n' still in the field.
      await ends[late === 'file' ? 'message' : 'file']()
      expect([send.mock.calls.length, field().value]).toEqual([1, 'look\n'])
      await ends[late as 'file']()
      // The first message left before the paste and names no file; the second has it. That gives
      // false, then true.
      await expect.poll(() => send.mock.calls.map(([text]) => text.includes('notes.txt'))).toEqual([false, true])
      await rest()
      expect(field().value).toBe('')
    },
  )

  it('says why nothing can leave', async () => {
    // With an objection `mustWait` doesn't hold the message for a better moment, so Enter brings
    // up the reason at once.
    const { type, field } = showComposer({ disabled: true, allowDraftWhileDisabled: true, objection: 'No Engine' })
    await type('hi{Enter}')
    expect([problemText(), field().value]).toEqual(['No Engine', 'hi'])
  })

  it('tries a failed message again without what was written since', async () => {
    const { type, send, field, rest } = showComposer()
    const answer = later<ComposerResult>()
    const retry = vi.fn(async () => ok)
    send.mockReturnValueOnce(answer.promise)
    await type('hi{Enter}more')
    answer.give({ ...refused, retry })
    await rest()
    // The refused words and the later ones now share the field, yet the retry is still for 'hi'
    // alone. When it succeeds only 'hi' is taken out.
    expect(field().value).toBe('hi\nmore')
    await page.getByRole('button', { name: 'Try again' }).click()
    await rest()
    expect([retry.mock.calls.length, field().value, problemText()]).toEqual([1, 'more', null])
  })

  it('sends the bare words, and not the failed request again, once the automation chip is taken away', async () => {
    const { type, send, rest } = showComposer()
    send.mockReturnValueOnce({ kind: 'error', message: 'No answer', retry: async () => ok })
    // The first Enter carries out the command and leaves the chip with 'daily', the second one
    // sends.
    await type('/automation daily{Enter}{Enter}')
    await rest()
    // Backspace at the very start removes the chip. The words are the same as before, so an old
    // retry that survived would ask for the automation again.
    await type('{Home}{Backspace}{Enter}')
    await rest()
    expect(send.mock.calls[1]?.[0]).toBe('daily')
  })

  it('keeps the automation chip when the person goes elsewhere and comes back while the message waits', async () => {
    const { type, send, redraw, rest } = showComposer()
    const answer = later<ComposerResult>()
    send.mockReturnValueOnce(answer.promise)
    await type('/automation daily{Enter}{Enter}')
    // Going away and coming back makes a new box on the same draft store. The chip survives
    // because it is kept by that store and not by the box.
    redraw({ conversationId: crypto.randomUUID() })
    redraw({})
    answer.give(refused)
    await rest()
    await expect.element(page.getByText(translate('composer.automation_chip'))).toBeVisible()
    await type('{Enter}')
    await rest()
    // What an automation sends: the prompt, an empty line, the words. The same twice shows that
    // the chip was on at the second send too.
    const asked = `${translate('composer.automation_prompt')}\n\ndaily`
    expect(send.mock.calls.map(([text]) => text)).toEqual([asked, asked])
  })

  it('lets one send in a blank conversation while a first message is slow', async () => {
    const { type, send, redraw } = showComposer()
    const answer = later<ComposerResult>()
    // The promise is answered at the end in any case, so that no send stays open behind the test.
    onTestFinished(() => answer.give(ok))
    send.mockReturnValue(answer.promise)
    await type('first{Enter}then')
    const other = vi.fn((_text: string) => ok)
    // Another conversation is another draft. The first one, still sending, mustn't block it.
    redraw({ conversationId: crypto.randomUUID(), send: other })
    await type('here{Enter}')
    await expect.poll(() => other.mock.calls.map(([text]) => text)).toEqual(['here'])
  })

  it('leaves a failure with the conversation that the draft has moved into', async () => {
    const { type, send, rest, scope, draft } = showComposer()
    const thread = draftScope(null, crypto.randomUUID())
    // `firstTurn` moves the draft from the blank page into the new conversation while it sends.
    // Words and problem then belong to `thread`, and the old scope has to be empty and without a
    // notice.
    send.mockImplementation((_text, _images, prepared) =>
      firstTurn(scope, thread, prepared, async () => ({ kind: 'error', message: 'Refused' })),
    )
    await type('hi{Enter}')
    await rest()
    expect(draft.getState()).toMatchObject({ text: '', problem: null })
    expect(composerStore(thread).getState()).toMatchObject({ text: 'hi', problem: { message: 'Refused' } })
  })

  it('reaches the conversation that it was written for when the view has moved on', async () => {
    const state = later<ReturnType<typeof hostState>>()
    // The answer of the host is held back, so the view can change between the Enter and the moment
    // when the message leaves.
    const { type, send, rest, redraw, field } = showComposer({}, { host: { state: () => state.promise } })
    const other = vi.fn(() => ok)
    await type('for the first{Enter}')
    redraw({ draftKey: 'second', send: other })
    state.give(hostState())
    await rest()
    expect([send.mock.calls.length, other.mock.calls.length, field().value]).toEqual([1, 0, ''])
  })

  it.each([
    ['one', ['hi', 'one'], ''],
    // Only the menu of a box that shows can carry it out.
    ['/plan', ['hi'], '/plan\n'],
  ])('lets %s follow the first when the view has moved on', async (next, sent, left) => {
    const { type, send, redraw, draft, field } = showComposer()
    const answer = later<ComposerResult>()
    send.mockReturnValueOnce(answer.promise)
    const other = vi.fn(() => ok)
    // Both are finished while the first is on its way. 'one' can follow without a view, but
    // '/plan' needs `menus.claim` of a field that is drawn, so it waits in its draft.
    await type(`hi{Enter}${next}{Enter}`)
    redraw({ draftKey: crypto.randomUUID(), send: other })
    await type('here')
    answer.give(ok)
    await expect.poll(() => draft.getState()).toMatchObject({ text: left, sending: false })
    expect([send.mock.calls.map(([text]) => text), other.mock.calls.length, field().value]).toEqual([sent, 0, 'here'])
  })

  it('sends nothing and says nothing for a person who has left', async () => {
    // The window still shows one person while the host already names another. The message is not
    // sent in the wrong name: it stays in the draft, without a notice.
    const host = { state: async () => hostState({}, 'bea') }
    const state = hostState({ stateRevision: 5 }, 'ada')
    const { type, send, rest, draft } = showComposer({}, { state, host })
    await type('mine{Enter}')
    await rest()
    expect(send).not.toHaveBeenCalled()
    expect(draft.getState()).toMatchObject({ text: 'mine', problem: null })
  })

  it('needs the network only for the cloud, and forgets that when it is back', async () => {
    const online = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
    onTestFinished(() => online.mockRestore())
    const { type, send, rest, redraw } = showComposer()
    // Sent without a network, because the target isn't the cloud. It is the one call that is
    // counted below.
    await type('here{Enter}')
    await rest()
    redraw({ cloudTarget: true })
    await type('there{Enter}')
    expect([send.mock.calls.length, problemText()]).toEqual([1, translate('notice.offline')])
    // `usePassingProblems` listens for this and drops the offline notice. No further send is
    // tried.
    dispatchEvent(new Event('online'))
    await expect.poll(problemText).toBeNull()
  })

  it('holds a message back while an update waits', async () => {
    const update = { phase: 'waiting', version: '2', current: '1', percent: null, channel: 'stable', problem: null }
    const { type, send, tell } = showComposer({}, { state: hostState({ update }) })
    await type('hi{Enter}')
    expect([send.mock.calls.length, problemText()]).toEqual([0, translate('update.holding')])
    // The reason changes while the message is held, so the notice with the former one is dropped.
    // The next Enter shows the new text.
    tell(hostState({ update: { ...update, commands: ['vite'] } }))
    await type('{Enter}')
    expect([send.mock.calls.length, problemText()]).toEqual([0, translate('update.waits_for', { commands: 'vite' })])
    // Without an update there is no reason left, and the notice goes without a key being pressed.
    tell(hostState())
    await expect.poll(problemText).toBeNull()
  })

  it('sends images only with words, to a model that reads them, and never into a running turn', async () => {
    const steer = vi.fn(() => ok)
    const { type, send, paste, rest, draft } = showComposer({ running: true, steer })
    // The current model is shared by all composers, so it is cleared for the tests that follow.
    onTestFinished(() => setCurrentModel(null))
    setCurrentModel({ name: 'Tern', images: false })
    paste([await picture()])
    // Waits for the picture to be taken in. An Enter before that would be held back for the file
    // and show no problem.
    await expect.poll(() => one('[data-images-need-text]') && !draft.getState().preparing).toBeTruthy()
    await type('{Enter}')
    expect(problemText()).toBe(translate('composer.images_need_text'))
    await type('look{Enter}')
    expect(problemText()).toBe(translate('composer.images_model', { name: 'Tern' }))
    // An unknown model isn't taken for one that can't read images, so the same draft may go now.
    setCurrentModel(null)
    await type('{Enter}')
    await rest()
    // A turn is running and could be steered, yet the picture goes by `send`, with one image.
    expect([steer.mock.calls.length, send.mock.calls[0]?.[1].length]).toEqual([0, 1])
  })
})

describe('keys', () => {
  // The order of these entries is the order of the columns in the table below.
  const chords = {
    Enter: '{Enter}',
    Shift: '{Shift>}{Enter}{/Shift}',
    Mod: '{Control>}{Enter}{/Control}',
    Both: '{Control>}{Shift>}{Enter}{/Shift}{/Control}',
    Alt: '{Alt>}{Enter}{/Alt}',
  }

  it.each([
    // Enter, with Shift, with Mod, with both, with Alt
    ['enter', 'steer', false, 'send - send - -'],
    ['enter', 'steer', true, 'steer - send - -'],
    ['enter', 'queue', true, 'send - steer - -'],
    ['mod-enter', 'queue', false, '- - send send -'],
    ['mod-enter', 'steer', true, '- - steer send -'],
    ['mod-enter', 'queue', true, '- - send steer -'],
  ] as const)('send key %s, mid-turn %s, running %s: %s', async (sendKey, midTurn, running, expected) => {
    // Stays '-' if neither callback was called, so a chord that only breaks the line and one that
    // does nothing look the same here.
    let did = '-'
    const note = (what: string) => () => {
      did = what
      return ok
    }
    const { type, rest } = showComposer({ running, send: note('send'), steer: note('steer') })
    setSendKey(sendKey)
    setMidTurnEnter(midTurn)
    const all = []
    for (const chord of Object.values(chords)) {
      did = '-'
      // Each chord gets a letter first, because an empty field would treat Enter differently. In
      // the second row Enter steers and Enter with Mod queues; the other three send nothing.
      await type(`x${chord}`)
      await rest()
      all.push(did)
    }
    expect(all.join(' ')).toBe(expected)
  })

  it('leaves the Enter that confirms a composed word alone', async () => {
    const { type, field, draft } = showComposer()
    await type('nihon')
    // Two ways in which browsers mark such a key: the flag, or the key code 229 where the flag is
    // missing.
    for (const press of [{ isComposing: true }, { keyCode: 229 }]) {
      const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, ...press })
      // `dispatchEvent` gives true when nobody prevented the event, so the Enter went on to the
      // browser.
      expect([field().dispatchEvent(event), draft.getState().sending]).toEqual([true, false])
    }
  })

  it('stops with Escape only on an empty draft, with the chord always, and not twice', async () => {
    const onStop = vi.fn()
    const onEmptyEnter = vi.fn(() => true)
    const { type, redraw } = showComposer({ running: true, onStop, onEmptyEnter })
    // On the empty field plain Enter reports true and Enter with Mod false. With 'x' written,
    // Escape doesn't stop anything.
    await type(`{Enter}${chords.Mod}x{Escape}`)
    expect([onEmptyEnter.mock.calls, onStop.mock.calls.length]).toEqual([[[true], [false]], 0])
    // The chord stops although 'x' is there. Backspace then empties the field, and Escape makes it
    // the second stop.
    await type('{Control>}.{/Control}{Backspace}{Escape}')
    redraw({ stopping: true })
    await type('{Escape}{Control>}.{/Control}')
    // The button is still in the page while stopping and can be pressed, but like the two keys
    // before it adds no third call.
    one('[data-stop]')!.click()
    expect(onStop).toHaveBeenCalledTimes(2)
  })

  it('leafs through what the person has said in the conversation, and leaves typed words alone', async () => {
    const world = createWorld()
    world.thread('talk', {}, [message('1', 'first'), message('2', '/compact')])
    const { type, open, field } = showComposer({ conversationId: 'talk' }, { world })
    await open('talk')
    const seen = []
    // Two steps back reach the oldest message, and a third stays there. Two forward lead past the
    // newest to the empty field. '/compact' would open the slash menu if typed; leafed to, it must
    // leave the arrow keys alone.
    for (const key of ['{ArrowUp}', '{ArrowUp}', '{ArrowUp}', '{ArrowDown}', '{ArrowDown}', 'own{ArrowUp}']) {
      await type(key)
      seen.push(field().value)
    }
    expect(seen).toEqual(['/compact', 'first', 'first', '/compact', '', 'own'])
  })

  it('brings back a recent prompt where there is no conversation', async () => {
    const { type, rest, field } = showComposer({}, { state: inOwnFolder() })
    await type('again{Enter}')
    await rest()
    // The '!' shows that the caret stands behind the prompt that was brought back.
    await type('{ArrowUp}!')
    expect(field().value).toBe('again!')
  })
})

it('remembers thirty prompts, each once in a row, and none with a secret', () => {
  const folder = crypto.randomUUID()
  // One more than is kept: 'prompt 0' to 'prompt 30'. The first has to fall out.
  const prompts = Array.from({ length: 31 }, (_, at) => `prompt ${at}`)
  // None of these may be kept: the last prompt again with a space behind it, a blank, a text of
  // 8001 characters, and one that is shaped like an access token. Any that slipped in would push
  // out 'prompt 1'.
  const unwanted = ['prompt 30 ', ' ', 'x'.repeat(8001), `use ghp_${'a1B2'.repeat(9)}`]
  for (const prompt of [...prompts, ...unwanted]) rememberRecentPrompt(null, folder, prompt)
  expect(readRecentPrompts(null, folder)).toEqual(prompts.slice(1))
})

it('shows how many messages wait, in the pill while there is something to queue', async () => {
  const conversationId = crypto.randomUUID()
  const { type, scope, send, rest } = showComposer({ conversationId, running: true, steer: () => ok, onStop() {} })
  enqueue(queueStore(scope), { id: 'vl-waiting', text: 'later', images: [] })
  await expect.poll(() => one('[data-composer-queued]')?.textContent).toBe('1 waiting')
  // A lone '@' is enough for the pill to appear, but is no message, so it can't be pressed yet.
  await type('@')
  expect(one('[data-queue-next]')).toBeDisabled()
  await type('me')
  // The count has moved: it stands in the pill now and no longer beside the button, so it isn't
  // shown twice.
  expect([one('[data-composer-queued]'), one('[data-queue-next-count]')?.textContent]).toEqual([null, '1'])
  await userEvent.click(one('[data-queue-next]')!)
  await rest()
  expect(send).toHaveBeenCalledOnce()
  // The pill disappears with the draft, and the focus has to land in the field again, not on the
  // page.
  await expect.poll(() => document.activeElement?.localName).toBe('textarea')
})

it('says on the home page, after a look elsewhere, why the last message failed', async () => {
  const { type, send, show, redraw, rest } = showComposer()
  send.mockReturnValue({ ...refused, retry: async () => ok })
  await type('hi{Enter}')
  await rest()
  // The composer leaves the view and comes back. The failure and its retry are kept with the
  // draft, so both must still be there.
  show(null)
  redraw({})
  expect(problemText()).toBe('Refused')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(problemText).toBeNull()
})

it('keeps the caret with its words when others come before them', async () => {
  const { type, draft, field } = showComposer()
  // Four steps left put the caret before 'here', with its place counted from the end of the text.
  await type('see here{ArrowLeft}{ArrowLeft}{ArrowLeft}{ArrowLeft}')
  // The text changes from outside, seven characters longer at the front. A caret kept by its old
  // number would end up in the middle of the words.
  draft.setState({ text: 'stored\nsee here' })
  await expect.poll(() => field().value).toBe('stored\nsee here')
  await type('it ')
  expect(field().value).toBe('stored\nsee it here')
})

it('takes back what was typed in one go, and what was put in for the person, one after the other', async () => {
  const { type, field, draft, handle } = showComposer()
  const texts = ['two words', `two words\n${'a < b & c\n'.repeat(2000)}`, '']
  await type(texts[0]!)
  // `insert` adds the line break itself, so only what follows it is handed over. The long text
  // with '<' and '&' has to arrive unchanged.
  handle().insert(texts[1]!.slice(texts[0]!.length + 1))
  await expect.poll(() => field().value).toBe(texts[1])
  const press = async (key: string) => {
    await type(`{Control>}${key}{/Control}`)
    // Field and draft are compared together: a step back that changed only what one sees would
    // leave the store with other words.
    return [field().value, draft.getState().text]
  }
  // Undo first takes away the insertion, leaving 'two words', then all the typing at once, leaving
  // nothing. Redo goes through the same steps the other way.
  for (const at of [0, 2]) expect(await press('z')).toEqual([texts[at], texts[at]])
  for (const at of [0, 1]) expect(await press('{Shift>}z{/Shift}')).toEqual([texts[at], texts[at]])
})

it('takes back neither a draft that was there before nor a message that has left', async () => {
  const { type, field, draft, rest } = showComposer()
  field().focus()
  // The draft comes in while the field has the focus, as a stored one does that is read late. Undo
  // must not empty it.
  draft.setState({ text: 'from yesterday' })
  await expect.poll(() => field().value).toBe('from yesterday')
  await type('{Control>}z{/Control}')
  expect(field().value).toBe('from yesterday')
  await type('!{Enter}')
  await rest()
  await type('{Control>}z{/Control}')
  expect(field().value).toBe('')
})

it('goes on in the field after something beside it was pressed', async () => {
  const { type, field } = showComposer({ row: <button type="button">Place</button> })
  await type('half')
  await page.getByRole('button', { name: 'Place' }).click()
  // Types to whatever has the focus. Had it stayed on the button, the words would be lost.
  await userEvent.keyboard(' a word')
  expect(field().value).toBe('half a word')
})

it('puts a message that comes back before the draft, with its images even beyond the limit', async () => {
  const { type, handle, field, draft } = showComposer()
  await type('new')
  // Eleven images are one more than the limit. Something given back isn't cut down to it, or the
  // person would lose an image.
  handle().restore('old', Array(11).fill({ mime: 'image/png', dataBase64: 'AAAA' }))
  await type('!')
  expect([field().value, draft.getState().items.length]).toEqual(['old\n\nnew!', 11])
  // An empty restore changes nothing in the draft but has the count checked, which now finds more
  // than 10.
  handle().restore('', [])
  await expect.poll(problemText).toBe(translate('composer.images_count', { count: 10 }))
})

it('offers the command that a failure names, and no terminal where there is none', async () => {
  const { type, send } = showComposer()
  send.mockReturnValue({ kind: 'error', message: 'Sign in with `gh auth login` first.' })
  await type('hi{Enter}')
  // The command is picked out of the sentence, without its backticks.
  await expect.poll(() => one('[data-refusal-command]')?.textContent).toBe('gh auth login')
  expect(one('[data-refusal-terminal]')).toBeNull()
})

it('gives a draft to the stash only when that has kept it', async () => {
  const { type, field } = showComposer()
  const stash = 'words{Alt>}{Shift>}S{/Shift}{/Alt}'
  // A stash that reports false hasn't kept the draft, so the words stay in the field and a notice
  // says so.
  fill(stashWithAttachments, async () => false)
  await type(stash)
  await expect.poll(problemText).toBe(translate('composer.save_failed'))
  expect(field().value).toBe('words')
  let finish = (_isKept: boolean) => {}
  // The promise stays open until `finish` is called, which leaves time for a second press.
  const keep = vi.fn(() => new Promise<boolean>((resolve) => (finish = resolve)))
  fill(stashWithAttachments, keep)
  // S is pressed twice while the first stash is still open. Only one call may come of it, or the
  // same draft would be stashed twice.
  await type('{Alt>}{Shift>}SS{/Shift}{/Alt}')
  finish(true)
  await expect.poll(() => field().value).toBe('')
  expect(keep).toHaveBeenCalledOnce()
})

it('warns while the draft is on no disk, and saves it at the next try', async () => {
  const { type, scope } = showComposer()
  // Lets earlier writes finish, so that the failure set up next hits only the words typed after
  // it.
  await flushDraft(scope)
  // Every write to IndexedDB throws as if the disk were full. The notice must come from that
  // alone.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  onTestFinished(() => put.mockRestore())
  await type('precious')
  await expect.poll(() => one('[data-draft-save-failed]')).not.toBeNull()
  await flushDraft(scope)
  // Writing works again, but nothing is saved by that: it takes the button, and the record is read
  // to prove it.
  put.mockRestore()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(() => one('[data-draft-save-failed]')).toBeNull()
  expect(await readRecord(`draft:${scope}`)).toMatchObject({ text: 'precious' })
})

it('draws nothing while a reply streams, and once for a key', async () => {
  const world = createWorld()
  world.thread('stream')
  const onRender = vi.fn()
  const { type, open } = showComposer(
    { conversationId: 'stream', running: true },
    {
      world,
      // The profiler sits directly around the composer and is called at each commit in which
      // something inside it was drawn.
      around: (composer) => (
        <Profiler id="composer" onRender={onRender}>
          {composer}
        </Profiler>
      ),
    },
  )
  await open('stream')
  const item = { id: 'reply', turn_id: 'turn', kind: 'agent_message', status: 'in_progress', detail: '' }
  world.tell('stream', 'turn.started', { turn: { id: 'turn', thread_id: 'stream', status: 'in_progress' } })
  world.tell('stream', 'item.started', { item }, { item_id: 'reply' })
  const stream = async (pieces: number) => {
    for (let piece = 0; piece < pieces; piece++) {
      world.tell('stream', 'item.delta', { delta: 'word ', kind: 'agent_message' }, { item_id: 'reply' })
      // A frame passes after each piece. Otherwise many pieces could fall into one drawing and
      // hide how often the composer takes part.
      await new Promise(requestAnimationFrame)
    }
  }
  await type('ab')
  // The draft and the running turn settle first, and what that draws is cleared away, so that the
  // count begins at zero.
  await stream(3)
  onRender.mockClear()
  await stream(20)
  expect(onRender).toHaveBeenCalledTimes(0)
  await type('cde')
  // Three keys, three drawings. A second one per key would mean that a typed letter sets state
  // again after it was drawn.
  expect(onRender).toHaveBeenCalledTimes(3)
})
