/**
 * What lives in the sea, and when it moves: a net of light below the surface, bubbles, a wake through the transcript, and now
 * and then a large animal. While no agent works, nothing moves and no picture is drawn that isn't another one.
 */
import type { AtmospherePhase } from '#renderer/vuzez/ocean/atmosphere.ts'
import type { Theme } from '#renderer/vuzez/ocean/light.ts'
import type { VuzezVisits } from '#renderer/vuzez/ocean/preferences.ts'
import { type Drawing, type Figure, MOST_FIGURES, type OceanMask } from './draw.ts'
import { findVisitLane, fitsOpenWater, openWaterBottom, SHYNESS, type Water } from './openWater.ts'
import { OCEAN_SPECIES, radians } from './species.ts'

export interface SeaState {
  theme: Theme
  phase: AtmospherePhase
  visits: VuzezVisits
  /** The open conversation works. */
  swimming: boolean
  /** Any conversation does. */
  working: boolean
  visible: boolean
}

export interface SeaSize {
  width: number
  height: number
  dpr: number
}

/** How the sea is doing, for tools that watch it. */
export interface OceanStats {
  /** Drawn since it began. */
  frames: number
  mode: 'hidden' | 'swimming' | 'visit' | 'still'
  /** Which large animal is there. */
  visit: string | null
  /** Figures of the last picture. */
  drawn: number
  masks: number
  /** Its bubbles and the animal, in whole pixels. */
  creatures: { kind: number; x: number; y: number; width: number; height: number }[]
}

interface Visit {
  /**
   * Index into OCEAN_SPECIES, which the figure passes on to the shader.
   */
  species: number
  /** Somebody has called it: it comes whether or not anybody works. */
  isCalled: boolean
  length: number
  box: { width: number; height: number }
  /** How far below the lane's upper edge the body's axis lies. */
  axis: number
  lane: { y: number; start: number; end: number }
  /**
   * 1 swims from the lane's start to its end, -1 the other way.
   */
  direction: 1 | -1
  /** Of its way, in milliseconds. */
  at: number
  duration: number
  /** It fades when the last work has ended. */
  presence: number
}

type Ink = readonly [number, number, number]
const inks: Record<Theme, { ink: Ink; strength: number; seafoam: Ink; warm: Ink }> = {
  dark: { ink: [132, 184, 250], strength: 0.42, seafoam: [127, 223, 200], warm: [240, 190, 130] },
  light: { ink: [21, 82, 198], strength: 0.36, seafoam: [21, 154, 159], warm: [123, 75, 6] },
}

/**
 * Mixes the theme's ink with a second colour and scales it from 255 to 1. Dark red in a group: 132
 * + (127 - 132) * 0.72 = 128.4, so about 0.5. Phases not named here take a share of 0 and keep the
 * plain ink.
 */
export function oceanInk(theme: Theme, phase: AtmospherePhase): Ink {
  const { ink, seafoam, warm } = inks[theme]
  const mixed = (to: Ink, share: number) => ink.map((value, at) => (value + (to[at]! - value) * share) / 255)
  const colour =
    phase === 'group'
      ? mixed(seafoam, 0.72)
      : phase === 'breath'
        ? mixed(seafoam, 0.42)
        : mixed(warm, phase === 'attention' ? 0.45 : 0)
  return colour as unknown as Ink
}

/** Spreads numbers that follow each other. */
function hashIndex(index: number): number {
  // The same index gives the same number, so a bubble keeps its place and rhythm without being
  // stored. The last shift makes it unsigned, as the remainders taken from it must not be
  // negative.
  let hash = index ^ 61
  hash ^= hash >>> 16
  hash = Math.imul(hash, 9)
  hash ^= hash >>> 4
  hash = Math.imul(hash, 668265261)
  return (hash ^ (hash >>> 15)) >>> 0
}

/** One swell in each period. */
function oceanPulse(time: number, period: number, length: number, floor: number, offset: number): number {
  // With a length of 600 and a floor of 0.55 it reaches 0.775 after 150 ms, 1 after 300, and is
  // back at the floor after 600 until the period ends.
  const at = (time + offset) % period
  return at >= length ? floor : floor + (1 - floor) * 0.5 * (1 - Math.cos((2 * Math.PI * at) / length))
}

const ease = (level: number) => level * level * (3 - 2 * level)

/**
 * Equal columns and equal data length imply equal rows. The channel is compared as text, which
 * also covers null.
 */
const isSameMask = (one: OceanMask, other: OceanMask) =>
  one.cols === other.cols &&
  String(one.channel) === String(other.channel) &&
  one.data.length === other.data.length &&
  one.data.every((cell, at) => cell === other.data[at])

const fadeMs = 400
const holdMs = 800

/** `drawing` is null while the graphics card has let go of it. */
export function createScene(size: SeaSize, state: SeaState, drawing: Drawing | null, random = Math.random) {
  // All state of the scene lives in this closure. The methods returned below change it and call
  // redraw; that draws at once or leaves it to the pending tick, and run keeps the ticks coming
  // while something moves.
  let mask: OceanMask | null = null
  let pointer: Water['pointer'] = null
  // Time for net, bubbles and wake. It runs only as fast as the eased swimLevel, so they slow
  // down, stop and later go on from the same place.
  let swimClock = 0
  let wakeOrigin = 0
  let swimLevel = state.swimming ? 1 : 0
  let stoppedAt = Number.NEGATIVE_INFINITY
  let lastTick = 0
  // Not null means that a tick is pending, which will draw whatever has changed by then.
  let timer: ReturnType<typeof setTimeout> | null = null
  let visit: Visit | null = null
  let visitTimer: ReturnType<typeof setTimeout> | null = null
  let visitDueAt = 0
  /** What is left of the time until the next visit. */
  let visitIn: number | null = null
  let [frames, masks] = [0, 0]
  let shown: readonly Figure[] = []
  const fades = new Map<string, number>()
  let isFading = false

  /** From 0 to 1: what comes into open water appears little by little, unless nothing moves. */
  function fadeInItem(key: string, fits: boolean, step: number): number {
    // What gets covered disappears at once; only appearing takes time, about six steps of 67 ms. A
    // step of 0 shows it in full, since no later picture would finish the fade.
    const level = !fits ? 0 : step === 0 ? 1 : Math.min(1, (fades.get(key) ?? 0) + step / fadeMs)
    fades.set(key, level)
    if (fits && level < 1) isFading = true
    return level
  }

  // Generators run in this order, and later figures are blended over earlier ones. A figure is 16
  // numbers: its rectangle, then its kind (4 net, 2 bubble, 3 animal, 5 wake) and its strength.
  const figures = {
    *net(water: Water, strength: number): Generator<Figure> {
      const { width, height } = water
      // At most 130 pixels, within the 136 that the mask thins out. Windows lower than 150 pixels
      // get no net.
      const depth = Math.min(0.16 * height, 130)
      if (depth < 24) return
      yield [
        0,
        0,
        width,
        depth,
        4,
        0.9 * strength,
        1,
        3,
        swimClock / 1000,
        depth,
        0.55 * width,
        0.3 * width,
        0,
        0,
        0,
        0,
      ]
    },
    *bubbles(water: Water, strength: number, step: number): Generator<Figure> {
      const count = water.width < 700 ? 2 : water.width < 1100 ? 4 : 6
      for (let index = 0; index < count; index++) {
        // Different offsets and periods keep the bubbles from rising in step.
        const offset = hashIndex(index) % 9000
        const x = 12 + (hashIndex(index + 977) % Math.max(1, water.width - 24))
        const period = 3200 + (hashIndex(index + 313) % 2600)
        const time = swimClock + offset
        const rise = (time % period) / period
        // A bubble's top climbs at most 10 + 64 + 6 = 80 pixels above the floor, so 84 free pixels
        // hold its whole way.
        const floor = openWaterBottom(water, x - 6, x + 6, 84)
        if (floor === null) continue
        const size = 3 + 3 * rise
        const left = x + 2 * Math.sin((2 * Math.PI * time) / 2100) - size / 2
        const top = floor - 10 - 64 * rise - size
        const fade = fadeInItem(`bubble ${index}`, fitsOpenWater(water, left, top, left + size, top + size), step)
        const twinkle = oceanPulse(swimClock, 2600 + (offset % 700), 600, 0.55, offset) * (0.25 + 0.75 * (1 - rise))
        if (fade > 0) yield [left, top, size, size, 2, strength * twinkle * fade, 1, 1, 0, 0, 0, 0, 0, 0, 0, 0]
      }
    },
    *animal(water: Water, strength: number, step: number): Generator<Figure> {
      if (!visit) return
      const { species, length, box, axis, lane, direction, at, duration, presence } = visit
      // The way is longer than the lane by the animal's own box. In a lane from 200 to 1000 with a
      // box of 300, left runs from -100 to 1000: it begins and ends wholly outside.
      const way = (at / duration) * (lane.end - lane.start + box.width)
      const left = direction > 0 ? lane.start - box.width + way : lane.end - way
      // Cut off at the lane's ends, so that it isn't drawn over what borders them. The uncut left
      // is passed on as well, for the shader to place the body.
      const [from, to] = [Math.max(lane.start, left), Math.min(lane.end, left + box.width)]
      const fade = fadeInItem('vuzez', to > from && fitsOpenWater(water, from, lane.y, to, lane.y + box.height), step)
      if (fade === 0) return
      const alpha = Math.min(0.3, strength) * fade * presence
      const about = [3, alpha, direction, length / 55, species, at / 2600, left, lane.y]
      yield [from, lane.y, to - from, box.height, ...about, length, lane.start, lane.end, axis]
    },
    *wake({ pointer }: Water, strength: number): Generator<Figure> {
      // After good work the wake ebbs away with swimLevel; after any other end it is gone at once.
      const isShown = state.swimming || (state.phase === 'breath' && swimLevel > 0)
      if (!mask?.channel || !isShown) return
      const [x, y, width, height] = mask.channel
      const length = Math.min(160, 0.32 * width)
      const loop = width + length
      // When swimming starts, the clock equals wakeOrigin and left equals x, so the wake is in
      // view immediately. From there it moves 48 pixels a second at full level, leaves on the
      // right and enters again from the left.
      const place = ((0.048 * (swimClock - wakeOrigin) + length) % loop) / loop
      const left = x - length + loop * place
      const line = y + height * (0.58 + 0.14 * Math.sin(2 * Math.PI * place))
      const isNear =
        pointer !== null &&
        pointer.x > left - SHYNESS &&
        pointer.x < left + length + SHYNESS &&
        Math.abs(pointer.y - line) < SHYNESS
      const alpha = strength * ease(swimLevel) * (state.theme === 'light' ? 1.8 : 1)
      if (!isNear) yield [left, line, length, 21, 5, alpha, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0]
    },
  }

  /** `step` of 0: nothing has moved. */
  function figuresAfter(step: number): readonly Figure[] {
    const { width, height } = size
    if (!mask) return []
    // Has to be cleared before the generators run, because fadeInItem sets it again while they do.
    isFading = false
    const water: Water = { width, height, mask, pointer }
    const { strength } = inks[state.theme]
    return Object.values(figures)
      .flatMap((figure) => [...figure(water, strength, step)])
      .slice(0, MOST_FIGURES)
  }

  function renderOceanFrame(step: number) {
    const { width, height, dpr } = size
    if (!drawing || !mask || width <= 0 || height <= 0) return
    frames++
    shown = figuresAfter(step)
    drawing.draw({ figures: shown, ink: oceanInk(state.theme, state.phase), width, height, dpr })
  }

  function oceanTick() {
    // Cleared first, or run at the end would take this tick for a pending one and the motion would
    // stop.
    timer = null
    const now = performance.now()
    // After a long delay the sea goes on by 100 ms at most instead of jumping.
    const step = Math.min(100, Math.max(0, now - lastTick))
    lastTick = now
    if (state.swimming) swimLevel = Math.min(1, swimLevel + step / 450)
    else if (now >= stoppedAt + holdMs) swimLevel = Math.max(0, swimLevel - step / 600)
    // Follows the change of swimLevel above: at a level of 0.25 the clock gains about 16 % of the
    // step.
    swimClock += step * ease(swimLevel)
    if (visit) {
      visit.at += step
      if (!state.working && !visit.isCalled) visit.presence = Math.max(0, visit.presence - step / 600)
      // Ends before drawing, so that this picture already shows the water without the animal.
      if (visit.at >= visit.duration || visit.presence === 0) endVisit()
    }
    renderOceanFrame(step)
    // Asked at each tick, since swimLevel reaches 0 here and no message tells of it.
    scheduleVisit()
    run()
  }

  const isMoving = () => state.swimming || swimLevel > 0 || visit !== null || isFading
  const isSeen = () => state.visible && drawing !== null

  function run() {
    if (timer !== null || !isSeen() || !isMoving()) return
    timer = setTimeout(oceanTick, state.swimming || swimLevel > 0 ? 1000 / 15 : 1000 / 12)
  }

  /** Shows what has changed; if it moves, with its next step. */
  function redraw() {
    if (!isSeen()) return
    if (timer === null) {
      // Nothing was moving, so this picture has no step. The clock is set afterwards, or the next
      // tick would count the pause as motion.
      renderOceanFrame(0)
      lastTick = performance.now()
    }
    run()
  }

  function stop() {
    if (timer !== null) clearTimeout(timer)
    timer = null
  }

  function endVisit() {
    visit = null
    fades.delete('vuzez')
  }

  // A fixed least time plus an exponentially distributed one. For "sometimes" and a random 0.5
  // that is 3 + 4 * 0.69, about 5.8 minutes. random stays below 1, so the logarithm is finite.
  function nextVisitDelay(): number {
    const [least, more] = state.visits === 'sometimes' ? [180_000, 240_000] : [480_000, 600_000]
    return least - Math.log(1 - random()) * more
  }

  /** The time until a visit passes only while somebody works and the open conversation leaves room for it. */
  function scheduleVisit() {
    const isTime = isSeen() && state.working && state.visits !== 'never' && !state.swimming && swimLevel === 0
    if (!isTime || visit) return pauseVisitSchedule()
    if (visitTimer !== null) return
    // A paused wait goes on with what was left of it; a new one is drawn only after a visit was
    // tried or the preference changed.
    const delay = visitIn ?? nextVisitDelay()
    visitDueAt = performance.now() + delay
    visitTimer = setTimeout(() => {
      visitTimer = null
      startVisit(null)
    }, delay)
  }

  function pauseVisitSchedule() {
    if (visitTimer === null) return
    clearTimeout(visitTimer)
    visitTimer = null
    // At least a second, so that no animal appears in the very moment the wait resumes.
    visitIn = Math.max(1000, visitDueAt - performance.now())
  }

  function startVisit(called: { species: string | null } | null) {
    visitIn = null
    // Null where no lane is wide enough. Then scheduleVisit begins a new wait if the conditions
    // still hold.
    visit = mask && chooseVisit({ ...size, mask, pointer }, random, called)
    scheduleVisit()
    redraw()
  }

  return {
    resize(next: SeaSize) {
      size = next
      redraw()
    },
    // An equal mask is counted but neither uploaded nor drawn. Without a drawing it is just kept,
    // and drawWith uploads it later.
    cover(next: OceanMask) {
      const isSame = mask !== null && isSameMask(mask, next)
      mask = next
      masks++
      if (isSame) return
      drawing?.uploadMask(next)
      redraw()
    },
    // While a tick is pending, the trial picture is skipped: figuresAfter(0) changes the fades and
    // would complete a running one.
    point(next: Water['pointer']) {
      pointer = next
      // Far from everything that swims it changes nothing.
      if (timer !== null || String(figuresAfter(0)) !== String(shown)) redraw()
    },
    change(patch: Partial<SeaState>) {
      const before = state
      state = { ...state, ...patch }
      const now = performance.now()
      if (state.swimming && !before.swimming) wakeOrigin = swimClock
      // After good work the wake stays for a moment.
      if (before.swimming && !state.swimming) stoppedAt = state.phase === 'breath' ? now : now - holdMs
      if (state.visits !== before.visits) {
        pauseVisitSchedule()
        visitIn = null
        if (state.visits === 'never') endVisit()
      }
      if (!state.visible) stop()
      scheduleVisit()
      redraw()
    },
    /** Has a large animal come by now; which one, chance decides where none is named. */
    call(species: string | null) {
      // Ignored while hidden or while an animal is there. The visits preference isn't asked, so a
      // call works with "never" too.
      if (!isSeen() || visit) return
      pauseVisitSchedule()
      startVisit({ species })
    },
    stats(): OceanStats {
      const moving = state.swimming || swimLevel > 0 ? 'swimming' : visit ? 'visit' : 'still'
      const creatures = shown.flatMap(([x, y, width, height, kind]) =>
        kind === 2 || kind === 3
          ? [{ kind, x: Math.round(x!), y: Math.round(y!), width: Math.round(width!), height: Math.round(height!) }]
          : [],
      )
      return {
        ...{ frames, masks, creatures, drawn: shown.length, mode: state.visible ? moving : 'hidden' },
        visit: visit && OCEAN_SPECIES[visit.species]!.id,
      }
    },
    // Null stops the ticks and pauses the wait for a visit. A new drawing has no mask yet, so it
    // must be uploaded before redraw.
    drawWith(next: Drawing | null) {
      drawing = next
      if (mask) drawing?.uploadMask(mask)
      stop()
      scheduleVisit()
      redraw()
    },
  }
}

/** Null where there is no room for it. */
function chooseVisit(water: Water, random: () => number, called: { species: string | null } | null): Visit | null {
  // An unknown name gives -1 and so falls back to the first species.
  const species = called?.species
    ? Math.max(
        0,
        OCEAN_SPECIES.findIndex(({ id }) => id === called.species),
      )
    : Math.floor(random() * OCEAN_SPECIES.length)
  const { upper, lower, flipper, dorsal, tusk, length: full } = OCEAN_SPECIES[species]!
  // Full length from a width of 1400, 0.8 of it at 1120, and never less than 0.6.
  const length = full * Math.min(1, Math.max(0.6, water.width / 1400))
  const [flipperAt, flipperLength, angle] = flipper
  const root = lower[Math.round(11 * flipperAt)]!
  // Shares of the body's length from its axis, with y growing downwards: top takes in the back and
  // dorsal fin, bottom the belly or the flipper's tip, each with 0.05 to spare.
  const top = Math.min(...upper) - dorsal[1] - 0.05
  const bottom = Math.max(...lower, root + flipperLength * Math.sin(radians(angle))) + 0.05
  const box = { width: length * (1.08 + tusk), height: (bottom - top) * length }
  const wanted = Math.max(0.45 * water.width, 1.6 * length)
  const lane = findVisitLane(water, box.height, wanted)
  // An animal called by name is content with a lane as long as its body; the others need the
  // wanted width.
  if (!lane || lane.end - lane.start < (called?.species ? length : wanted)) return null
  // Pixels by pixels a second: at a width of 1400 it swims about 31, so 1400 pixels of way take 45
  // seconds.
  const duration = ((lane.end - lane.start + box.width) / Math.max(18, water.width / 45)) * 1000
  const direction = random() < 0.5 ? 1 : -1
  return {
    species,
    isCalled: called !== null,
    length,
    box,
    axis: -top * length,
    lane,
    direction,
    at: 0,
    duration,
    presence: 1,
  }
}
