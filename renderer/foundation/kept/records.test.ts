/*
 * Tests how stores are kept in a browser database, by one window or by two that share a place. A
 * test opens windows, changes a store or writes the database directly, waits with a flush or by
 * polling, and compares the store with its record. Windows of one place meet in the database, so a
 * test that must stand alone takes a new place. Spies play the full disk, the unreadable file or
 * the change that comes at an awkward moment, and those on globals are put back when the test
 * ends.
 */
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createStore } from 'zustand/vanilla'
import { createTestClock } from '#core/clock.ts'
import type { AttachmentItem } from '#renderer/foundation/attachments/items.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { createRecords } from './createRecords.ts'
import { createDatabase } from './database.ts'
import { type DraftWords, draftCodec, emptyWords } from './draftRecord.ts'
import { mergeTexts } from './mergeTexts.ts'
import { type QueueState, queueCodec } from './queues.ts'

/**
 * The counter keeps places apart within a run, the random part keeps them apart from databases
 * that an earlier run may have left behind.
 */
let places = 0
const newPlace = () => `test-${++places}-${Math.random()}`

/** A window of the application: windows of one place share its database. */
function openWindow(place = newPlace()) {
  // Each window has its own database object and its own clock, so advancing the clock of one
  // doesn't end the waits of the other.
  const database = createDatabase(place)
  const clock = createTestClock()
  const records = createRecords({ database, clock })
  // The store is bound at once, but its record is read asynchronously. Tests that need that
  // reading finished await flushRecord before they go on. As setState merges, type leaves the
  // items alone.
  const draft = (key = 'draft:["me","c"]') => {
    const store = createStore<DraftWords>(() => emptyWords)
    records.keep(store, key, draftCodec)
    return { store, type: (text: string) => store.setState({ text }), text: () => store.getState().text }
  }
  const queue = (key = 'queue:["me","c"]') => {
    const store = createStore<QueueState>(() => ({ items: [], paused: false }))
    records.keep(store, key, queueCodec)
    return store
  }
  return { ...records, database, clock, draft, queue }
}

/**
 * The default key of draft(), repeated so that tests can flush and read the record. One test below
 * shadows it with the key of a queue.
 */
const key = 'draft:["me","c"]'
/**
 * How a draft of words alone looks in its record, to be compared with toEqual.
 */
const saved = (text: string) => ({ text, uploaded: {}, items: [] })
/**
 * The url is made of the same mime and dataBase64 that stand beside it, so a picture rebuilt from
 * its record can be compared as a whole.
 */
const image = (id: string): AttachmentItem => ({
  id,
  kind: 'image',
  name: `${id}.png`,
  mime: 'image/png',
  dataBase64: 'QUJD',
  bytes: 3,
  url: 'data:image/png;base64,QUJD',
})

/** Its content goes into the record. */
const script: AttachmentItem = {
  ...{ id: 'script', kind: 'file', name: 'run.sh', path: 'run.sh' },
  source: { mime: 'text/plain', dataBase64: 'QUJD', bytes: 3 },
}

/** Counts the writes of a window's database, and lets them fail while there is no room. */
function watchWrites() {
  // Taken before the spy is set, since the replacement calls it. Read afterwards, it would be the
  // spy itself and call itself without end.
  const original = IDBObjectStore.prototype.put
  const watch = { count: 0, isFull: false }
  // Sits on the prototype, so it counts the puts of all windows that are open in the test. A
  // refused put counts too, and a deletion doesn't. It must be a plain function, because the real
  // put needs the object store as its this.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...args) {
    watch.count++
    if (watch.isFull) throw new DOMException('full', 'QuotaExceededError')
    return original.apply(this, args)
  })
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Runs whether the test passes or fails, and takes back the other spies of the test as well. It
  // needs a running test, so watchWrites can't be called outside one.
  onTestFinished(() => void vi.restoreAllMocks())
  return watch
}

it('tells that the browser had to begin anew, and writes again what stores still hold', async () => {
  const place = newPlace()
  const { draft, database, flushRecord } = openWindow(place)
  const { store, type, text } = draft()
  // Set before the words, so that the one flush below covers both the picture and the text.
  store.setState({ items: [image('a')] })
  type('still here')
  await flushRecord(key)
  const lost = vi.fn()
  database.onLost(lost)
  // Stands for the browser, which replaces a damaged database by an empty one.
  vi.spyOn(IDBVersionChangeEvent.prototype as { dataLoss?: string }, 'dataLoss', 'get').mockReturnValue('total')
  onTestFinished(() => void vi.restoreAllMocks())
  // IndexedDB reports success only once no connection to the place is open, so this would hang if
  // the window held on to its own.
  await new Promise((done) => (indexedDB.deleteDatabase(place).onsuccess = done))

  // The next access has to open the database anew, and that is when the loss can be noticed. Which
  // key is read doesn't matter.
  await database.readRecord('any')
  // Polled, because the stores are written again on their own and the reading above doesn't wait
  // for it.
  await expect.poll(() => database.readRecord(key)).toMatchObject({ text: 'still here', items: [{ id: 'a' }] })
  // A picture lies beside its draft, under the key of the draft, a colon and its id. It has to be
  // written again too, not just the words.
  expect(await database.readRecord(`${key}:a`)).toBeInstanceOf(Blob)
  expect([lost.mock.calls.length, text(), store.getState().items]).toEqual([1, 'still here', [image('a')]])
})

describe('a store with a record', () => {
  it('is written at the first key, and once more for all that were typed meanwhile', async () => {
    const { draft, flushRecord, database, hasPendingRecords } = openWindow()
    const { type } = draft()
    // Ends the first reading, so that what is counted below comes from typing alone.
    await flushRecord(key)
    const writes = watchWrites()
    for (let length = 1; length <= 20; length++) type('x'.repeat(length))
    // A real timeout, not the test clock: it gives the first write a chance to get under way
    // before the last word comes.
    await new Promise((later) => setTimeout(later))
    type('later')
    expect(hasPendingRecords()).toBe(true)
    expect(await flushRecord(key)).toBe(true)
    // Twenty-one changes may cost two puts at most, and just the last of them has to be on the
    // disk. A fixed count would depend on how far the first write had come.
    expect([writes.count <= 2, hasPendingRecords()]).toEqual([true, false])
    expect(await database.readRecord(key)).toEqual(saved('later'))
    // An emptied draft loses its record. It isn't stored as an empty one, so reading gives
    // undefined.
    type('')
    await flushRecord(key)
    expect(await database.readRecord(key)).toBeUndefined()
  })

  it('waits a moment with what is large, but not with a flush', async () => {
    const { draft, flushRecord, flushRecords, clock, database } = openWindow()
    const { store, type } = draft()
    await flushRecord(key)
    const writes = watchWrites()
    // The content of the file goes into the record itself, which is what makes this draft large.
    store.setState({ items: [script] })
    await clock.advance(1000)
    type('beside it')
    // The wait counts from the first change, and typing doesn't start it again: the file came at 0
    // and the words at 1000, nothing is written at 1499, and at 1500 both go in one write.
    await clock.advance(499)
    expect(writes.count).toBe(0)
    await clock.advance(1)
    // The clock merely starts the write. IndexedDB finishes it in real time, so the result has to
    // be waited for.
    await vi.waitFor(async () => expect(await database.readRecord(key)).toMatchObject({ text: 'beside it' }))
    expect(writes.count).toBe(1)
    type('and at the end')
    expect(await flushRecords()).toBe(true)
    // The flush wrote at once and left no timer behind that would write the same again.
    expect([writes.count, clock.waiting]).toEqual([2, 0])
  })

  it('doesn’t write what is large at each key, when typing is quicker than the disk', async () => {
    const { draft, clock, database, flushRecords, flushRecord, hasPendingRecords } = openWindow()
    const { store, type } = draft()
    await flushRecord(key)
    store.setState({ items: [script] })
    await flushRecord(key)
    const { changeRecords } = database
    // Types after the write is done but before its caller hears of it, so the store has moved on
    // by the time the write is reported.
    const writes = vi.spyOn(database, 'changeRecords').mockImplementationOnce(async (...change) => {
      const isWritten = await changeRecords(...change)
      type('Look at this')
      return isWritten
    })
    type('Look at')
    await clock.advance(1500)
    // Waits for the replaced call itself. A flush would also write the newer words and hide what
    // is tested here.
    await writes.mock.results[0]!.value
    expect(await database.readRecord(key)).toMatchObject({ text: 'Look at' })
    // The newer words haven't followed on the heels of the first write. They are pending, with one
    // timer waiting for them.
    expect([writes.mock.calls.length, hasPendingRecords(), clock.waiting]).toEqual([1, true, 1])
    expect([await flushRecords(), await database.readRecord(key)]).toMatchObject([true, { text: 'Look at this' }])
  })

  it('is saved with all others, also when somebody writes in it while those are on their way', async () => {
    const { draft, database, flushRecords } = openWindow()
    const [one, other] = [draft(), draft('draft:["me","other"]')]
    await flushRecords()
    const { changeRecords } = database
    // While the words of the other draft are on their way, this draft changes, though it had
    // nothing to save when the flush began. The flush may not answer true before it has taken
    // these words along.
    vi.spyOn(database, 'changeRecords').mockImplementationOnce(async (...change) => {
      const isWritten = await changeRecords(...change)
      one.type('the last words')
      return isWritten
    })
    other.type('first')
    expect([await flushRecords(), await database.readRecord(key)]).toMatchObject([true, { text: 'the last words' }])
  })

  it('puts what was stored before what was typed while it came', async () => {
    const place = newPlace()
    const { database } = openWindow(place)
    // Written past the codec: the picture lies within the record and has no url. The store must
    // still end up with the whole picture, its url made anew.
    await database.writeRecord(key, { ...saved('old'), items: [{ ...image('a'), url: undefined }] })
    const { draft, flushRecord } = openWindow(place)
    const { store, type } = draft()
    // Comes before the first reading has ended, so two texts meet that have no common past: the
    // stored one goes first, then a line break, then the new one.
    type('new')
    await flushRecord(key)
    expect(store.getState()).toMatchObject({ text: 'old\nnew', items: [image('a')], operationKey: null })
    expect(await database.readRecord(key)).toMatchObject({ text: 'old\nnew' })
  })

  it('doesn’t bring back what somebody has just emptied', async () => {
    const place = newPlace()
    await openWindow(place).database.writeRecord(key, saved('old'))
    const { draft, flushRecord, database } = openWindow(place)
    const { type, text } = draft()
    // Both steps matter. The store ends as empty as it began, so its content can't tell an
    // untouched draft from one emptied on purpose, and just the first may be filled with what was
    // stored.
    type('n')
    type('')
    await flushRecord(key)
    expect([text(), await database.readRecord(key)]).toEqual(['', undefined])
  })

  it('says what it can’t keep, and keeps it as soon as there is room', async () => {
    const { draft, flushRecord, flushRecords, hasPendingRecords, durableStatus } = openWindow()
    const { type, text } = draft()
    await flushRecord(key)
    const writes = watchWrites()
    writes.isFull = true
    type('words')
    // A refused write makes the flush answer false and marks the key as failed, while the words
    // stay in the store and remain pending.
    expect(await flushRecords()).toBe(false)
    expect([hasPendingRecords(), [...durableStatus.getState().failed], text()]).toEqual([true, [key], 'words'])
    writes.isFull = false
    // Nothing was typed since, so the flush by itself has to try again what was refused.
    expect(await flushRecords()).toBe(true)
    expect([hasPendingRecords(), durableStatus.getState().failed.size]).toEqual([false, 0])
  })

  it('works without any database, and then has unsaved words only where some were written', async () => {
    // Set before the window opens, so that the very first reach for the database fails.
    vi.spyOn(window, 'indexedDB', 'get').mockImplementation(() => {
      throw new DOMException('denied', 'SecurityError')
    })
    onTestFinished(() => void vi.restoreAllMocks())
    const { draft, flushRecord, flushRecords, hasPendingRecords, durableStatus, database } = openWindow()
    const { type } = draft()
    draft('draft:["me","other"]')
    // The two flushes answer different questions. This one is false because the record could not
    // be read. The one for all records is true as long as no written words are unsaved.
    expect(await flushRecord(key), 'nobody knows what lies there').toBe(false)
    expect([hasPendingRecords(), await flushRecords()]).toEqual([false, true])
    type('words')
    expect([hasPendingRecords(), await flushRecords()]).toEqual([true, false])
    expect(durableStatus.getState().failed).toContain(key)
    // A write that fails answers false, but a reading rejects: undefined would mean that there is
    // no record, and a caller could then write over one that it merely couldn't read.
    expect(await database.writeRecord('a', 1)).toBe(false)
    await expect(database.readRecord('a')).rejects.toThrow('Draft storage unavailable')
  })

  it('reads again at the next flush what it couldn’t, also after another window has written', async () => {
    const place = newPlace()
    const [{ queue, flushRecords, durableStatus, database }, other] = [openWindow(place), openWindow(place)]
    const read = vi.spyOn(database, 'readRecord')
    const key = 'queue:["me","c"]'
    const waiting = (text: string) => ({ items: [{ id: `message-${text}`, text, images: [] }] })
    // Lets the next reading fail, whatever cause makes it happen, waits until the key is marked,
    // and expects one flush to read again and take the mark away.
    const failsOnce = async (cause: () => unknown) => {
      read.mockRejectedValueOnce(new Error('Draft storage read failed'))
      await cause()
      await vi.waitFor(() => expect([...durableStatus.getState().failed]).toEqual([key]))
      expect([await flushRecords(), durableStatus.getState().failed.size]).toEqual([true, 0])
    }
    await database.writeRecord(key, waiting('first'))
    let store!: ReturnType<typeof queue>
    // Binding the store starts the first reading, so the store has to be made inside the cause,
    // after the failure is set up.
    await failsOnce(() => (store = queue()))
    expect(store.getState()).toMatchObject(waiting('first'))
    // Here the reading that fails is the one by which this window follows a change made in the
    // other.
    await failsOnce(() => other.database.writeRecord(key, waiting('second')))
    expect(store.getState()).toMatchObject(waiting('second'))
  })

  it('warns no longer of words that were deleted', async () => {
    const { draft, flushRecord, deleteRecords, durableStatus } = openWindow()
    watchWrites().isFull = true
    draft().type('Never stored')
    expect(await flushRecord(key)).toBe(false)
    // The record never came to be, yet its mark has to go, or the warning would outlast the words.
    await deleteRecords(key)
    expect(durableStatus.getState().failed.size).toBe(0)
  })

  it('leaves a record that it can’t read, until the next change writes over it', async () => {
    const place = newPlace()
    // Valid for the database but not for the codec, which expects text to be a string.
    await openWindow(place).database.writeRecord(key, { text: 7 })
    const { draft, flushRecord, flushRecords, durableStatus, hasPendingRecords, database } = openWindow(place)
    const { type } = draft()
    // The reading itself succeeded, so the flush is true. That the content makes no sense shows in
    // the failed mark instead, and nothing counts as pending.
    expect(await flushRecord(key)).toBe(true)
    expect([hasPendingRecords(), await flushRecords(), [...durableStatus.getState().failed]]).toEqual([
      false,
      true,
      [key],
    ])
    // Flushing didn't replace the unreadable record with the empty store. It takes a change by
    // somebody to do that.
    expect(await database.readRecord(key)).toEqual({ text: 7 })
    type('words')
    await flushRecord(key)
    expect([await database.readRecord(key), durableStatus.getState().failed.size]).toEqual([saved('words'), 0])
  })

  it('is emptied with its record, whatever was about to be written', async () => {
    const { draft, queue, deleteRecords, flushRecords, database } = openWindow()
    const mine = draft()
    const other = draft('draft:["you","c"]')
    queue().setState({ items: [{ id: 'vl-12345', text: 'next', images: [] }] })
    other.type('yours')
    await flushRecords()
    // Left unflushed on purpose: a write that is already due must not bring the record back after
    // the deletion.
    mine.type('half a wo')
    mine.store.setState({ items: [image('a')] })
    // The prefixes stop after the comma, so they cover all conversations of this person and none
    // of another.
    expect(await deleteRecords('draft:["me",', 'queue:["me",')).toBe(true)
    await flushRecords()
    expect([mine.text(), mine.store.getState().items, other.text()]).toEqual(['', [], 'yours'])
    // An empty prefix matches all keys, so this also shows that no picture and no queue was left
    // over.
    expect(await database.readRecordsWithPrefix('')).toEqual([{ key: 'draft:["you","c"]', value: saved('yours') }])
  })
})

describe('the pictures of a draft', () => {
  async function withPicture(place = newPlace()) {
    const window = openWindow(place)
    const draft = window.draft()
    // No first reading may be under way when the test begins.
    await window.flushRecord(key)
    // Once this is flushed, the picture is on the disk as well as in the store, and tests can rest
    // it or open a second window on it.
    draft.store.setState({ text: 'Look', items: [image('a')] })
    await window.flushRecord(key)
    return { ...window, ...draft, items: () => draft.store.getState().items }
  }

  it('have records of their own, and come back before what was typed meanwhile', async () => {
    const place = newPlace()
    const { database } = await withPicture(place)
    // Records come in the order of their keys, and the key of the draft sorts before the longer
    // one of its picture.
    expect(await database.readRecordsWithPrefix('')).toEqual([
      { key, value: expect.objectContaining({ text: 'Look' }) },
      { key: `${key}:a`, value: expect.any(Blob) },
    ])
    const { draft, flushRecord } = openWindow(place)
    const { store, type } = draft()
    type('again')
    expect(await flushRecord(key)).toBe(true)
    expect(store.getState()).toMatchObject({ text: 'Look\nagain', items: [image('a')] })
  })

  it('leave the disk with the draft that had them', async () => {
    const { database, store, flushRecord } = await withPicture()
    // Replacing the picture has to delete the record of the old one too, or it would lie there
    // with no draft that names it.
    store.setState({ items: [image('b')] })
    await flushRecord(key)
    expect((await database.readRecordsWithPrefix(key)).map((record) => record.key)).toEqual([key, `${key}:b`])
    store.setState(emptyWords)
    await flushRecord(key)
    expect(await database.readRecordsWithPrefix('')).toEqual([])
  })

  it('of two windows meet in both', async () => {
    const place = newPlace()
    const here = await withPicture(place)
    here.store.setState({ items: [image('a'), image('b')] })
    const there = openWindow(place)
    const { store } = there.draft()
    // Set before the first reading of this window ends, while the other holds a picture that isn't
    // saved yet. Neither list knows of the other, and all three pictures have to survive.
    store.setState({ items: [image('c')] })
    await Promise.all([here.flushRecords(), there.flushRecords()])
    // Sorted, because the order in which the pictures meet isn't promised. That both windows agree
    // on one order is checked next.
    await expect
      .poll(() => here.items().toSorted((a, b) => a.id.localeCompare(b.id)))
      .toEqual(['a', 'b', 'c'].map(image))
    await expect.poll(() => store.getState().items).toEqual(here.items())
  })

  // The second column holds the ids that a later window shows once files can be read again: a file
  // that wasn't found is given up, while one that couldn't be read stays with the draft.
  it.each([
    ['NotFoundError', ['a']],
    // Another time it may be readable.
    ['NotReadableError', ['damaged', 'a']],
  ])('whose file answers %s cost nothing else, and are named', async (name, back) => {
    const place = newPlace()
    const first = await withPicture(place)
    first.store.setState({ items: [{ ...image('damaged'), dataBase64: 'broken' } as AttachmentItem, image('a')] })
    await first.flushRecord(key)
    const read = Blob.prototype.text
    const blobs = vi.spyOn(Blob.prototype, 'text').mockImplementation(function (this: Blob) {
      // The Blob holds the base64 text as it stands, so its size tells the pictures apart: 6 for
      // the damaged one, 4 for the other.
      return this.size === 'broken'.length ? Promise.reject(new DOMException('', name)) : read.call(this)
    })
    const writes = watchWrites()
    const { draft, flushRecord } = openWindow(place)
    const { store, type } = draft()
    const problem = { message: translate('composer.images_unreadable', { name: 'damaged.png' }) }
    // One bad file doesn't fail the flush. The words and the good picture arrive, and the problem
    // names the file that is left out.
    expect([await flushRecord(key), store.getState()]).toMatchObject([
      true,
      { text: 'Look', items: [image('a')], problem },
    ])
    type('Look again')
    expect(await flushRecord(key)).toBe(true)
    // Just the record of the draft is put again. The good picture is on the disk already.
    expect(writes.count, 'a picture that can’t be read can’t be copied either').toBe(1)

    // From here files can be read again, so the next window shows what the edit above left on the
    // disk.
    blobs.mockRestore()
    const later = openWindow(place)
    const { store: next } = later.draft()
    await later.flushRecord(key)
    expect(next.getState()).toMatchObject({ text: 'Look again', problem: null })
    expect(next.getState().items.map(({ id }) => id)).toEqual(back)
  })

  it('rest on the disk, and are back after an edit', async () => {
    const { restRecord, flushRecords, items, type, text } = await withPicture()
    restRecord(key)
    // Resting empties the items of the store but not the words. The flush must not take the empty
    // list for a removal and delete the pictures.
    expect([await flushRecords(), text(), items()]).toEqual([true, 'Look', []])
    type('Look again')
    expect([await flushRecords(), text(), items()]).toEqual([true, 'Look again', [image('a')]])
  })

  it('don’t come back from their rest when another window has sent them', async () => {
    const place = newPlace()
    const { restRecord, flushRecord, items, text } = await withPicture(place)
    restRecord(key)
    // The window that rests holds the words without their pictures. If it trusted its own copy, it
    // would bring back a draft that is gone.
    await openWindow(place).database.writeRecord(key, null)
    expect([await flushRecord(key), text(), items()]).toEqual([true, '', []])
  })

  it.each([
    ['sends', null, ''],
    ['changes', saved('Other words'), 'Other words'],
  ])('give way when another window %s the draft while they are read', async (_, record, words) => {
    const place = newPlace()
    const { restRecord, flushRecord, database, items, text } = await withPicture(place)
    restRecord(key)
    const heard = new Promise((done) => database.onChanged(done))
    onTestFinished(() => void vi.restoreAllMocks())
    // Holds up the reading of the picture until the other window has written and this one has
    // heard of it. The picture then arrives for a draft that is out of date, and must be dropped.
    vi.spyOn(Blob.prototype, 'text').mockImplementationOnce(async () => {
      await openWindow(place).database.writeRecord(key, record)
      await heard
      return 'QUJD'
    })
    await flushRecord(key)
    await expect.poll(() => [text(), items()]).toEqual([words, []])
  })

  it('don’t rest while the disk hasn’t got them', async () => {
    const { restRecord, flushRecord, store, items } = await withPicture()
    watchWrites().isFull = true
    store.setState({ items: [image('b')] })
    await flushRecord(key)
    // The store has the sole copy of this picture, as its write was refused. Resting now would
    // lose it, so the call has to leave the items in place.
    restRecord(key)
    expect(items()).toEqual([image('b')])
  })
})

// Edits in different places are both kept: of "one two", one side adds a comma and the other "
// three", which gives "one, two three". Where both replaced the same words, each version gets a
// line, the saved one first. Words that were sent elsewhere don't return, but what was added to
// them here stays.
it.each([
  // what both had, what was made of it elsewhere and here, and what comes of that
  ['', 'a', 'b', 'a\nb'],
  ['', 'same', 'same', 'same'],
  ['hello wor', 'then\nhello wor', 'hello world', 'then\nhello world'],
  ['one two', 'one, two', 'one two three', 'one, two three'],
  ['see', 'see a', 'see b', 'see a b'],
  ['sent', '', 'sent and more', ' and more'],
  ['sent', '', 'spent', 'spent'],
  ['old words', 'new words', 'bold words', 'new words\nbold words'],
])('makes of "%s", changed to "%s" and "%s", "%s"', (before, saved, text, expected) => {
  // The arguments run the other way round than the columns: own text, then saved text, then what
  // both had.
  expect(mergeTexts(text, saved, before)).toBe(expected)
})

describe('two windows with one record', () => {
  it('show the same, and neither brings back what the other has sent', async () => {
    const place = newPlace()
    const [here, there] = [openWindow(place), openWindow(place)].map((window) => window.draft())
    // Each step waits until the other window shows it, so no two edits overlap here. The last one
    // matters most: the window that still shows the old words must empty itself and not write them
    // again.
    here!.type('Hello')
    await vi.waitFor(() => expect(there!.text()).toBe('Hello'))
    there!.type('Hello there')
    await vi.waitFor(() => expect(here!.text()).toBe('Hello there'))
    here!.type('')
    await vi.waitFor(() => expect(there!.text()).toBe(''))
  })

  it('lose no words when both write at once', async () => {
    const place = newPlace()
    const windows = [openWindow(place), openWindow(place)]
    const [here, there] = windows.map((window) => window.draft())
    await Promise.all(windows.map(({ flushRecord }) => flushRecord(key)))
    for (let round = 0; round < 10; round++) {
      // Both add to what they show at the moment, without waiting for each other, so most rounds
      // start from texts that differ.
      here!.type(`${here!.text()} h${round}`)
      there!.type(`${there!.text()} t${round}`)
      // Pauses of 0, 3, 6 and 9 milliseconds let changes of the other window come in at different
      // points of a write.
      if (round % 3 === 0) await new Promise((later) => setTimeout(later, round))
    }
    await Promise.all(windows.map(({ flushRecords }) => flushRecords()))
    await vi.waitFor(() => expect(here!.text()).toBe(there!.text()))
    // Ten rounds keep the numbers to one digit, so no mark is part of another and each has to be
    // found by itself.
    for (let round = 0; round < 10; round++) {
      expect(here!.text()).toContain(`h${round}`)
      expect(here!.text()).toContain(`t${round}`)
    }
    expect(await windows[0]!.database.readRecord(key)).toMatchObject({ text: here!.text() })
  })

  it('share no key for a message of which one has removed a picture', () => {
    const here = { ...emptyWords, text: 'Look', items: [image('a')] }
    const before = draftCodec.encode(here)
    const there = draftCodec.encode({ ...here, operationKey: `vl-${'0'.repeat(32)}` })
    // Nothing changed here since the common state, so the key that the other window gave the
    // message is taken over.
    expect(draftCodec.restore(here, there, before).operationKey).toBe(there?.operationKey)
    // Without its picture this is another message, so it may not go on under the key of the first.
    expect(draftCodec.restore({ ...here, items: [] }, there, before)).toMatchObject({ items: [], operationKey: null })
  })

  it('agree on a queue, of which only the one that was written to goes on', async () => {
    const place = newPlace()
    const [here, there] = [openWindow(place), openWindow(place)].map((window) => window.queue())
    const item = (id: string) => ({ id: `vl-key-${id}`, text: id, images: [] })
    const texts = (queue = there!) => queue.getState().items.map(({ text }) => text)
    here!.setState({ items: [item('a'), item('b')] })
    await vi.waitFor(() => expect(texts()).toEqual(['a', 'b']))
    // The window that was written to goes on with the queue, the one that merely heard of it is
    // paused. Otherwise both could send the same message.
    expect([here!.getState().paused, there!.getState().paused]).toEqual([false, true])
    here!.setState({ items: [item('b'), item('a')] })
    await vi.waitFor(() => expect(texts()).toEqual(['b', 'a']))
    // Both change [b, a] before they hear of each other: one takes b out, the other adds c. Merged
    // by id this gives [a, c], so b doesn't return and c isn't lost.
    here!.setState({ items: [item('a')] })
    there!.setState(({ items }) => ({ items: [...items, item('c')] }))
    await vi.waitFor(() =>
      expect([texts(here!), texts()]).toEqual([
        ['a', 'c'],
        ['a', 'c'],
      ]),
    )
    // An empty queue has nothing to hold back, so the pause ends along with it.
    here!.setState({ items: [] })
    await vi.waitFor(() => expect(there!.getState()).toEqual({ items: [], paused: false }))
  })
})

describe('the database', () => {
  it('moves a family, and leaves others and what has no new place', async () => {
    const { database } = openWindow()
    // The first finds its new place taken by the third, the second finds its own free, and the
    // last merely begins with similar letters.
    for (const name of ['voice:a:1', 'voice:a:2', 'voice:b:1', 'voices']) await database.writeRecord(name, { name })
    const heard: string[] = []
    database.onChanged((keys) => heard.push(...keys))
    // The callback gets the value, its new key and what lies there already. Undefined leaves the
    // record where it is.
    const moved = await database.moveRecordsWithPrefix('voice:a:', 'voice:b:', (value, to, there) =>
      there ? undefined : { ...(value as object), to },
    )
    expect(moved).toBe(true)
    expect(await database.readRecordsWithPrefix('voice:')).toEqual([
      { key: 'voice:a:1', value: { name: 'voice:a:1' } },
      { key: 'voice:b:1', value: { name: 'voice:b:1' } },
      { key: 'voice:b:2', value: { name: 'voice:a:2', to: 'voice:b:2' } },
    ])
    // Just the record that moved is announced, by its old key and its new one.
    expect(heard).toEqual(['voice:a:2', 'voice:b:2'])
  })

  it('takes a whole move back when a part of it fails', async () => {
    const { database } = openWindow()
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    onTestFinished(() => void vi.restoreAllMocks())
    await database.writeRecord('a:1', 1)
    await database.writeRecord('a:2', 2)
    // A function can't be cloned into IndexedDB, so the second record fails. The first must then
    // be back at its old key, since half a family at each place would be worse than no move.
    const move = database.moveRecordsWithPrefix('a:', 'b:', (value) => (value === 2 ? () => {} : value))
    expect(await move).toBe(false)
    expect(await database.readRecordsWithPrefix('')).toEqual([
      { key: 'a:1', value: 1 },
      { key: 'a:2', value: 2 },
    ])
  })
})
