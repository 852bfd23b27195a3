/** A place for each dot on every glyph. Reckoned once, and kept for the page: it holds no colours. */
import { alongDiagonal, clamp, DIAGONAL_DOT_ORDER, DOTS, hypot, lerp, type Point } from './field.ts'
import { ActivityGlyphs, type FieldKind, type GlyphKind } from './glyphs.ts'

export interface FormSlot {
  x: number
  y: number
  zone: number
  part: number
  /** 1 on the outline, less and less inside. */
  rim: number
  /** From 0 to 1, another one for each: what rises doesn't rise in step. */
  u: number
}

interface GlyphForm {
  /** How far its slots are apart. */
  pitch: number
  slots: readonly FormSlot[]
}

/** With these, each glyph has nearly as many slots as there are dots, and never more. */
const pitches: Readonly<Record<FieldKind, number>> = {
  ...{ thinking: 0.0222, reading: 0.0354, searching: 0.0239, editing: 0.0191, executing: 0.0213, testing: 0.024 },
  ...{ browsing: 0.0284, computer: 0.0194, memory: 0.0234, responding: 0.0318, delegating2: 0.023 },
  ...{ delegating3: 0.024, waiting: 0.0301, done: 0.0211 },
}

/** The outline runs a little inside the shape. */
const inset = 0.008
const cells = 88
const reach = 0.92
const gridAt = (at: number) => -reach + (at * 2 * reach) / cells

/** Where the outline crosses the cells of a grid. */
function outlineOf(kind: FieldKind): Point[] {
  const glyph = ActivityGlyphs[kind]
  const values = Array.from({ length: cells + 1 }, (_, row) =>
    Array.from({ length: cells + 1 }, (_, column) => glyph(gridAt(column), gridAt(row)).d + inset),
  )
  const points: Point[] = []
  for (let row = 0; row < cells; row++) {
    for (let column = 0; column < cells; column++) {
      const corners = [
        [column, row],
        [column + 1, row],
        [column + 1, row + 1],
        [column, row + 1],
      ] as const
      const crossings = corners.flatMap(([fromX, fromY], at): Point[] => {
        const [toX, toY] = corners[(at + 1) % 4]!
        const [a, b] = [values[fromY]![fromX]!, values[toY]![toX]!]
        if (a < 0 === b < 0) return []
        const t = clamp(a / (a - b || 1e-9))
        return [[lerp(gridAt(fromX), gridAt(toX), t), lerp(gridAt(fromY), gridAt(toY), t)]]
      })
      const [first, second] = crossings
      if (first && second) points.push([(first[0] + second[0]) / 2, (first[1] + second[1]) / 2])
    }
  }
  return points.sort((a, b) => Math.atan2(a[1], a[0]) - Math.atan2(b[1], b[0]))
}

/** The outline in its order, and what lies within it. */
function FormSampler(kind: FieldKind, spacing: number): { outline: FormSlot[]; inside: FormSlot[] } {
  const glyph = ActivityGlyphs[kind]
  const outline: FormSlot[] = []
  const isClear = (x: number, y: number, distance: number) =>
    outline.every((slot) => hypot(x - slot.x, y - slot.y) >= distance)
  for (const [x, y] of outlineOf(kind)) {
    if (!isClear(x, y, 0.88 * spacing)) continue
    const { zone, part } = glyph(x, y)
    outline.push({ x, y, zone, part, rim: 1, u: 0 })
  }

  const inside: FormSlot[] = []
  let isShifted = false
  for (let y = -0.9; y <= 0.9; y += 0.8660254 * spacing) {
    for (let x = -0.9 + (isShifted ? spacing / 2 : 0); x <= 0.9; x += spacing) {
      const { d, zone, part } = glyph(x, y)
      if (d > -inset || !isClear(x, y, 0.74 * spacing)) continue
      inside.push({ x, y, zone, part, rim: Math.exp(-Math.max(0, -d - inset) / 0.085), u: 0 })
    }
    isShifted = !isShifted
  }
  return { outline, inside }
}

/** Numbers from 0 to 1 that never come close to an earlier one. */
const scattered = (at: number) => (at * 0.618034) % 1

/** Exactly one slot for each dot, along the diagonal. */
function buildGlyphForm(kind: FieldKind): GlyphForm {
  const pitch = pitches[kind]
  const { outline, inside } = FormSampler(kind, pitch)
  const slots = [...outline, ...inside].slice(0, DOTS)
  // What is left over doubles some of the outline.
  for (let at = 0; slots.length < DOTS; at++) slots.push(outline[Math.floor(scattered(at) * outline.length)]!)
  const all = slots.map((slot, at) => ({ ...slot, u: scattered(at) }))
  return { pitch, slots: all.sort((a, b) => alongDiagonal([a.x, a.y]) - alongDiagonal([b.x, b.y])) }
}

const forms = new Map<FieldKind, GlyphForm>()

/** The slots are in the order of the dots. */
export function getGlyphForm(kind: GlyphKind, agents = 3): GlyphForm {
  const field = kind === 'delegating' ? (agents >= 3 ? 'delegating3' : 'delegating2') : kind
  const known = forms.get(field)
  if (known) return known
  const { pitch, slots } = buildGlyphForm(field)
  const byDot = Array<FormSlot>(DOTS)
  for (const [at, dot] of DIAGONAL_DOT_ORDER.entries()) byDot[dot] = slots[at]!
  const form = { pitch, slots: byDot }
  forms.set(field, form)
  return form
}

const GLYPH_WARM_ORDER: readonly (readonly [GlyphKind, agents: number])[] = [
  ...(
    ['thinking', 'responding', 'reading', 'editing', 'executing', 'searching', 'testing', 'waiting', 'done'] as const
  ).map((kind) => [kind, 3] as const),
  ['delegating', 2],
  ['delegating', 3],
  ...(['browsing', 'computer', 'memory'] as const).map((kind) => [kind, 3] as const),
]

type WhenIdle = (run: () => void, options: { timeout: number }) => unknown

let isWarm = false

/** Reckons all forms while the page has nothing else to do, so that no picture waits for one. */
export function warmGlyphForms(whenIdle: WhenIdle | undefined): void {
  if (isWarm || !whenIdle) return
  isWarm = true
  const step = (at: number) => {
    const next = GLYPH_WARM_ORDER[at]
    if (!next) return
    whenIdle(
      () => {
        getGlyphForm(...next)
        step(at + 1)
      },
      { timeout: 4000 },
    )
  }
  step(0)
}
