/** What stands on a screen, as programs tell it to those who can't see: a line for each thing, with the place to click. */
import { z } from '#core/schema.ts'

export interface Element {
  role: string
  name: string
  text: string
  x: number
  y: number
  width: number
  height: number
  states: string
}

const Told = z.array(
  z.tuple([z.string(), z.string(), z.string(), z.number(), z.number(), z.number(), z.number(), z.string()]),
)

/** Null: nobody could read it. */
export function readElements(json: string): Element[] | null {
  try {
    return Told.parse(JSON.parse(json)).map(([role, name, text, x, y, width, height, states]) => ({
      ...{ role, name, text, x, y, width, height, states },
    }))
  } catch {
    return null
  }
}

const longest = 300
const cut = (text: string) => {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > longest ? `${line.slice(0, longest)}…` : line
}

export function lineOf({ role, name, text, x, y, width, height, states }: Element): string {
  const middle = `${Math.round(x + width / 2)},${Math.round(y + height / 2)}`
  const says = name && text && `: “${cut(text)}”`
  return [`${role} “${cut(name || text)}”${says}`, `at ${middle}`, states].filter(Boolean).join(' ')
}

/** The smallest thing at a place: what a click there is about. */
export function elementAt(elements: readonly Element[], x: number, y: number): Element | null {
  const there = elements.filter(
    (one) => x >= one.x && y >= one.y && x < one.x + one.width && y < one.y + one.height && (one.name || one.text),
  )
  return there.toSorted((one, other) => one.width * one.height - other.width * other.height)[0] ?? null
}
