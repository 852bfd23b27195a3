/** Deep Dive: a stroke lifts the swimmer, gravity pulls it down, and each gate that it passes counts. */

export interface Gate {
  /** Its left edge. */
  x: number
  /** The middle of its gap. */
  center: number
  passed: boolean
}

export interface CompanionGameState {
  x: number
  y: number
  /** Downwards, a second. */
  velocity: number
  score: number
  over: boolean
  gates: readonly Gate[]
}

export const FIELD = { width: 640, height: 320 } as const
export const GATE = { width: 36, gap: 69 } as const
const swimmer = 22
const farthest = 204.8
const longestStep = 1 / 30

export const newCompanionGame = (): CompanionGameState => ({
  ...{ x: 80, y: 160, velocity: -150, score: 0, over: false },
  gates: [{ x: 680, center: 160, passed: false }],
})

export const swimCompanionGame = (state: CompanionGameState): CompanionGameState =>
  state.over ? state : { ...state, velocity: -220 }

/** `dt` in seconds. A page that stood still doesn't throw the swimmer ahead. */
export function stepCompanionGame(state: CompanionGameState, dt: number, random = Math.random): CompanionGameState {
  if (state.over) return state
  const time = Math.min(Math.max(dt, 0), longestStep)
  const velocity = state.velocity + 540 * time
  const x = Math.min(farthest, state.x + 65 * time)
  const y = state.y + velocity * time

  const moved = state.gates.map((gate) => {
    const left = gate.x - 120 * time
    return { ...gate, x: left, passed: gate.passed || left + GATE.width < x - swimmer }
  })
  const passed = moved.filter((gate, at) => gate.passed && !state.gates[at]!.passed).length
  const gates = moved.filter((gate) => gate.x + GATE.width > 0)
  if ((gates.at(-1)?.x ?? 0) < 420) gates.push({ x: 680, center: 105 + random() * 110, passed: false })

  const hits = ({ x: left, center }: Gate) =>
    x + swimmer > left && x - swimmer < left + GATE.width && Math.abs(y - center) + swimmer > GATE.gap
  const over = y - swimmer <= 0 || y + swimmer >= FIELD.height || gates.some(hits)
  return { x, y, velocity, score: state.score + passed, over, gates }
}
