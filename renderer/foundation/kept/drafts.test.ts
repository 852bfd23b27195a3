/*
 * Runs drafts, queues and their records together against IndexedDB and the page, where only the
 * answers of a server and, for a full disk, the database's `put` are replaced. A test writes into
 * a store, lets a draft be sent, moved, adopted or cleared, and then compares the store with the
 * record on the disk. Stores and database outlive a single test, so tests keep apart by scopes
 * from `newScope` or by names of their own. Where a store takes over a change of its record only
 * later, the test polls instead of reading once.
 */
import { afterEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { RequestEnvelope, RequestResult } from '#core/records/requests.ts'
import { type AttachmentItem, imageItemFromData } from '#renderer/foundation/attachments/items.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { CommandOutcome, ThreadCommands } from '#renderer/foundation/thread/types.ts'
import { adoptRecords, clearRecords } from './adoptRecords.ts'
import { sendCloudDraft } from './cloudDraft.ts'
import { focusComposerAfterAction, setActiveComposer } from './composer.ts'
import { type ComposerProblem, type ComposerResult, isEmptyDraft } from './draft.ts'
import {
  clearIfSame,
  composerOutcome,
  composerSending,
  composerStore,
  draftScope,
  flushDraft,
  holdDraft,
  prepareDraft,
  rewritten,
  written,
} from './drafts.ts'
import { firstTurn, handBack } from './handOver.ts'
import { moveWords } from './moveWords.ts'
import { approveQueuedRetry, enqueue, hasQueuedMessages, queueStore } from './queues.ts'
import { flushRecords, forgetConversation, readRecord, readRecordsWithPrefix, writeRecord } from './records.ts'

/**
 * Counts on through the whole run, c1, c2 and so forth. A number used twice would bring back the
 * store and the record that an earlier test has left.
 */
let conversations = 0
const newScope = (person: string | null = 'me') => draftScope(person, `c${++conversations}`)
const text = (scope: string) => composerStore(scope).getState().text
/**
 * Goes past the store to the disk. Undefined means that there is no record, which is also how an
 * emptied draft is kept.
 */
const stored = (scope: string) => readRecord(`draft:${scope}`)
const error = (key: 'composer.save_failed' | 'outcome.busy' | 'outcome.not_sent' | 'outcome.not_allowed') => ({
  kind: 'error',
  message: translate(key),
})

/**
 * Sets the text and items directly, without `rewritten`. Even while a draft is being sent, the
 * words therefore land in `text` and not in `next`.
 */
function write(scope: string, words: string, items: AttachmentItem[] = []) {
  composerStore(scope).setState({ text: words, items })
  return composerStore(scope).getState()
}

/** As the field does it. */
const edit = (scope: string, words: string) =>
  composerStore(scope).setState((state) => rewritten(state, { text: words, items: [] }))

/**
 * The `!` holds only while the disk takes the draft and nobody changes it during the preparation,
 * since `prepareDraft` answers null otherwise.
 */
const prepared = async (scope: string, words = 'Hello', items: AttachmentItem[] = []) =>
  (await prepareDraft(scope, write(scope, words, items)))!

/**
 * From here to the end of the test, whatever puts a value into the database fails, while reading
 * and deleting go on working. The warning is silenced because the database logs an error that is
 * thrown in the callback of a request.
 */
function fullDisk() {
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
}
// The mocks go first: with `put` still throwing, the flush could not write what a test with a full
// disk has left. Returning the promise makes the next test wait for that writing.
afterEach(() => {
  vi.restoreAllMocks()
  return flushRecords()
})

describe('a draft that is about to be sent', () => {
  it('is on the disk with its key, and keeps it for another try', async () => {
    const scope = newScope()
    const draft = await prepared(scope)
    expect(draft.operationKey).toMatch(/^vl-/)
    expect(await stored(scope)).toMatchObject({ text: 'Hello', operationKey: draft.operationKey })
    // The words are the same, so the second preparation must give the same key and not a new one.
    // By that key another try is known to be the same message.
    expect(await prepareDraft(scope, draft)).toEqual(draft)
  })

  it('gets no key when it has changed meanwhile, or can’t be kept', async () => {
    const scope = newScope()
    const preparing = prepareDraft(scope, write(scope, 'Hello'))
    // Comes after the preparation has begun and before it is awaited. The store then no longer
    // holds the words that were handed in, so the answer is null and no key may stay behind for
    // the new words.
    write(scope, 'Hello again')
    expect([await preparing, composerStore(scope).getState().operationKey]).toEqual([null, null])
    fullDisk()
    expect(await prepareDraft(scope, write(scope, 'more'))).toBeNull()
  })
})

/**
 * `joinTexts` drops what stands at the target and takes the moved text alone. That loses nothing,
 * because `isWanted` lets the move happen only into an empty draft.
 */
const carryDraft = (from: string, to: string, wanted = true) =>
  moveWords({ from, to, isWanted: (there) => wanted && isEmptyDraft(there), joinTexts: (_, moved) => moved })

/**
 * Sets the flag by hand, as if a send were under way. It has to be taken back, since the store
 * lives on and `composerSending` asks without naming a scope.
 */
function beginSending(scope: string) {
  composerStore(scope).setState({ sending: true })
  onTestFinished(() => composerStore(scope).setState({ sending: false }))
}

describe('a draft without a place', () => {
  // `prepare` runs between the writing and the move, so it can put either scope into the state
  // that a case needs. The answer is the text of the source, then that of the target.
  const carry = async (prepare: (from: string, to: string) => unknown, wanted = true) => {
    const [from, to] = [newScope(), newScope()]
    write(from, 'carried')
    await prepare(from, to)
    await carryDraft(from, to, wanted)
    return [text(from), text(to)]
  }

  it('goes along into an empty one, and is then on the disk there alone', async () => {
    // The callback serves only to get hold of the two scopes, which `carry` makes itself.
    const scopes: string[] = []
    expect(await carry((...given) => scopes.push(...given))).toEqual(['', 'carried'])
    expect([await stored(scopes[0]!), await stored(scopes[1]!)]).toMatchObject([undefined, { text: 'carried' }])
  })

  // A row without a third value leaves `wanted` undefined, and so `carry` falls back to true. Only
  // the third row refuses the move through it.
  it.each<[string, (from: string, to: string) => unknown, boolean?]>([
    ['something stands there', (_, to) => write(to, 'mine')],
    ['it is being sent', beginSending],
    ['nobody wants it any more', () => {}, false],
    ['it can’t be kept there', fullDisk],
  ])('stays when %s', async (_, prepare, wanted) => {
    // Looks at the source alone, because the target differs by row: in the first it holds "mine",
    // in others nothing.
    expect((await carry(prepare, wanted))[0]).toBe('carried')
  })
})

describe('a draft with a picture', () => {
  const picture = imageItemFromData('image/png', 'QUJD')
  const items = (scope: string) => composerStore(scope).getState().items

  // Two views hold the draft. When the first lets go, the picture stays in memory; when the second
  // does, it is taken out, while the text remains. A new hold has to read the picture from the
  // disk, hence the poll.
  it('keeps only its words in memory once the last view has gone', async () => {
    const scope = newScope()
    write(scope, 'Look', [picture])
    const [one, other] = [holdDraft(scope), holdDraft(scope)]
    await one()
    expect(items(scope)).toEqual([picture])
    await other()
    expect([text(scope), items(scope)]).toEqual(['Look', []])
    holdDraft(scope)
    await expect.poll(() => items(scope)).toEqual([picture])
  })

  it('is carried whole out of a view that has just gone', async () => {
    const [from, to] = [newScope(), newScope()]
    write(from, 'Look', [picture])
    await flushDraft(from)
    // Lets go without awaiting, so the picture may be on its way out of memory while the move
    // begins. The flush before it has put the picture on the disk, from where the move can still
    // get it.
    holdDraft(from)()
    holdDraft(to)
    await carryDraft(from, to)
    expect([text(to), items(to), await stored(from)]).toEqual(['Look', [picture], undefined])
  })

  // The words of the account come first and those written before signing in go below them: "then"
  // and "now" become "then\nnow". The picture has to come along with its words.
  it('joins the draft of somebody who signs in', async () => {
    const [before, theirs] = [draftScope(null, 'pictured'), draftScope('painter', 'pictured')]
    write(before, 'now', [picture])
    write(theirs, 'then')
    await adoptRecords('painter')
    await expect.poll(() => [text(theirs), items(theirs)]).toEqual(['then\nnow', [picture]])
  })
})

describe('the first message of a conversation', () => {
  // Prepares a draft in one scope and starts its conversation in another. What must be true before
  // anything is sent is checked inside the callback, the one moment when the words have moved and
  // the send hasn't ended.
  async function begin(send: Parameters<typeof firstTurn>[3]) {
    const [from, to] = [newScope(), newScope()]
    const draft = await prepared(from)
    const result = await firstTurn(from, to, draft, async () => {
      // Nothing leaves before the new place has the words and the old one hasn't.
      expect([await stored(from), await stored(to)]).toMatchObject([undefined, { operationKey: draft.operationKey }])
      expect([composerSending(), text(from), text(to)]).toEqual([true, '', 'Hello'])
      return send()
    })
    return { result, from, to, draft }
  }

  // `firstTurn` turns a rejection of the callback into `outcome.not_sent`, so an expectation that
  // fails inside `begin` would show here as a result other than ok.
  it('is gone from both drafts once it is sent', async () => {
    const { result, from, to } = await begin(async () => ({ kind: 'ok' }))
    expect([result, text(from), text(to), composerSending()]).toEqual([{ kind: 'ok' }, '', '', false])
    expect(await stored(to)).toBeUndefined()
  })

  it('stays in the conversation with its problem when it isn’t', async () => {
    const { result, to } = await begin(() => Promise.reject(new Error('gone')))
    expect(result).toEqual(error('outcome.not_sent'))
    expect(composerStore(to).getState()).toMatchObject({ text: 'Hello', problem: result, sending: false })
  })

  // "Hello" was sent, but by the time the send succeeds the store holds "Hello and more". These
  // are no longer the words that were sent, so the whole text stays, the sent part included.
  it('leaves what was written while it was under way', async () => {
    const [from, to] = [newScope(), newScope()]
    await firstTurn(from, to, await prepared(from), async () => {
      write(to, 'Hello and more')
      return { kind: 'ok' }
    })
    expect(text(to)).toBe('Hello and more')
  })

  // While the source is marked as sending, an edit goes to `next`: "Hello" stays the message and
  // "and more" waits behind it. The edit at the target comes while the move is under way and joins
  // below, as "and more\nand on". The refusal then keeps the message, so `written` gives all three
  // lines.
  it('takes along what was written since', async () => {
    const [from, to] = [newScope(), newScope()]
    const draft = await prepared(from)
    beginSending(from)
    edit(from, 'and more')
    let kept: unknown
    const result: ComposerResult = { kind: 'error', message: 'Refused' }
    const begun = firstTurn(from, to, draft, async () => {
      kept = [await stored(from), await stored(to)]
      return result
    })
    // Somebody has found the conversation already.
    edit(to, 'and on')
    await begun
    expect(kept).toMatchObject([undefined, { text: 'Hello', next: { text: 'and more\nand on' } }])
    expect(written(composerStore(to).getState()).text).toBe('Hello\nand more\nand on')
  })

  it('waits while another one is tried there, and goes nowhere when it can’t be kept', async () => {
    const [from, to] = [newScope(), newScope()]
    const draft = await prepared(from)
    const send = vi.fn()
    // The target now has a prepared draft with a key of its own. Moving "Hello" there would mix
    // two messages, so the answer is busy and both texts stay where they are.
    await prepared(to, 'another')
    expect(await firstTurn(from, to, draft, send)).toEqual(error('outcome.busy'))
    expect([text(from), text(to)]).toEqual(['Hello', 'another'])
    fullDisk()
    // A fresh target, so that only the full disk stands in the way. The words stay in the source,
    // `send` has still not been called, and no sending flag remains.
    expect(await firstTurn(from, newScope(), draft, send)).toEqual(error('composer.save_failed'))
    expect([text(from), send.mock.calls.length, composerSending()]).toEqual(['Hello', 0, false])
  })
})

it('comes back from a conversation that is taken away, with the letters that are typed at that moment', async () => {
  const [thread, home] = [newScope(), newScope()]
  write(thread, 'first\nsec')
  const problem: ComposerProblem = { kind: 'error', message: 'The folder is gone.' }
  // The letters arrive in three places: the thread holds "first\nsec", the next line adds "o"
  // there while the way back has begun, and the callback adds "nd" to what home holds by then.
  // Only if none of them is lost does home read "first\nsecond".
  const isBack = handBack(thread, home, { text: 'first', items: [] }, problem, () => write(home, `${text(home)}nd`))
  write(thread, `${text(thread)}o`)
  await isBack
  expect([text(home), text(thread), await stored(thread)]).toEqual(['first\nsecond', '', undefined])
  // The problem is looked for in the store alone, because the record of a draft doesn't keep it.
  expect([await stored(home), composerStore(home).getState()]).toMatchObject([{ text: 'first\nsecond' }, { problem }])
})

describe('a draft for a shared conversation', () => {
  it('uploads each file once, however often it is sent', async () => {
    // The scope must be made of the same account and conversation that `sendCloudDraft` gets
    // below. Otherwise the ids of the uploads would be noted in another draft.
    const scope = draftScope('me', 'shared')
    const files = [imageItemFromData('image/png', 'QUJD'), imageItemFromData('image/png', 'REVG')]
    const draft = await prepared(scope, 'Look', files)
    const uploads: RequestEnvelope[] = []
    // The first file is taken as f1, the second is refused with 503, and the second try gets f2
    // for it. That makes three requests, with the keys of the first file, the second and the
    // second again. A fourth would find no answer and count as failed.
    const answers: RequestResult[] = [1, 0, 2].map((id) =>
      id ? { status: 201, body: { file: { id: `f${id}`, version: 1 } } } : { status: 503, body: null },
    )
    const sendMessage = vi.fn(async (): Promise<CommandOutcome> => ({ kind: 'queued', message: null }))
    const request = async (envelope: RequestEnvelope) => {
      uploads.push(envelope)
      return answers[uploads.length - 1]!
    }
    const send = () => sendCloudDraft({ request }, 'me', 'shared', { sendMessage }, 'Look', draft, 'high')

    expect(await send()).toEqual({
      kind: 'error',
      message: translate('composer.cloud_file_failed', { name: files[1]!.name }),
    })
    expect(sendMessage).not.toHaveBeenCalled()
    expect(await send()).toEqual({ kind: 'ok' })
    expect(uploads.map(({ operationKey }) => operationKey)).toEqual([files[0]!.id, files[1]!.id, files[1]!.id])
    const refs = [1, 2].map((id) => ({ fileId: `f${id}`, version: 1 }))
    expect(sendMessage).toHaveBeenCalledExactlyOnceWith('Look', 'high', undefined, [], draft.operationKey, refs)
    // Without an account the draft is refused before anything is uploaded or sent, although its
    // files are known by now.
    expect(await sendCloudDraft({ request }, null, 'shared', { sendMessage }, '', draft)).toEqual(
      error('outcome.not_allowed'),
    )
  })

  // Both outcomes bring a `retry`, but only the stale one may hand it on. Its result goes through
  // the same translation, so "sent" becomes ok.
  it('can be tried again only when nothing has happened', async () => {
    const retry = async (): Promise<CommandOutcome> => ({ kind: 'sent', message: null })
    const failed = composerOutcome({ kind: 'stale', message: 'Changed', retry })
    expect(failed).toMatchObject({ kind: 'error', message: 'Changed' })
    expect(await (failed.kind === 'error' && failed.retry?.())).toEqual({ kind: 'ok' })
    expect(composerOutcome({ kind: 'busy', message: 'Busy', retry })).toEqual({ kind: 'error', message: 'Busy' })
  })
})

describe('when the person changes', () => {
  const item = (id: string) => ({ id: `vl-queued-${id}`, text: id, images: [] })

  it('takes what they left unsent, and nothing of others', async () => {
    const [mine, theirs] = [newScope('leaving'), newScope('staying')]
    write(mine, 'mine')
    write(theirs, 'theirs')
    queueStore(mine).setState({ items: [item('a')] })
    // This draft has no open store, only a record. Clearing must therefore look through the
    // database as well and not just empty the stores it knows.
    const unopened = newScope('leaving')
    await writeRecord(`draft:${unopened}`, { text: 'earlier', items: [] })
    await writeRecord('file-editor:["leaving","/work","a.txt"]', { text: 'unsaved' })
    await flushRecords()
    expect([hasQueuedMessages('leaving'), hasQueuedMessages('staying')]).toEqual([true, false])
    const heard = vi.fn()
    // With `once` the listener is gone after the first event, so the count below tells that the
    // event came, not how often.
    addEventListener('ridavuz:clear-records', heard, { once: true })

    expect(await clearRecords('leaving')).toBe(true)
    expect([text(mine), text(theirs), hasQueuedMessages('leaving')]).toEqual(['', 'theirs', false])
    expect([await stored(mine), await stored(unopened)]).toEqual([undefined, undefined])
    expect(await stored(theirs)).toMatchObject({ text: 'theirs' })
    expect(await readRecord('file-editor:["leaving","/work","a.txt"]')).toEqual({ text: 'unsaved' })
    expect(heard).toHaveBeenCalledTimes(1)
  })

  // Three meetings at once: an empty draft takes the words as they are, a filled one gets them
  // below its own, and a queue gets the adopted entry behind its own and is paused. The unsaved
  // text of the file editor is not adopted and stays under null.
  it('gives somebody who signs in what was written before', async () => {
    const [open, both, queued] = ['open', 'both', 'queued']
    const of = (person: string | null, conversation: string) => draftScope(person, conversation)
    write(of(null, open), 'written before')
    write(of('new', open), '')
    write(of(null, both), 'now')
    write(of('new', both), 'then')
    queueStore(of(null, queued)).setState({ items: [item('now')] })
    queueStore(of('new', queued)).setState({ items: [item('then')] })
    for (const [person, words] of [
      [null, 'a'],
      ['new', 'b'],
    ]) {
      await writeRecord(`file-editor:${JSON.stringify([person, '/work', 'a'])}`, { text: words })
    }
    expect(await adoptRecords('new')).toBe(true)
    await vi.waitFor(() => {
      expect([text(of('new', open)), text(of(null, open))]).toEqual(['written before', ''])
      expect([text(of('new', both)), text(of(null, both))]).toEqual(['then\nnow', ''])
      expect(queueStore(of('new', queued)).getState()).toMatchObject({
        items: [{ text: 'then' }, { text: 'now' }],
        paused: true,
      })
    })
    expect(await readRecord('file-editor:[null,"/work","a"]')).toEqual({ text: 'a' })
  })

  // The last column is what returns to this computer after signing out. Growing or correcting the
  // text doesn't matter: "Before!" still leaves "before". Sending it or emptying the field ends
  // that, so that neither a sent message nor the later "after" comes back.
  it.each<[string, string, (scope: string) => unknown, string]>([
    ['is as it was', '', () => {}, 'before'],
    ['has grown', '', (scope) => composerStore(scope).setState({ text: 'before and after' }), 'before'],
    ['was corrected', '', (scope) => composerStore(scope).setState({ text: 'Before!' }), 'before'],
    ['stands below theirs', 'theirs', () => {}, 'before'],
    ['was sent', '', async (scope) => clearIfSame(composerStore(scope), await prepared(scope, text(scope))), ''],
    ['gave way to another', '', (scope) => ['', 'after'].map((words) => edit(scope, words)), ''],
  ])('leaves on this computer what was written there before they came: it %s', async (what, theirs, goOn, left) => {
    // The description of the row serves as the name of the conversation, which keeps the rows
    // apart although they share one person.
    const [here, scope] = [null, 'guest'].map((person) => draftScope(person, what)) as [string, string]
    write(scope, theirs)
    write(here, 'before', [imageItemFromData('image/png', 'QUJD')])
    await adoptRecords('guest')
    await expect.poll(() => text(scope)).toContain('before')
    await goOn(scope)
    await clearRecords('guest')
    await expect.poll(() => [text(here), composerStore(here).getState().items.length]).toEqual([left, left ? 1 : 0])
    expect([text(scope), await readRecordsWithPrefix(`draft:${scope}`)]).toEqual(['', []])
    // The next one who comes takes it over, and leaves it again.
    await adoptRecords('next')
    // The second round shows that words which have come back are marked anew as written while
    // signed out. Without that, they would go with the next person who leaves.
    await expect.poll(() => text(draftScope('next', what))).toBe(left)
    await clearRecords('next')
    await expect.poll(() => text(here)).toBe(left)
  })

  it('has a form come along, and leaves here what it was before they came', async () => {
    const key = (person: string | null) => `draft:${draftScope(person, 'mission /work')}:form`
    await writeRecord(key(null), { goal: 'before' })
    await adoptRecords('planner')
    const taken = await readRecord(key('planner'))
    expect(taken).toMatchObject({ goal: 'before' })
    // Spreads the adopted record first, to keep whatever the adoption has noted in it beside the
    // goal. The exact comparison after the clearing shows that only the earlier form returns,
    // without such a note.
    await writeRecord(key('planner'), { ...(taken as object), goal: 'before and theirs' })
    await writeRecord(`draft:${draftScope('planner', 'mission /other')}:form`, { goal: 'theirs' })
    await clearRecords('planner')
    expect(await readRecord(key(null))).toEqual({ goal: 'before' })
    expect(await readRecordsWithPrefix('draft:["planner"')).toEqual([])
    expect(await readRecord(`draft:${draftScope(null, 'mission /other')}:form`)).toBeUndefined()
  })

  // The key of a stash names nobody as "local", not as null. Unlike a draft, an entry that the
  // person added after signing in also outlasts the clearing, so two values are found.
  it('has what was set aside come along, and go back to this computer with them', async () => {
    const key = (person: string) => `prompt-stash:${person}:%2Fwork:a`
    await writeRecord(key('local'), { text: 'before' })
    await adoptRecords('stasher')
    await writeRecord(`${key('stasher')}2`, { text: 'theirs' })
    expect([await readRecord(key('local')), await readRecord(key('stasher'))]).toMatchObject([
      undefined,
      { text: 'before' },
    ])
    await clearRecords('stasher')
    expect((await readRecordsWithPrefix('prompt-stash:')).map(({ value }) => value)).toEqual([
      { text: 'before' },
      { text: 'theirs' },
    ])
  })

  // The adopted queue entry returns without "own", which was added after signing in. The moved
  // draft returns under "to" and not under "from": what was written before signing in is
  // remembered with the words, wherever they go.
  it('leaves there what waits in the queue, or was moved to another place', async () => {
    const of = (person: string | null, place: string) => draftScope(person, place)
    const queued = (scope: string) =>
      queueStore(scope)
        .getState()
        .items.map(({ text }) => text)
    queueStore(of(null, 'line')).setState({ items: [item('before')] })
    write(of(null, 'from'), 'moved')
    await adoptRecords('guest')
    await expect.poll(() => queued(of('guest', 'line'))).toEqual(['before'])
    enqueue(queueStore(of('guest', 'line')), item('own'))
    await carryDraft(of('guest', 'from'), of('guest', 'to'))
    await clearRecords('guest')
    await expect.poll(() => queued(of(null, 'line'))).toEqual(['before'])
    await expect.poll(() => text(of(null, 'to'))).toBe('moved')
    expect(hasQueuedMessages('guest')).toBe(false)
  })

  // The disk has "hello w" and the store already "hello wor" when the adoption begins. The longer
  // text must show in the new scope before anything is awaited, even where "then" still waits on
  // the disk. Letters typed during and after the adoption are kept, and "then" ends up above them.
  it.each([null, 'then'])('lets somebody who signs in finish the word, beside "%s"', async (theirs) => {
    const [before, scope] = [null, 'finisher'].map((person) => draftScope(person, `${theirs}`)) as [string, string]
    if (theirs !== null) await writeRecord(`draft:${scope}`, { text: theirs, items: [] })
    write(before, 'hello w')
    await flushDraft(before)
    write(before, 'hello wor')
    const adopted = adoptRecords('finisher')
    expect(text(scope), 'at once').toBe('hello wor')
    write(scope, 'hello worl')
    await adopted
    // Adds to the text as it stands now, because "then" may have come in above it meanwhile.
    // Setting a fixed text here would take that out again.
    write(scope, `${text(scope)}d`)
    await flushDraft(scope)
    await expect.poll(() => text(scope)).toBe(theirs === null ? 'hello world' : 'then\nhello world')
    expect([await stored(scope), await stored(before)]).toMatchObject([{ text: text(scope) }, undefined])
  })

  it('forgets what was written for a conversation that is gone', async () => {
    const scope = newScope()
    write(scope, 'unsent')
    queueStore(scope).setState({ items: [item('a')] })
    await flushRecords()
    await forgetConversation(scope)
    // The queue is asked for by person, and `newScope` uses "me". A test that leaves a queued
    // message for "me", as the last one does, has to come after this one.
    expect([text(scope), await stored(scope), hasQueuedMessages('me')]).toEqual(['', undefined, false])
  })
})

it('gives the focus back to the composer, but not from under something that asks', async () => {
  const focus = vi.fn()
  setActiveComposer({ focus, insert: () => {} })
  const menu = document.createElement('div')
  menu.role = 'menu'
  document.body.append(menu)
  onTestFinished(() => {
    menu.remove()
    setActiveComposer(null)
  })
  // `focusComposerAfterAction` waits two frames. These two are asked for right after it, and the
  // timeout then lets the callbacks of the second frame finish before anything is checked.
  const frames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(() => setTimeout(done))))
  focusComposerAfterAction()
  await frames()
  expect(focus).not.toHaveBeenCalled()
  // The menu stays in the page but no longer counts as open. The first call was dropped and not
  // put off, so the focus needs another one.
  menu.dataset['closed'] = ''
  focusComposerAfterAction()
  await frames()
  expect(focus).toHaveBeenCalledTimes(1)
})

it('keeps a draft in one store, and one without a scope nowhere', async () => {
  const scope = newScope()
  // One scope has to give the same store again, or two views of a draft would drift apart. Without
  // a scope there is nothing to find it by, so two calls give two stores.
  expect(composerStore(scope)).toBe(composerStore(scope))
  expect(composerStore()).not.toBe(composerStore())
  expect(await flushDraft(scope)).toBe(true)
})

it('lets the words that ask for a stopped call again wait in the queue', async () => {
  const approveAutoReviewBlock: ThreadCommands['approveAutoReviewBlock'] = async (_, onRetry) => {
    await onRetry?.('Do it again')
    return { kind: 'already', message: null }
  }
  await approveQueuedRetry({ approveAutoReviewBlock }, 'me', 'retried', 'digest')
  // Read once and without polling: when `approveQueuedRetry` is done, the words must already be on
  // the disk and not only in the store of the queue.
  const queue = await readRecord(`queue:${draftScope('me', 'retried')}`)
  expect(queue).toMatchObject({ items: [{ text: 'Do it again', images: [] }] })
})
