/** How an agent uses programs on a screen, whosever that is: what it may say, and how long to wait for what comes of it. */
import { z } from '#core/schema.ts'

const place = z.coerce.number().int().min(0)

export const ScreenInput = z.object({
  action: z.enum(['look', 'open', 'click', 'drag', 'type', 'keys', 'scroll', 'wait']),
  text: z.string().max(20_000).optional().describe('What open, type and keys are about'),
  why: z.string().optional().describe('open for person: what for, in a line that they read'),
  x: place.optional(),
  y: place.optional(),
  to_x: place.optional().describe('Where drag ends'),
  to_y: place.optional(),
  button: z.enum(['left', 'right', 'middle', 'double']).optional(),
  amount: z.coerce
    .number()
    .optional()
    .describe('scroll: turns of the wheel, less than 0 is up. wait: seconds at most, usually 10'),
  picture: z.boolean().optional().describe('look: a picture, though there are words'),
})
export type ScreenInput = z.infer<typeof ScreenInput>

/** Which button, and how often. */
export const clickOf = ({ button = 'left' }: ScreenInput): [button: number, times: number] => [
  { left: 1, middle: 2, right: 3, double: 1 }[button],
  button === 'double' ? 2 : 1,
]

/** The wheel is two buttons, pressed once for each turn. */
export function wheelOf({ amount = 3 }: ScreenInput): [button: number, times: number] {
  const turns = Math.max(-50, Math.min(50, Math.round(amount)))
  return [turns < 0 ? 4 : 5, Math.abs(turns)]
}

/** How long to wait for a first change, for calm after one, and in all. */
export interface Patience {
  first: number
  calm: number
  most: number
}
export const afterPress: Patience = { first: 500, calm: 250, most: 4000 }

export function patienceOf({ amount = 10 }: ScreenInput): Patience {
  const most = Math.max(0, Math.min(amount, 120)) * 1000
  return { first: most, calm: 500, most }
}

const mostLines = 80

export function cutLines(lines: readonly string[]): string {
  const left = lines.length - mostLines
  const more = left > 0 ? [`… and ${left} more. Scroll, or look at a picture.`] : []
  return [...lines.slice(0, mostLines), ...more].join('\n')
}

/** What stands there now and didn't before, in words for the model. */
export function newsOf(lines: readonly string[], before: ReadonlySet<string> | undefined, heading: string): string {
  const fresh = lines.filter((line) => !before?.has(line))
  if (fresh.length > 0) return `${heading}:\n${cutLines(fresh)}`
  return lines.length > 0 ? 'Nothing new stands there.' : 'What came of it no program says in words: look.'
}

export function needed<Value>(value: Value | null | undefined, name: string): Value {
  if (value === undefined || value === null || value === '') throw new Error(`This needs ${name}.`)
  return value
}

/** Null when no place is named. */
export function placeOn(
  { width, height }: { width: number; height: number },
  x: number | undefined,
  y: number | undefined,
): [x: number, y: number] | null {
  if (x === undefined || y === undefined) return null
  if (x < width && y < height) return [x, y]
  throw new Error(`The screen has only ${width} x ${height} places.`)
}
