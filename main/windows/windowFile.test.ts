/*
 * Checks what is read from window.json when it is broken, partial or too full, and how saves build
 * on each other. Each save reads the file, changes its part and writes the whole back, so the
 * order of calls decides what ends up in it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '#main/files/testing.ts'
import { readWindowState, saveOpenWindowList, saveSlotBounds } from './windowFile.ts'

const bounds = { x: 1, y: 2, width: 800, height: 600, maximized: false }
const nothing = { primary: null, slots: {}, openWindows: [] }

function fileOf(text: string) {
  const userData = temporaryFolder()
  writeFileSync(join(userData, 'window.json'), text)
  return userData
}

// One field of a wrong type rejects the whole file, good parts included. Half a place does pass
// the file's schema, where each coordinate is optional, but not the one for bounds, so primary
// stays null.
test.each([
  ['no JSON', '{', nothing],
  ['a zoom that is no number', { ...bounds, zoomFactor: '2' }, nothing],
  ['one bad slot', { ...bounds, slots: { 'slot:0': { ...bounds, x: null } } }, nothing],
  ['no place', { version: 2, openWindows: [] }, nothing],
  ['half a place', { x: 1, y: 2 }, nothing],
  ['a place alone, as older versions wrote it', bounds, { ...nothing, primary: bounds }],
])('%s', (_, file, state) => {
  expect(readWindowState(fileOf(typeof file === 'string' ? file : JSON.stringify(file)))).toEqual(state)
})

test('the next save mends a broken file, and keeps what others saved', () => {
  const userData = fileOf('{"x": null}')
  saveOpenWindowList(userData, [{ slot: 'slot:0', workspace: null }])
  saveSlotBounds(userData, 'slot:0', bounds, false)
  // The save before this one set primary although isPrimary was false, because there was none yet.
  // This one leaves it, so x stays 1.
  saveSlotBounds(userData, 'slot:1', { ...bounds, x: 9 }, false)
  expect(JSON.parse(readFileSync(join(userData, 'window.json'), 'utf8'))).toEqual({
    ...bounds,
    version: 2,
    slots: { 'slot:0': bounds, 'slot:1': { ...bounds, x: 9 } },
    openWindows: [{ slot: 'slot:0', workspace: null }],
  })
})

test('12 windows and 64 slots are kept; the slot that came first goes first, however lately it was saved', () => {
  const userData = temporaryFolder()
  for (let slot = 0; slot < 64; slot++) saveSlotBounds(userData, `slot:${slot}`, bounds, false)
  // Saving a slot again keeps its position among the object's keys. So slot:0 is still the first
  // of 65 once slot:64 is added, and it is the one cut off.
  saveSlotBounds(userData, 'slot:0', bounds, false)
  saveSlotBounds(userData, 'slot:64', bounds, false)
  saveOpenWindowList(
    userData,
    Array.from({ length: 15 }, (_, n) => ({ slot: `slot:${n}`, workspace: null })),
  )
  const { slots, openWindows } = readWindowState(userData)
  expect([Object.keys(slots).length, Object.keys(slots)[0], openWindows.length]).toEqual([64, 'slot:1', 12])
})
