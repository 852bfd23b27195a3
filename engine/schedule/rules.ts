/**
 * When a routine is due. Rules speak of the clock on the wall: what is due at nine is due at nine, wherever the computer is
 * and whatever the season. So they are worked out as if there were no zones, and only the answer gets the zone of now.
 */
export interface Rule {
  /** The first time after that one; null when none is left. */
  next(after: number): number | null
  /** The newest time up to that one. */
  last(until: number): number | null
}

/** Why a text is no rule that anything can run by, in words for the person. */
export class RuleMistake extends Error {}

const numbers = (least: number, most: number) => (text: string) =>
  text.split(',').every((one) => /^[+-]?\d{1,3}$/.test(one) && Number(one) >= least && Number(one) <= most)
const fromEnd = (most: number) => (text: string) => numbers(-most, most)(text) && !text.split(',').some((one) => !+one)
const day = '(?:MO|TU|WE|TH|FR|SA|SU)'

/** What a rule may say, and how. The library takes hour 25 for midnight, and leaves out what it doesn't know. */
const parts: Record<string, (text: string) => boolean> = {
  FREQ: (text) => /^(?:YEARLY|MONTHLY|WEEKLY|DAILY|HOURLY|MINUTELY)$/.test(text),
  INTERVAL: (text) => /^[1-9]\d{0,3}$/.test(text),
  COUNT: (text) => /^[1-9]\d{0,2}$/.test(text),
  UNTIL: (text) => /^\d{8}(?:T\d{6}Z?)?$/.test(text),
  BYMONTH: numbers(1, 12),
  BYWEEKNO: fromEnd(53),
  BYYEARDAY: fromEnd(366),
  BYMONTHDAY: fromEnd(31),
  BYDAY: (text) => new RegExp(`^(?:[+-]?[1-5]?\\d?${day})(?:,[+-]?[1-5]?\\d?${day})*$`).test(text),
  BYHOUR: numbers(0, 23),
  BYMINUTE: numbers(0, 59),
  BYSECOND: (text) => text === '0',
  BYSETPOS: fromEnd(366),
  WKST: (text) => new RegExp(`^${day}$`).test(text),
}

const hour = 3_600_000

/** A moment as the clock on the wall shows it, in the milliseconds that it would be without zones. */
const wallOf = (at: number) => {
  const date = new Date(at)
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate(), date.getHours(), date.getMinutes())
}

/** Where the clock leaves an hour out, half past two is half past three. Where it has one twice, the first counts. */
const momentOf = (wall: number) => {
  const date = new Date(wall)
  return new Date(
    ...([date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate(), date.getUTCHours()] as const),
    date.getUTCMinutes(),
  ).getTime()
}

const stamp = (wall: number) => new Date(wall).toISOString().replace(/[-:]|\.\d+/g, '')

/** The minute in which a rule begins. From it come all parts of its times that it leaves open. */
export const wallNow = (now: number) => stamp(wallOf(now)).slice(0, -1)

/** What is due at "four on Fridays" is due at the full hour, and not at the minute in which that was said. */
function withTime(rule: string): string {
  const names = rule.split(';').map((part) => part.split('=', 1)[0])
  if (!/(?:^|;)FREQ=(?:DAILY|WEEKLY|MONTHLY|YEARLY)(?:;|$)/.test(rule)) return rule
  return [rule, ...['BYHOUR', 'BYMINUTE'].flatMap((name) => (names.includes(name) ? [] : `${name}=0`))].join(';')
}

/**
 * A rule as it is kept. A single time becomes the moment that it is, wherever the computer goes until then; `IN=20` stands
 * for twenty minutes from now. All others say their hour, so that people read the one at which it is due.
 */
export function plainRule(text: string, now: number): string {
  const rule = text.trim().replace(/^RRULE:/i, '')
  const [, minutes, time = ''] = /^FREQ=ONCE;(?:IN=(\d{1,6})|AT=(.+))$/.exec(rule) ?? []
  const at = minutes ? now + Number(minutes) * 60_000 : Date.parse(time)
  return Number.isNaN(at) ? withTime(rule) : `FREQ=ONCE;AT=${new Date(at).toISOString()}`
}

/** The library is large, and most Engines never need it. */
export async function loadRules() {
  const { RRuleTemporal } = await import('rrule-temporal')

  /** `begins`: what `wallNow` has said when the rule was made. Throws a `RuleMistake`. */
  return function readRule(text: string, begins: string): Rule {
    const fields = new Map(text.split(';').map((part) => part.split('=', 2) as [string, string | undefined]))
    if (fields.get('FREQ') === 'ONCE') return once(text)
    for (const [name, value] of fields) {
      if (value === undefined || !parts[name]?.(value)) throw new RuleMistake(`This schedule can’t be read: ${name}.`)
    }
    if (!fields.has('FREQ')) throw new RuleMistake('This schedule doesn’t say how often.')
    const until = fields.get('UNTIL')
    // Said by the clock of the world.
    if (until?.endsWith('Z'))
      fields.set('UNTIL', stamp(wallOf(Date.parse(until.replace(dateTime, '$1-$2-$3T$4:$5:$6Z')))))
    else if (until?.includes('T')) fields.set('UNTIL', `${until}Z`)
    const whole = [...fields].map((field) => field.join('=')).join(';')
    const rule = new RRuleTemporal({
      rruleString: `DTSTART;TZID=UTC:${begins}\nRRULE:${whole}`,
      // So many years, or periods of another kind, until it gives up.
      maxIterations: fields.get('FREQ') === 'YEARLY' ? 1000 : 10_000,
    })
    /** It gives up on rules that are never due, such as one for 30 February. */
    const ask = (find: () => { epochMilliseconds: number } | null) => {
      try {
        return find()?.epochMilliseconds ?? null
      } catch {
        return null
      }
    }
    return {
      next(after) {
        // Right after an hour that was left out, what was due in it may still come.
        let wall: number | null = Math.min(wallOf(after), wallOf(after - hour) + hour)
        for (;;) {
          const from = new Date(wall)
          wall = ask(() => rule.next(from))
          if (wall === null) return null
          const moment = momentOf(wall)
          if (moment > after) return moment
        }
      },
      last(until) {
        let wall = ask(() => rule.previous(new Date(wallOf(until)), true))
        while (wall !== null && momentOf(wall) > until) {
          const before = new Date(wall)
          wall = ask(() => rule.previous(before))
        }
        return wall === null ? null : momentOf(wall)
      },
    }
  }
}

export type ReadRule = Awaited<ReturnType<typeof loadRules>>

const dateTime = /^(\d{4})(\d\d)(\d\d)T(\d\d)(\d\d)(\d\d)Z$/

function once(text: string): Rule {
  const [, given = ''] =
    /^FREQ=ONCE;AT=(\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d)?)$/.exec(text) ?? []
  const at = Date.parse(given)
  if (Number.isNaN(at)) throw new RuleMistake('This schedule doesn’t say when.')
  return { next: (after) => (at > after ? at : null), last: (until) => (at <= until ? at : null) }
}
