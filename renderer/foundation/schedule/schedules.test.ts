/*
 * Checks the way between recurrence rules, the plan of a form and the words for people. Tables of
 * rules and moments are compared with the exact English text, and plans are written as rules, read
 * back and written again. The cases near a limit matter most: rules that are almost plain must
 * read as custom, and days are counted across a clock change.
 */
import { expect, test } from 'vitest'
import { describeRrule, planToRrule, rruleRoundTrips, rruleToPlan, scheduleRepeats, whenText } from './schedules.ts'

const weekly = 'FREQ=WEEKLY;BYDAY='

test.each([
  ['FREQ=HOURLY;INTERVAL=1', 'Every hour'],
  ['freq=HOURLY;interval=3', 'Every 3 hours'],
  ['FREQ=HOURLY;INTERVAL=3;COUNT=2', 'On a custom schedule'],
  [`${weekly}MO,TU,WE,TH,FR,SA,SU;BYHOUR=9;BYMINUTE=0`, 'Every day at 09:00'],
  ['FREQ=DAILY;BYHOUR=9;BYMINUTE=0', 'Every day at 09:00'],
  ['FREQ=DAILY;BYDAY=MO;BYHOUR=9;BYMINUTE=0', 'Monday at 09:00'],
  ['FREQ=DAILY;INTERVAL=2;BYHOUR=9;BYMINUTE=0', 'On a custom schedule'],
  [`${weekly}FR,TH,WE,TU,MO;BYHOUR=17;BYMINUTE=30`, 'Weekdays at 17:30'],
  [`${weekly}SU;BYHOUR=2;BYMINUTE=5`, 'Sunday at 02:05'],
  [`${weekly}SA,SU;BYHOUR=9;BYMINUTE=0`, 'On a custom schedule'],
  [`${weekly}MO;BYHOUR=9;BYMINUTE=0;INTERVAL=2`, 'On a custom schedule'],
  [`${weekly}MO;BYHOUR=9;BYMINUTE=0;UNTIL=20270101T000000Z`, 'On a custom schedule'],
  [`${weekly}MO;BYHOUR=9,17;BYMINUTE=0`, 'On a custom schedule'],
  [`${weekly}MO;BYHOUR=9;BYMINUTE=0;BYWEEKNO=20`, 'On a custom schedule'],
  ['', 'On a custom schedule'],
])('%s reads "%s"', (rule, words) => expect(describeRrule(rule)).toBe(words))

test('what the form can show is written as it was read, and nothing else passes for it', () => {
  // One plan serves all four repeats, as each uses only its own fields: 'weekly' gives
  // BYDAY=TH;BYHOUR=8;BYMINUTE=15, and 'hours' gives INTERVAL=6.
  for (const repeat of scheduleRepeats) {
    const plan = { repeat, time: '08:15', day: 'TH', hours: 6 } as const
    const rule = planToRrule(plan)
    expect([rruleRoundTrips(rule), planToRrule(rruleToPlan(rule))]).toEqual([true, rule])
  }
  // The first lacks BYMINUTE, the second has two days and is read as weekdays, and 1FR is no
  // weekday code, so Monday takes its place.
  const others = ['FREQ=DAILY;BYHOUR=7', `${weekly}SA,SU;BYHOUR=1;BYMINUTE=0`, `${weekly}1FR;BYHOUR=1;BYMINUTE=0`]
  expect(others.map(rruleRoundTrips)).toEqual([false, false, false])
  expect(rruleRoundTrips('FREQ=DAILY;BYHOUR=7;BYMINUTE=5')).toBe(true)
  // The empty time isn't read for hours, and 30 is cut to 24.
  expect(planToRrule({ repeat: 'hours', time: '', day: 'MO', hours: 30 })).toBe('FREQ=HOURLY;INTERVAL=24')
})

// Months count from zero, so 2 is March. April 4 is six days ahead and gets its weekday; April 5
// is seven ahead and gets a date.
test.each([
  [[2026, 2, 28, 23, 59], 'Yesterday, 23:59'],
  [[2026, 2, 29, 0, 0], 'Today, 00:00'],
  // In many places a day of 23 hours lies between.
  [[2026, 2, 30, 0, 0], 'Tomorrow, 00:00'],
  [[2026, 3, 4, 9, 0], 'Saturday, 09:00'],
  [[2026, 3, 5, 9, 0], 'Apr 5, 09:00'],
])('%j is "%s"', (fields, words) => {
  const [year, month, day, hour, minute] = fields as [number, number, number, number, number]
  // Built from local fields, like the moments, so that the expected words don't depend on the time
  // zone of the computer.
  const now = new Date(2026, 2, 29, 12).getTime()
  expect(whenText(new Date(year, month, day, hour, minute).toISOString(), now)).toBe(words)
})

test('no moment has no words', () => expect([whenText(null), whenText('soon')]).toEqual(['', '']))
