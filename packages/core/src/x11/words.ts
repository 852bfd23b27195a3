/** What stands on a screen, as programs tell it to those who can't see: a line for each thing, with the place to click. */
import { z } from '#core/schema.ts'

/**
 * For Python, with the mark that begins its answer, and the processes whose windows count: without any, all do. Prints what
 * stands there, each thing with its role, name, text, place and states. Never what a password is.
 */
export const wordReader = `import json, sys, time
import gi
gi.require_version('Atspi', '2.0')
from gi.repository import Atspi
end = time.time() + 5
found = []
wanted = {int(one) for one in sys.argv[2:]}
S = Atspi.StateType
told = [(S.FOCUSED, 'focused'), (S.CHECKED, 'checked'), (S.SELECTED, 'selected'), (S.EXPANDED, 'expanded')]
boxes = {'panel', 'filler', 'section', 'unknown', 'redundant object', 'scroll pane', 'viewport', 'layered pane', 'root pane',
  'split pane', 'internal frame', 'document frame', 'grouping', 'form', 'application', 'separator', 'scroll bar'}
used = {'push button', 'toggle button', 'check box', 'radio button', 'combo box', 'spin button', 'slider', 'password text', 'link',
  'menu', 'menu item', 'check menu item', 'radio menu item', 'page tab'}
def text_of(one):
  try:
    return Atspi.Text.get_text(one, 0, min(2000, Atspi.Text.get_character_count(one)))
  except Exception:
    return ''
def look(one, above, depth):
  if one is None or depth > 60 or len(found) >= 400 or time.time() > end: return
  try:
    if depth == 1 and wanted and one.get_process_id() not in wanted: return
    role = one.get_role_name()
    states = one.get_state_set()
    if depth > 1 and not states.contains(S.SHOWING): return
    name = ' '.join((one.get_name() or '').split())
    text = '' if role == 'password text' or depth < 2 else ' '.join(text_of(one).replace('\\ufffc', ' ').split())
    place = one.get_extents(Atspi.CoordType.SCREEN) if depth > 1 else None
    fresh = [word for word in [name if role not in boxes else '', text] if word and not any(word in said for said in above)]
    if place and place.width > 0 and place.height > 0 and (fresh or role in used or states.contains(S.EDITABLE) and role not in boxes):
      are = [word for state, word in told if states.contains(state)]
      if not states.contains(S.SENSITIVE) and not states.contains(S.ENABLED): are.append('disabled')
      found.append([role, name, text if text != name else '', place.x, place.y, place.width, place.height, ' '.join(are)])
    if role == 'password text': return
    for at in range(min(one.get_child_count(), 500)): look(one.get_child_at_index(at), [name, text], depth + 1)
  except Exception: pass
look(Atspi.get_desktop(0), [], 0)
print(sys.argv[1] + ' ' + json.dumps(found), flush=True)
`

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
