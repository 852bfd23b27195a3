/*
 * Checks how the stored theme is found and unpacked, using LevelDB files put into a temporary
 * folder. Some bytes are recorded; the rest come from small builders that nest: a text becomes a
 * key or value, batch makes it one change, record adds a log header, and store writes it out for
 * readStoredTheme. The last tests call windowBackgroundColor and snappyDecompress directly.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createTestClock } from '#core/clock.ts'
import { temporaryFolder } from '#main/files/testing.ts'
import { snappyDecompress } from './snappy.ts'
import { readStoredTheme, windowBackgroundColor } from './storedTheme.ts'

/**
 * Must be the origin inside the recorded bytes below: isThemeKey compares the whole key, so with
 * another origin nothing in them matches.
 */
const origin = 'https://ridavuz.invalid'

/** Written by a browser: a packed table with "light", and a log in which the person has later chosen "dark". */
const table = Buffer.from(
  'mgKIACQMTUVUQTpodHRwczovL3JpZGF2dXouaW52YWxpZAEFAAABAlAIzMXT9bXD8BcQhwEEJglBQ0NFU1NiNQAABAEzBAAAFTUMAC9lX1phAAQAARFyHG90aGVyAQIABQEEAXj+AQCKAQAkIg0GdGhlbWUBAwV0OAABbGlnaHQAAAAAAQAAAAHVsts5AAAAAAEAAAAAwPKhsAAJA2AB/////////wCIAQAAAAABAAAAAK5ADM+NAQiaARcAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAAV/uAiyR1R9s=',
  'base64',
)
const log = Buffer.from(
  'B/Xl8JQAAQYAAAAAAAAAAwAAAAEnX2h0dHBzOi8vcmlkYXZ1ei5pbnZhbGlkAAFyaWRhdnV6LnRoZW1lBQFkYXJrASJNRVRBQUNDRVNTOmh0dHBzOi8vcmlkYXZ1ei5pbnZhbGlkCQihlp+utsPwFwEcTUVUQTpodHRwczovL3JpZGF2dXouaW52YWxpZAwIoZafrrbD8BcQhgE=',
  'base64',
)

const latin = (text: string) => Buffer.from(`\x01${text}`, 'latin1')
const wide = (text: string) => Buffer.concat([Uint8Array.of(0), Buffer.from(text, 'utf16le')])
/**
 * Puts the length first, 7 bits to a byte, the low ones first. Two bytes reach up to 16383: 16000
 * becomes 128, 125.
 */
const sized = (bytes: Uint8Array) => {
  const size = bytes.length < 128 ? [bytes.length] : [(bytes.length & 127) | 128, bytes.length >> 7]
  return Buffer.concat([Uint8Array.of(...size), bytes])
}

/** A change of the theme (null removes it), as the browser logs it. */
function batch(sequence: number, value: Uint8Array | null, { key = latin('ridavuz.theme'), before = 0 } = {}) {
  const head = Buffer.alloc(12)
  head.writeBigUInt64LE(BigInt(sequence))
  head.writeUInt32LE(before ? 2 : 1, 8)
  const name = sized(Buffer.concat([Buffer.from(`_${origin}\0`), key]))
  const change = value ? [Uint8Array.of(1), name, sized(value)] : [Uint8Array.of(0), name]
  // This filler change comes first and takes the given sequence number, so the theme's own is one
  // higher.
  const long = before ? [Uint8Array.of(1), sized(Buffer.from('k')), sized(Buffer.alloc(before))] : []
  return Buffer.concat([head, ...long, ...change])
}
const record = (kind: number, data: Uint8Array) => {
  // The first four bytes, LevelDB's place for a checksum, stay zero, so the expected themes hold
  // only while the reader doesn't compare it.
  const head = Buffer.alloc(7)
  head.writeUInt16LE(data.length, 4)
  head[6] = kind
  return Buffer.concat([head, data])
}

function store(files: Record<string, Uint8Array>) {
  const folder = join(temporaryFolder(), 'leveldb')
  mkdirSync(folder)
  for (const [name, bytes] of Object.entries(files)) writeFileSync(join(folder, name), bytes)
  return { folder, origin }
}

/**
 * The header promises 59 bytes, but the cut leaves 33. Its sequence of 99 would beat the table if
 * it were read.
 */
const tooLong = Buffer.concat([record(1, batch(99, latin('dark'))).subarray(0, 40)])

describe('the theme that the person chose', () => {
  // The highest sequence wins, not the highest file number: 9 in 1.log beats the change in 2.log.
  // The text "system" decodes to null, as a removal does, and the names old.ldb and LOG don't fit
  // the pattern of digits before .ldb or .log.
  test.each<[what: string, files: Record<string, Uint8Array>, theme: string | null]>([
    ['in a packed table', { '000008.ldb': table }, 'light'],
    ['changed since, in the log', { '000008.ldb': table, '000013.log': log }, 'dark'],
    ['removed since', { '000008.ldb': table, '9.log': record(1, batch(99, null)) }, null],
    ['the later change, wherever it lies', { '1.log': record(1, batch(9, latin('light'))), '2.log': log }, 'light'],
    ['in wide letters', { '1.log': record(1, batch(1, wide('dark'), { key: wide('ridavuz.theme') })) }, 'dark'],
    ['to follow the system', { '1.log': record(1, batch(1, latin('system'))) }, null],
    ['beside files that are broken', { '1.ldb': table.subarray(1), '2.ldb': table, '3.log': tooLong }, 'light'],
    ['in no file that counts', { 'old.ldb': table, LOG: log }, null],
  ])('%s', (_, files, theme) => expect(readStoredTheme(store(files))).toBe(theme))

  test('in a change that three blocks of the log share', () => {
    const block = 32_768 - 7
    const data = batch(5, latin('dark'), { before: 16_000 })
    // Its 7 + 32654 bytes and the 7 + 100 of the first piece fill one block of 32768 exactly. Kind
    // 9 is no LevelDB record type.
    const filler = record(9, Buffer.alloc(block - 7 - 100))
    const pieces = [
      record(2, data.subarray(0, 100)),
      record(3, data.subarray(100, 100 + block)),
      record(4, data.subarray(100 + block)),
    ]
    const files = { '1.log': Buffer.concat([filler, ...pieces]) }
    expect(readStoredTheme(store(files))).toBe('dark')
  })

  test('of another origin is none of ours', () => {
    expect(readStoredTheme({ ...store({ '1.ldb': table }), origin: 'https://other.invalid' })).toBeNull()
  })
})

test('without a chosen theme a window begins in the colours of the system, dark when that says nothing', async () => {
  // Reading this folder throws and no page is open, so both sources give null and the system
  // decides.
  const pageStorage = { folder: '/nowhere', origin }
  const colours = ([true, false, 'unsupported'] as const).map((dark) =>
    windowBackgroundColor({ pageStorage, dark }, [], createTestClock()),
  )
  expect(await Promise.all(colours)).toEqual(['#05070b', '#f4f7fc', '#05070b'])
})

// The first byte is the unpacked length. In the first case 0x04 writes 2 letters, then 0x09 copies
// 6 bytes from 2 back, reading what it has just written. The last length is 4194305, one above the
// limit, and is refused before anything is allocated.
test.each([
  ['a copy that overlaps itself', [8, 0x04, 97, 98, 0x09, 2], 'abababab'],
  ['a copy with two bytes of distance', [6, 0x08, 97, 98, 99, 0x0a, 3, 0], 'abcabc'],
  ['a copy from before the beginning', [6, 0x04, 97, 98, 0x01, 3], null],
  ['text past the end of the input', [5, 0x10, 97], null],
  ['less than it says', [9, 0x04, 97, 98], null],
  ['more than 4 MiB', [0x81, 0x80, 0x80, 0x02], null],
])('unpacking %s', (_, packed, text) => {
  const found = snappyDecompress(Uint8Array.from(packed))
  expect(found && Buffer.from(found).toString()).toBe(text)
})
