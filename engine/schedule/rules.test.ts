/*
 * Checks how rule texts become due times, how they are rewritten before they are kept, and which
 * are turned away. Due times follow the clock on the wall, so each test that depends on it sets
 * `process.env.TZ` before it makes any date, and `afterEach` puts the old zone back. The tests
 * share one reader, which only has to be loaded once.
 */
import { afterEach, expect, it, test } from 'vitest'
import { loadRules, plainRule, wallNow } from './rules.ts'

const readRule = await loadRules()
const { TZ } = process.env
afterEach(() => {
  // Assigning undefined would leave the text "undefined" as the zone, so a variable that wasn't
  // there is removed.
  if (TZ === undefined) delete process.env.TZ
  else process.env.TZ = TZ
})

/** As "Mo 02.03. 09:00", by the clock on the wall. */
const shown = (at: number | null) =>
  at === null
    ? '–'
    : new Date(at)
        .toLocaleString('en-GB', {
          weekday: 'short',
          day: '2-digit',
          month: '2-digit',
          hour: '2-digit',
          minute: '2-digit',
        })
        .replace(/,/g, '')

// Berlin leaves out two to three on 29 March 2026, and has it twice on 25 October.
test.each([
  ['FREQ=WEEKLY;BYDAY=MO,TU,WE,TH,FR;BYHOUR=9;BYMINUTE=0', '2026-03-27T10:00', 'Mon 30/03 09:00, Tue 31/03 09:00'],
  ['FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2026-03-28T02:30', 'Sun 29/03 03:30, Mon 30/03 02:30'],
  ['FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2026-10-24T12:00', 'Sun 25/10 02:30, Mon 26/10 02:30'],
  ['FREQ=HOURLY', '2026-03-29T00:30', 'Sun 29/03 01:07, Sun 29/03 03:07, Sun 29/03 04:07'],
  ['FREQ=HOURLY;INTERVAL=4', '2026-03-02T12:00', 'Mon 02/03 12:07, Mon 02/03 16:07'],
  ['FREQ=DAILY;COUNT=2', '2026-03-01T12:00', 'Mon 02/03 08:07, –'],
  ['FREQ=DAILY;UNTIL=20260303T070700Z', '2026-03-02T12:00', 'Tue 03/03 08:07, –'],
  ['FREQ=DAILY;UNTIL=20260303T080600', '2026-03-02T12:00', '–'],
  ['FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=30', '2026-03-02T12:00', '–'],
  ['FREQ=ONCE;AT=2026-03-02T17:00', '2026-03-02T12:00', 'Mon 02/03 17:00, –'],
  ['FREQ=ONCE;AT=2026-03-02T17:00:00.000Z', '2026-03-02T12:00', 'Mon 02/03 18:00, –'],
])('%s after %s: %s', (text, from, times) => {
  process.env.TZ = 'Europe/Berlin'
  // The open parts of a rule come from this start: `FREQ=DAILY` is due at 08:07 and `FREQ=HOURLY`
  // at minute 7. `COUNT=2` counts from here too, so after noon on 1 March only the time on 2 March
  // is left.
  const rule = readRule(text, '20260301T080700')
  const found: (number | null)[] = []
  for (let at: number | null = new Date(from).getTime(); at !== null && found.length < times.split(',').length; ) {
    at = rule.next(at)
    // `next` leaves out the moment it is given and `last` includes it, so a due time is its own
    // last one.
    if (at !== null) expect(rule.last(at)).toBe(at)
    found.push(at)
  }
  expect(found.map(shown).join(', ')).toBe(times)
})

it('still knows in the hour after the one left out what is due then', () => {
  process.env.TZ = 'Europe/Berlin'
  const rule = readRule('FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '20260301T080700')
  // The clock showed 01:10 an hour earlier, so `next` searches from 02:10 and finds 02:30, which
  // falls on 03:30. For `last` that is still ahead, so it goes back a day.
  const ten = new Date('2026-03-29T03:10').getTime()
  expect([rule.last(ten), rule.next(ten)].map(shown)).toEqual(['Sat 28/03 02:30', 'Sun 29/03 03:30'])
})

it('is due at the same hour in another zone', () => {
  process.env.TZ = 'America/New_York'
  expect(wallNow(Date.UTC(2026, 2, 2, 14, 30, 37))).toBe('20260302T093000')
  const rule = readRule('FREQ=DAILY', '20260302T093000')
  process.env.TZ = 'Asia/Tokyo'
  // It is 23:00 in Tokyo by then, so the next 09:30 is on the following day.
  expect(shown(rule.next(Date.UTC(2026, 2, 2, 14)))).toBe('Tue 03/03 09:30')
})

test.each([
  ['RRULE:FREQ=DAILY ', 'FREQ=DAILY;BYHOUR=0;BYMINUTE=0'],
  ['FREQ=WEEKLY;BYDAY=FR;BYHOUR=16', 'FREQ=WEEKLY;BYDAY=FR;BYHOUR=16;BYMINUTE=0'],
  ['FREQ=HOURLY;INTERVAL=2', 'FREQ=HOURLY;INTERVAL=2'],
  ['FREQ=ONCE;IN=20', 'FREQ=ONCE;AT=2026-03-02T12:20:00.000Z'],
  ['FREQ=ONCE;AT=2026-03-03T09:00', 'FREQ=ONCE;AT=2026-03-03T08:00:00.000Z'],
  ['FREQ=ONCE;AT=soon', 'FREQ=ONCE;AT=soon'],
])('keeps %s as %s', (given, kept) => {
  process.env.TZ = 'Europe/Berlin'
  // Noon UTC is 13:00 in Berlin. `IN=20` counts from that moment, while 09:00 without a zone is
  // read as Berlin time and kept as 08:00 UTC.
  expect(plainRule(given, Date.UTC(2026, 2, 2, 12))).toBe(kept)
})

test.each([
  ...['', 'daily', 'FREQ=DAILY;BYHOUR=25', 'FREQ=SECONDLY', 'FREQ=DAILY;INTERVAL=0', 'FREQ=DAILY;COLOUR=RED'],
  ...['FREQ=WEEKLY;BYDAY=FRI', 'FREQ=ONCE', 'FREQ=ONCE;AT=soon', 'FREQ=DAILY\nEXDATE:20260302T080700', 'BYHOUR=9'],
])('refuses %j', (text) => {
  // The start of the message shows that it is a mistake worded for the person, and not an error
  // from the library.
  expect(() => readRule(text, '20260301T080700')).toThrow(/^This schedule/)
})
