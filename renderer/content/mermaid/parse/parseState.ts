/*
 * Turns the lines of a state diagram into states, links and composite states for the graph layout.
 * States live in one map, and while composites are open on the stack, a registered state becomes a
 * member of them. A note over several lines suspends the rules until its end line. Finally, states
 * that were only mentioned and in fact name a composite's box are removed.
 */
import { layoutGraph } from '#renderer/content/mermaid/layout/layoutGraph.ts'
import { inOneLine } from '#renderer/content/mermaid/layout/textSize.ts'
import type { Direction, Link, MermaidModel, Shape, Subgraph } from '#renderer/content/mermaid/model.ts'
import { withoutGroups } from './groups.ts'
import { Refusal, unreadable } from './refusal.ts'
import { directionRule, type Rule, readLine, styling } from './rules.ts'
import { name, styled } from './source.ts'

const mostStates = 200

interface State {
  id: string
  label: string
  shape: Shape
  explicit: boolean
}

/**
 * One capturing group for either kind of end, `[*]` or a name, so the link rule below gets source
 * and target as its first two values.
 */
const anyEnd = String.raw`(\[\*\]|${name})${styled}`
const title = '(?:"([^"]+)" as )?'
const pattern = (text: string) => new RegExp(`^${text}$`, 'iu')

export function parseState(_header: string, body: readonly string[]): MermaidModel {
  const states = new Map<string, State>()
  const links: Link[] = []
  const composites: Subgraph[] = []
  const open: Subgraph[] = []
  let direction: Direction = 'TD'
  let note = null as { of: string; lines: string[] } | null

  // An empty label changes nothing about a known state, and a given one marks it as explicit. The
  // shape counts only at the first mention. The id is returned so that calls can be nested in a
  // link.
  const register = (id: string, label = '', shape: Shape = 'round') => {
    const known = states.get(id) ?? { id, label: id, shape, explicit: false }
    states.set(id, label ? { ...known, label, explicit: true } : known)
    for (const { members } of open) members.add(id)
    if (states.size > mostStates) throw new Refusal('State diagram exceeds maximum state limit')
    return id
  }
  /** Each composite state has a beginning and an end of its own. */
  const registerEnd = (id: string, shape: 'start' | 'end') =>
    id === '[*]' ? register(`__${shape}__${open.at(-1)?.id ?? ''}`, '', shape) : register(id)
  const connect = (from: string, to: string, label: string) =>
    links.push({ from, to, label, style: 'solid', markerStart: 'none', markerEnd: 'arrow' })
  // The map's size makes the id unique: with three states the note is `__note__3`, and adding it
  // raises the size for the next. It is taken before `of` is registered, which may add a state
  // too.
  const addNote = (of: string, text: string) => {
    const to = register(`__note__${states.size}`, text, 'note')
    links.push({ from: register(of), to, label: '', style: 'dotted', markerStart: 'none', markerEnd: 'none' })
  }

  const rules: Rule[] = [
    // Inside a composite state it would turn only that one.
    directionRule((given) => {
      if (given && open.length === 0) direction = given
    }),
    [pattern(`note (?:left|right) of (${name}) ?: ?(.+)`), addNote],
    [pattern(`note (?:left|right) of (${name})`), (of = '') => void (note = { of, lines: [] })],
    [
      pattern(String.raw`state ${title}(${name})${styled} ?\{`),
      (words = '', id = '') => {
        // The composite itself isn't registered as a state. If a link names it, that makes a state
        // that isn't explicit, which `withoutGroups` can recognise as the box.
        const composite = { id, title: words || id, members: new Set<string>() }
        composites.push(composite)
        open.push(composite)
      },
    ],
    [/^\}$/, () => void open.pop()],
    [pattern(`state (${name}) <<choice>>`), (id = '') => void states.set(register(id), choice(id))],
    [pattern(`state ${title}(${name})${styled}`), (words, id = '') => void register(id, words)],
    [
      pattern(`${anyEnd} ?--> ?${anyEnd}(?: ?:(?!::) ?(.*))?`),
      (source = '', target = '', label = '') => {
        // The side of the arrow decides what `[*]` means. Inside the composite `Run`, `[*] -->
        // Idle` starts at `__start__Run`, and a second `[*]` on the left there shares that state.
        const from = registerEnd(source, 'start')
        connect(from, registerEnd(target, 'end'), inOneLine(label))
      },
    ],
    styling,
    [
      pattern(`(${name})${styled}(?: ?:(?!::) ?(.+))?`),
      (id = '', text = '') => {
        const known = states.get(register(id))
        if (text) register(id, `${known?.label}\n${text}`)
      },
    ],
  ]
  for (const line of body) {
    // Inside a note the text is kept as it is, even where it looks like a link or a closing brace.
    if (!note) readLine(line, rules)
    else if (/^end note$/i.test(line)) {
      addNote(note.of, note.lines.join('\n'))
      note = null
    } else note.lines.push(line)
  }
  // A note still open here has swallowed the remaining lines, so the diagram can't be whole.
  if (note) throw unreadable('note')
  if (states.size === 0) throw new Refusal('Empty state diagram')
  const nodes = withoutGroups(states.values(), composites)
  return { kind: 'state', direction, ...layoutGraph(nodes, links, direction, composites) }
}

/**
 * Explicit although it has no text, so that `withoutGroups` doesn't take it for a mere mention of
 * a group.
 */
const choice = (id: string): State => ({ id, label: '', shape: 'diamond', explicit: true })
