/*
 * Plays out whole conversations on a desk that joins the outbox, a draft and a fake Engine, and
 * compares where the words end up. A test presses, ends turns or breaks the line, lets the desk
 * settle, and then reads `heard`, `queued()`, the draft's text and `restored`. The order of steps
 * matters: what is set before `settle` decides what the page knew when it acted. A desk made from
 * another's `close()` stands for the next page, which goes on with what the first one left. The
 * last tests check the sum of it: words are neither lost nor doubled, whatever the order of
 * events.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { MessageImage } from '#core/records/images.ts'
import type { RequestResult } from '#core/records/requests.ts'
import { imageItemFromData } from '#renderer/foundation/attachments/items.ts'
import { ok, refusal } from '#renderer/foundation/failure/testing/fakeHost.ts'
import { flushDraft, holdDraft } from '#renderer/foundation/kept/drafts.ts'
import { changePrefList } from '#renderer/foundation/kept/prefs.ts'
import { readRecord } from '#renderer/foundation/kept/records.ts'
import { hostState } from '#renderer/foundation/state/testing/world.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { turn } from '#renderer/foundation/thread/commands/testing/converse.ts'
import { withoutSent } from './doubts.ts'
import { readStoppedTurns } from './stop.ts'
import { createDesk, type Desk } from './testing/desk.ts'

/**
 * Has the type and data of the first image item in the test with the resting draft, so the picture
 * sent there matches the one in the draft.
 */
const picture: MessageImage = { mime: 'image/png', dataBase64: 'AAAA' }

// The list of stopped turns lives in the prefs and not in the desk. Left alone, it would carry
// over to the next test, whose desk may use the same turn id again.
afterEach(() => changePrefList('stopped', () => []))

/** A turn runs, and these wait behind it. */
async function busyDesk(...queued: string[]) {
  const desk = createDesk()
  // The turn has to run before anything is queued: with no active turn, `look` would send the
  // first item right away.
  desk.begin()
  await desk.queues(...queued)
  return desk
}

async function endTurn(desk: Desk, status?: string) {
  // Ending the turn frees the queue, and `settle` lets the next message go out and be answered
  // before the test compares.
  desk.end(status)
  await desk.settle()
}

/**
 * Reads the queue as it is now, so the same position can mean another item after a removal. A
 * position past the end throws.
 */
const idOf = (desk: Desk, at: number) => desk.outbox.queue.getState().items[at]!.id
const lastToast = (desk: Desk) => desk.toasts.at(-1)?.text

describe('the queue', () => {
  // `heard` grows by one for each ended turn. The message just sent runs as a turn of its own, and
  // while a turn is active `look` considers only items marked `afterAnswer`, so 'b' has to wait
  // for the second `endTurn`.
  it('sends one message after each turn, in order', async () => {
    const desk = await busyDesk('a', 'b', 'c')
    expect(desk.heard).toEqual([])
    for (const heard of [['a'], ['a', 'b'], ['a', 'b', 'c']]) {
      await endTurn(desk)
      expect(desk.heard).toEqual(heard)
    }
    expect(desk.queued()).toEqual([])
  })

  it('counts a turn as running from its answer on, also when it is told of much later', async () => {
    const desk = createDesk()
    // The answers to requests still come, only the events are held. So 'b' and 'c' can queue
    // behind 'a' only because the answer to 'a' already counts as a running turn.
    desk.holdsEvents = true
    for (const text of ['a', 'b', 'c']) expect(await desk.says('send', text)).toEqual({ kind: 'ok' })
    expect([desk.heard, desk.queued()]).toEqual([['a'], ['b', 'c']])
    desk.releaseEvents()
    desk.end()
    // Held again before 'b' leaves, so its turn too is known from the answer alone. If that didn't
    // count, 'c' would follow at once.
    desk.holdsEvents = true
    await desk.settle()
    expect([desk.heard, desk.queued(), desk.paused()]).toEqual([['a', 'b'], ['c'], false])
  })

  // `set` puts the obstacle up with `true` and takes it away with `false`. Both obstacles make
  // `isOpen` false in `look`, which then returns without holding the queue: no toast, no pause,
  // and no need for `tryAgain`. The phase 'ready' doesn't count as updating.
  it.each<[string, (desk: Desk, holds: boolean) => void]>([
    ['the line is broken', (desk, holds) => desk.connect(holds ? 'reconnecting' : 'live')],
    [
      'an update waits',
      (desk, holds) => desk.host.setState({ state: hostState({ update: { phase: holds ? 'waiting' : 'ready' } }) }),
    ],
  ])('waits without a word while %s, and goes on by itself', async (_, set) => {
    const desk = await busyDesk('a')
    set(desk, true)
    await endTurn(desk)
    expect([desk.heard, desk.toasts]).toEqual([[], []])
    set(desk, false)
    await desk.settle()
    expect(desk.heard).toEqual(['a'])
  })

  it('stops at a refused message, puts new ones behind it, and repeats it under the same key', async () => {
    const desk = await busyDesk('a')
    // Only the start of a turn is refused. For other requests `undefined` leaves the answer to the
    // desk.
    desk.answer = (line) => (line.endsWith('/turns') ? refusal(409) : undefined)
    await endTurn(desk)
    await desk.says('send', 'b')
    expect([desk.queued(), desk.paused(), lastToast(desk)]).toEqual([['a', 'b'], true, translate('outcome.busy')])

    desk.answer = () => undefined
    desk.outbox.tryAgain()
    await desk.settle()
    expect(desk.heard).toEqual(['a'])
    // The item's id is its operation key, so the refused request and its repetition share one. 'b'
    // adds no second key, because it still waits behind the turn that 'a' has begun.
    expect(new Set(desk.fake.asked('POST').map(({ operationKey }) => operationKey)).size).toBe(1)
  })

  it('leaves the words in the draft when they could not be kept, and never sends them', async () => {
    const desk = await busyDesk()
    desk.canSave = false
    const result = desk.press('send', 'a')
    // Waits, for 50 ticks at most, until the item is in the queue but its save has not failed yet.
    // The turn must end in this gap: only the `unsaved` mark keeps `look` from sending words that
    // `giveBack` is about to return to the draft.
    for (let tick = 0; desk.queued().length === 0 && tick < 50; tick++) await Promise.resolve()
    await endTurn(desk)
    expect(await result).toEqual({ kind: 'error', message: translate('composer.save_failed') })
    expect([desk.queued(), desk.heard, desk.draft.getState().text]).toEqual([[], [], 'a'])
  })

  it('puts a removed message back where it was, and still waiting for the person', async () => {
    const desk = await busyDesk('a', 'b\nmore', 'c')
    const before = desk.outbox.queue.getState().items
    desk.outbox.remove(idOf(desk, 1))
    // The toast names only the first line of 'b\nmore', while undo brings back the whole item in
    // its old place.
    expect(lastToast(desk)).toBe('Removed: b')
    desk.toasts[0]!.undo!()
    expect(desk.outbox.queue.getState().items).toEqual(before)

    // Now the queue is paused and holds only 'a'. Removing it leaves the queue empty, and undo
    // must still find it paused: no turn runs any more, so `look` would otherwise send 'a' at
    // once.
    desk.outbox.queue.setState({ items: before.slice(0, 1), paused: true })
    await endTurn(desk)
    desk.outbox.remove(idOf(desk, 0))
    desk.toasts[1]!.undo!()
    await desk.settle()
    expect([desk.queued(), desk.heard]).toEqual([['a'], []])
  })

  it('does not give back a message that is on its way', async () => {
    const desk = await busyDesk('a', 'b')
    // Replaced by the resolver of the pending request, so the test decides when the Engine
    // answers.
    let answer = (_: RequestResult) => {}
    desk.answer = () => new Promise((done) => (answer = done))
    desk.end()
    // 'a' is leaving at this point, so neither `edit` nor `remove` may touch it, and `stash` gives
    // back 'b' alone. Otherwise the person would get words back that the Engine hears as well.
    desk.outbox.edit(idOf(desk, 0))
    desk.outbox.remove(idOf(desk, 0))
    desk.outbox.stash()
    // The request goes out only after the permission choices and the saving of the queue. Without
    // this wait `answer` would still be the empty function, and the request would stay open.
    await desk.fake.wait()
    answer(ok({ turn: turn('t9') }))
    await desk.settle()
    expect([desk.restored, desk.queued()]).toEqual([[{ text: 'b', images: [] }], []])
  })
})

describe('a message whose answer is lost', () => {
  it('counts as sent a moment after its turn shows', async () => {
    const desk = createDesk()
    desk.line = 'stuck'
    void desk.press('send', 'a')
    await desk.fake.wait()
    // No answer ever comes on this line. The longer wait gives the turn time to count as proof,
    // and the draft is emptied without a problem noted.
    await desk.fake.wait(1100)
    expect(desk.draft.getState()).toMatchObject({ text: '', sending: false, problem: null })
    expect(desk.heard).toEqual(['a'])
  })

  it.each([
    ['as it was', 'hello', ''],
    ['with words added', 'hello and more', 'and more'],
  ])('leaves the draft, %s, once the Engine can be asked', async (_, edited, left) => {
    const desk = createDesk()
    desk.line = 'mute'
    expect(await desk.says('send', 'hello')).toMatchObject({ message: translate('composer.unconfirmed') })
    // While the line is down nothing can be asked, so the draft can change with the doubt still
    // open. Going live again is what settles it.
    desk.connect('reconnecting')
    if (edited !== 'hello') desk.write(edited)
    await desk.settle()
    desk.line = 'well'
    desk.connect('live')
    await desk.settle()
    expect(desk.draft.getState()).toMatchObject({ text: left, problem: null })
  })

  // The sent words must begin a line and end with a word. So 'ok' is found below 'okay', but not
  // inside 'book', at the start of 'okay' or at the end of 'Is it ok'. An empty string means that
  // nothing is left over; `null` means that the words were not found and the draft stays whole.
  it.each([
    ['hello', 'hello', ''],
    ['hello', 'hello and more', 'and more'],
    ['hello', 'before\n\nhello\nafter', 'before\n\nafter'],
    ['ok', 'okay\n\nok', 'okay'],
    ['ok', 'book the room', null],
    ['ok', 'okay', null],
    ['ok', 'Is it ok', null],
  ])('"%s" leaves "%s" as %j', (sent, text, left) => {
    // The space and the line break around the sent text must not matter, as the draft may hold the
    // words without them.
    const rest = withoutSent({ text, items: [] }, { text: ` ${sent}\n`, items: [] })
    expect(rest).toEqual(left === null ? null : { text: left, items: [] })
  })

  it('takes nothing from a draft that is another message by now', async () => {
    const desk = createDesk()
    desk.line = 'mute'
    await desk.says('send', 'ok')
    desk.write('book the room')
    desk.line = 'well'
    desk.connect('reconnecting')
    desk.connect('live')
    await desk.settle()
    expect(desk.draft.getState().text).toBe('book the room')
    // 'ok' did arrive and its turn runs, so the new words queue behind it. That they are all there
    // shows that settling the doubt took nothing from them.
    await desk.says('send')
    expect([desk.heard, desk.queued()]).toEqual([['ok'], ['book the room']])
  })

  it('takes its picture out of a draft that nobody shows any more', async () => {
    const desk = createDesk({ realDisk: true })
    const [sent, added] = ['AAAA', 'BBBB'].map((data) => imageItemFromData('image/png', data))
    // The draft is held as a page that shows it would do. Calling `leave` further down ends that,
    // and from then on the words rest on the disk.
    const leave = holdDraft(desk.scope)
    desk.draft.setState({ items: [sent!] })
    desk.line = 'mute'
    await desk.says('send', 'hello', [picture])
    desk.connect('reconnecting')
    desk.write('hello and more')
    desk.draft.setState({ items: [sent!, added!] })
    await desk.settle()
    await leave()
    // Memory is empty now, so the doubt can only be settled against the stored draft.
    expect(desk.draft.getState().items, 'the draft rests').toEqual([])

    desk.line = 'well'
    desk.connect('live')
    await desk.settle()
    // Real disk writes end in their own time, beyond what `settle` waits for, hence the polling.
    await expect.poll(() => desk.draft.getState().text).toBe('and more')
    await flushDraft(desk.scope)
    // `toMatchObject` also compares the length of arrays: exactly one picture is left, and it is
    // the added one under its old id.
    expect(await readRecord(`draft:${desk.scope}`)).toMatchObject({ text: 'and more', items: [{ id: added!.id }] })
  })

  it('is not said again by an edited draft', async () => {
    const desk = createDesk()
    desk.line = 'mute'
    await desk.says('send', 'hello')
    expect(await desk.says('steer', 'hello there')).toMatchObject({ message: translate('composer.unconfirmed') })
    await desk.settle()
    desk.line = 'well'
    // Pressed without new words. The Engine is asked about 'hello' first, and as it was heard,
    // only 'there' stays in the draft. This press sends nothing itself.
    await desk.says('steer')
    expect([desk.heard, desk.draft.getState().text]).toEqual([['hello'], 'there'])
  })

  it('is called "not sent" once the Engine says that it never came', async () => {
    const desk = createDesk()
    // Only POST requests fail. The question whether the message arrived gets its usual answer, and
    // that settles the matter as "not sent" instead of leaving it in doubt.
    desk.answer = (line) => (line.startsWith('POST') ? { status: 503, body: null } : undefined)
    await desk.says('send', 'a')
    expect(desk.draft.getState().problem).toMatchObject({ message: translate('outcome.not_sent') })
    desk.answer = () => undefined
    await desk.says('send')
    expect(desk.heard).toEqual(['a'])
  })

  it('leaves the queue when it has arrived after all', async () => {
    const desk = await busyDesk('a')
    desk.line = 'mute'
    await endTurn(desk)
    // The Engine has heard 'a', but the page can't know. The outcome is 'unconfirmed', so `stopAt`
    // holds the item and pauses the queue until the line comes back.
    expect([desk.queued(), desk.paused()]).toEqual([['a'], true])
    desk.line = 'well'
    desk.connect('reconnecting')
    desk.connect('live')
    await desk.settle()
    expect([desk.queued(), desk.heard]).toEqual([[], ['a']])
  })
})

describe('steering', () => {
  it('becomes a message under the key of its draft when the turn is over', async () => {
    const desk = await busyDesk()
    // The page still shows the turn as running, so the words go out as guidance first and meet a
    // turn that is over.
    desk.holdsEvents = true
    desk.end()
    const result = desk.press('steer', 'a')
    // Read before anything settles, because a draft that was sent is cleared.
    const key = desk.draft.getState().operationKey
    await desk.settle()
    expect([await result, desk.heard]).toEqual([{ kind: 'ok' }, ['a']])
    expect(desk.fake.sent.at(-1)?.operationKey).toBe(key)
  })

  it('keeps words that came too late in the draft, and nowhere else', async () => {
    const desk = await busyDesk()
    // The turn goes on and refuses just the guidance. Unlike with a turn that is over, the words
    // don't become a message, and the person decides what to do with them.
    desk.answer = (line) => (line.endsWith('/steer') ? refusal(409) : undefined)
    expect(await desk.says('steer', 'a')).toEqual({ kind: 'error', message: translate('notice.steer_dropped') })
    expect([desk.draft.getState().text, desk.queued(), desk.restored]).toEqual(['a', [], []])
  })

  it('never calls words "not sent" that may have reached the turn', async () => {
    const desk = await busyDesk()
    // The same 503 ends as "not sent" for a message. For guidance it has to stay in doubt, since
    // saying "not sent" would invite the person to say it twice.
    desk.answer = (line) => (line.endsWith('/steer') ? { status: 503, body: null } : undefined)
    await desk.says('steer', 'a')
    expect(desk.draft.getState().problem?.message).toBe(translate('composer.unconfirmed'))
  })

  it('waits for the answer to an open question, and then says all at once', async () => {
    const desk = await busyDesk('later')
    desk.ask()
    await desk.says('steer', 'a')
    await desk.says('steer', 'b')
    // Both pieces of guidance stand before 'later', although they came after it. `steerWaiting`
    // answers false because `canSteer` does while a question is open.
    expect([desk.heard, desk.queued(), desk.outbox.steerWaiting(true)]).toEqual([[], ['a', 'b', 'later'], false])
    // With the question answered, `look` finds 'a' and 'b' due and joins them into one request.
    // 'later' lacks `afterAnswer` and stays for the end of the turn.
    desk.tell('user_input.answered', { input_id: 'in1' })
    await desk.settle()
    expect([desk.heard, desk.queued()]).toEqual([['steer a\n\nb'], ['later']])
  })

  it.each([
    [true, ['steer a\n\nb'], []],
    [false, ['steer a'], ['b']],
  ])('takes from the queue on an empty Enter (all: %s)', async (all, heard, left) => {
    const desk = await busyDesk('a', 'b')
    // The first call marks its items as leaving before it returns. The second finds the outbox no
    // longer idle and answers false, so a double Enter doesn't steer twice.
    expect([desk.outbox.steerWaiting(all), desk.outbox.steerWaiting(all)]).toEqual([true, false])
    await desk.settle()
    expect([desk.heard, desk.queued()]).toEqual([heard, left])
  })

  it('takes nothing from the queue when images would be lost', async () => {
    const desk = await busyDesk('a')
    await desk.says('send', 'b', [picture])
    // 'a' alone could go as guidance, but the items are taken together or not at all, and the
    // picture of 'b' rules that out.
    expect(desk.outbox.steerWaiting(true)).toBe(false)
  })

  it('sends queued words as messages of their own when their turn was over already', async () => {
    const desk = await busyDesk('a', 'b')
    desk.holdsEvents = true
    // The end is not yet known to the page, so `steerWaiting` still tries. The outcome 'no_turn'
    // leaves both items queued, and once the events are released they go as messages: 'a' now, 'b'
    // after its turn.
    desk.end()
    desk.outbox.steerWaiting(true)
    await desk.settle()
    desk.releaseEvents()
    await desk.settle()
    expect([desk.heard, desk.queued()]).toEqual([['a'], ['b']])
  })

  it('does not send as messages what may have been heard as guidance', async () => {
    const desk = await busyDesk('a', 'b')
    desk.line = 'mute'
    // The guidance is heard, but its answer is lost. `steer` then notes `retrySteer` on 'a' with
    // the ids of both items, and the pause keeps them from leaving as messages when the turn ends.
    desk.outbox.steerWaiting(true)
    await desk.settle()
    desk.line = 'well'
    await endTurn(desk)
    expect(desk.paused()).toBe(true)
    // Repeats the same guidance under the same key. It is in `heard` only once, and both items
    // leave the queue together.
    desk.outbox.tryAgain()
    await desk.settle()
    expect([desk.heard, desk.queued()]).toEqual([['steer a\n\nb'], []])
  })

  it('is not said again when its answer is lost: not by an edited draft, and not by a new page', async () => {
    const desk = await busyDesk()
    // Three ways out of the same doubt: 'left' is edited and pressed again, 'right' is pressed
    // again unchanged, and 'up' is still open when the page ends.
    for (const words of ['left', 'right', 'up']) {
      desk.line = 'mute'
      await desk.says('steer', words)
      desk.line = 'well'
      if (words === 'left') await desk.says('steer', 'left and on')
      expect(desk.heard.at(-1)).toBe(`steer ${words}`)
      if (words === 'right') await desk.says('steer')
    }
    expect([desk.heard.length, desk.draft.getState().text]).toEqual([3, 'up'])
    // The new page inherits the doubt about 'up' and settles it by itself: the draft becomes
    // empty, and `heard` stays at three.
    const next = createDesk({}, desk.close())
    await next.settle()
    expect([next.draft.getState().text, next.heard.length]).toEqual(['', 3])
  })

  it('is not said again by queued messages when the page ends before their answer', async () => {
    const desk = await busyDesk('a', 'b', 'c')
    desk.line = 'stuck'
    desk.outbox.steerQueued(desk.outbox.queue.getState().items.slice(0, 2))
    // `noteLeaving` saves the key on both items before the request goes out. The page must not end
    // earlier, or there would be nothing heard to ask about.
    await desk.fake.wait()
    const next = createDesk({}, desk.close())
    await next.settle()
    expect([next.heard, next.queued(), next.paused()]).toEqual([['steer a\n\nb'], ['c'], true])
  })

  it.each(['its page', 'a later page', 'no page'])(
    'comes back once when %s sees the turn end without it',
    async (who) => {
      const desk = await busyDesk()
      // The guidance is accepted, but the turn doesn't take it up as long as this is set.
      desk.isBusy = true
      await desk.says('steer', 'a')
      // With 'no page' the desk is closed before its turn ends, and `next` opens only afterwards.
      // With 'a later page' the new desk is there in time to see the end.
      const kept = who === 'no page' ? desk.close() : null
      const seeing = who === 'a later page' ? createDesk({}, desk.close()) : desk
      seeing.end('interrupted')
      const next = kept ? createDesk({}, kept) : seeing
      await next.settle()
      expect([next.queued(), next.paused(), next.heard]).toEqual([['a'], true, []])
      expect(lastToast(next)).toBe(translate('queue.steer_dropped'))

      next.outbox.remove(idOf(next, 0))
      // One more page after the removal: the dropped words must not return, nor the toast about
      // them.
      const last = createDesk({}, next.close())
      await last.settle()
      expect([last.queued(), last.toasts]).toEqual([[], []])
    },
  )
})

describe('an agent from outside', () => {
  it('takes no images', async () => {
    const desk = createDesk({ agent: true })
    expect(await desk.says('send', 'a', [picture])).toMatchObject({ message: translate('composer.attachments_agent') })
    expect(desk.heard).toEqual([])
  })

  // Steering an agent interrupts its turn instead of adding guidance. `undefined` lets the
  // interrupt through, and 'a' goes out when the turn has ended. After a 403 nothing is queued, so
  // the end of the turn sends nothing either.
  it.each([
    ['is stopped, and gets the words next', undefined, 'ok', ['a']],
    ['leaves the words in the draft when it may not be stopped', refusal(403), 'error', []],
  ])('%s', async (_, answer, kind, heard) => {
    const desk = createDesk({ agent: true })
    desk.begin()
    desk.answer = (line) => (line.endsWith('/interrupt') ? answer : undefined)
    expect((await desk.says('steer', 'a')).kind).toBe(kind)
    expect(desk.fake.asked('/interrupt')).toHaveLength(1)
    await endTurn(desk, 'interrupted')
    expect([desk.heard, desk.queued()]).toEqual([heard, []])
  })
})

describe('stopping', () => {
  it('gives all that waits back, asks once, and sends nothing afterwards', async () => {
    // The list is full from the start, so the test also shows that it stays at 50 entries with the
    // newest, 't1', at its end.
    changePrefList('stopped', () => Array.from({ length: 50 }, (_, n) => `old${n}`))
    const desk = await busyDesk('a')
    await desk.says('send', 'b', [picture])
    void desk.outbox.stop()
    // Called while the first stop is still under way. It must join that one and not ask the Engine
    // again.
    void desk.outbox.stop()
    await desk.settle()
    await endTurn(desk, 'interrupted')
    expect([desk.restored, desk.heard]).toEqual([[{ text: 'a\n\nb', images: [picture] }], []])
    expect(desk.fake.asked('/interrupt')).toHaveLength(1)
    expect([readStoppedTurns().length, readStoppedTurns().at(-1)]).toEqual([50, 't1'])
  })

  it.each([
    ['another window', 'asked', ['a']],
    ['somebody, while nobody shows the conversation', 'hidden', ['a']],
  ])('by %s leaves what waits to the person', async (_, how, queued) => {
    const desk = await busyDesk('a', 'b')
    // Removed before the stop, so its toast still offers an undo afterwards.
    desk.outbox.remove(idOf(desk, 1))
    if (how === 'asked') desk.tell('turn.interrupt_requested', {})
    else {
      // Shows the conversation and hides it again at once. Nobody is left to take words back, so
      // 'a' stays in the queue, paused.
      desk.outbox.show({ follow() {}, restore() {} })()
      await desk.outbox.stop()
    }
    await endTurn(desk, 'interrupted')
    expect([desk.queued(), desk.paused(), desk.heard]).toEqual([queued, true, []])
    desk.outbox.remove(idOf(desk, 0))
    // Undoing after the stop brings back 'a' and 'b', yet must not wake the queue. They are
    // compared sorted because only their presence counts here.
    for (const { undo } of desk.toasts) undo?.()
    await desk.settle()
    expect([desk.queued().sort(), desk.paused(), desk.heard]).toEqual([['a', 'b'], true, []])
  })

  it('says why it failed, until the next try', async () => {
    const desk = await busyDesk()
    desk.answer = () => refusal(403)
    await desk.outbox.stop()
    const stopFailure = { turn: 't1', message: translate('outcome.not_allowed') }
    // `stoppingTurn` is free again after the failure, otherwise a second try could pass for a stop
    // that is still running.
    expect(desk.outbox.status.getState()).toMatchObject({ stoppingTurn: null, stopFailure })
    desk.answer = () => undefined
    await desk.outbox.stop()
    expect(desk.outbox.status.getState().stopFailure).toBeNull()
  })
})

/** Runs `look` on all records as each write leaves them, which is what a page finds that comes after a kill. */
function afterEachWrite(look: (records: string) => void) {
  // Kept from before the spy, and called with `this` below. Calling the spied method instead would
  // never end.
  const { transaction } = IDBDatabase.prototype
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(function (this: IDBDatabase, names, mode) {
    const begun = transaction.call(this, names, mode)
    if (mode !== 'readwrite') return begun
    // IndexedDB starts a reading transaction only after an earlier writing one on the same stores
    // has ended, and holds later writes back until it is done. Opened right here, it sees what
    // this one write left and nothing newer.
    const records = transaction.call(this, names, 'readonly').objectStore('records').getAll()
    records.onsuccess = () => look(JSON.stringify(records.result))
    return begun
  })
  // The spy sits on the prototype and would otherwise reach into the tests that follow.
  onTestFinished(() => void vi.restoreAllMocks())
}

it('remembers on the way through the queue what was written while nobody was signed in', async () => {
  const desk = await busyDesk()
  desk.write('before and after')
  // Only a part of the draft was written while signed out. As it differs from the whole text,
  // `add` notes 'before' on the item; had they been equal, it would have noted the item's own
  // text.
  desk.draft.setState({ signedOut: { text: 'before', items: [] } })
  desk.outbox.show({ follow() {}, restore: (text) => desk.write(text) })
  await desk.press('send')
  expect([desk.outbox.queue.getState().items, desk.draft.getState().signedOut]).toMatchObject([
    [{ text: 'before and after', signedOut: 'before' }],
    null,
  ])
  desk.outbox.edit(idOf(desk, 0))
  expect(desk.draft.getState()).toMatchObject({ text: 'before and after', signedOut: { text: 'before' } })
})

describe('whatever happens', () => {
  it('each word is on the disk once, on its way into the queue and out of it', async () => {
    const desk = createDesk({ realDisk: true })
    desk.outbox.show({
      follow() {},
      restore: (text, images) =>
        desk.draft.setState({ text, items: images.map(({ mime, dataBase64 }) => imageItemFromData(mime, dataBase64)) }),
    })
    // A random id can't turn up in the records by chance, so counting it counts the copies of the
    // draft.
    const words = crypto.randomUUID()
    desk.begin()
    desk.write(words)
    // The words must be stored before the watching starts, or an early write would be seen with no
    // copy at all.
    await flushDraft(desk.scope)
    const found: number[] = []
    // Splitting at the words gives one part more than there are copies.
    afterEachWrite((records) => found.push(records.split(words).length - 1))
    // The second round starts from words that came back out of the queue, not from words that were
    // typed.
    for (let round = 0; round < 2; round++) {
      await desk.press('send', undefined, [picture])
      expect([desk.queued(), desk.draft.getState().text]).toEqual([[words], ''])
      desk.outbox.edit(idOf(desk, 0))
      await expect.poll(desk.queued).toEqual([])
      await flushDraft(desk.scope)
      expect(desk.draft.getState()).toMatchObject({ text: words, items: [{ kind: 'image' }] })
    }
    // The first part makes sure that writes were seen at all. The second allows exactly one copy
    // after each: 0 would be lost words, 2 would be words said twice.
    expect([found.length > 3, new Set(found)]).toEqual([true, new Set([1])])
  })

  it.each(Array.from({ length: 40 }, (_, n) => n + 1))('each word is in exactly one place (seed %i)', async (seed) => {
    let state = seed * 7919
    // The same seed replays the same run, which `Math.random` could not do. With seed 1 the state
    // goes from 7919 to 382258049, and `below(17)` gives 10, the deed that moves an item. The
    // products stay far below 2^53, so they are exact.
    const below = (limit: number) => (state = (state * 48271) % 2147483647) % limit
    let desk = createDesk()
    const words: string[] = []

    const say = (how: 'send' | 'steer') => {
      const { sending, text } = desk.draft.getState()
      if (sending) return
      // A new word is made up only for an empty draft; otherwise the words already there are
      // pressed again. The dot keeps 'w1.' from being found in 'w10.'.
      if (text === '') words.push(`w${words.length}.`)
      void desk.press(how, text === '' ? words.at(-1) : undefined)
    }
    // Deeds listed twice come up twice as often. They read `desk` when they run, so they act on
    // the new page after the last deed has replaced it.
    const deeds = [
      ...[() => say('send'), () => say('send'), () => say('steer'), () => say('steer')],
      ...[() => desk.end(), () => desk.end('interrupted'), () => desk.outbox.tryAgain()],
      ...[() => desk.outbox.steerWaiting(below(2) === 0), () => desk.outbox.stop()],
      // Words in doubt that a person takes back by hand are theirs to judge.
      () =>
        desk.outbox.queue.getState().items[0]?.tried === undefined &&
        desk.queued()[0] &&
        desk.outbox.edit(idOf(desk, 0)),
      () => desk.queued().length > 1 && desk.outbox.move(idOf(desk, 1), -1),
      () => (desk.line = (['well', 'well', 'deaf', 'mute'] as const)[below(4)]!),
      () => (desk.holdsEvents ? desk.releaseEvents() : (desk.holdsEvents = true)),
      () => (desk.canSave = below(4) > 0),
      () => (desk.isBusy = !desk.isBusy),
      () => desk.listen(),
      () => desk.holdsEvents || (desk = createDesk({}, desk.close())),
    ]
    for (let step = 0; step < 80; step++) {
      deeds[below(deeds.length)]!()
      // Half of the choices let no time pass, so deeds fall into the middle of requests and saves.
      // The long ones give timers a chance to run out.
      await desk.fake.wait([0, 0, 500, 5000][below(4)])
    }

    // Everything works again from here on, since the count is only fair when no words are stuck
    // behind a bad line.
    Object.assign(desk, { line: 'well', canSave: true, isBusy: false })
    desk.listen()
    desk.releaseEvents()
    await desk.settle()
    // Empties the draft and the queue by sending, retrying and ending turns. The limit of 60 turns
    // words that never leave into a failed comparison instead of an endless loop.
    for (let round = 0; round < 60 && (desk.queued().length > 0 || desk.draft.getState().text); round++) {
      if (desk.draft.getState().text) say('send')
      desk.outbox.tryAgain()
      await endTurn(desk)
    }
    // Words given back to the person count as a place too. A word that was lost, heard twice, or
    // both heard and given back makes the sorted lists differ.
    const places = [...desk.heard, ...desk.restored.map(({ text }) => text)]
    expect(
      places
        .join(' ')
        .match(/w\d+\./g)
        ?.sort(),
    ).toEqual(words.sort())
  })
})
