/** What a Vuzez can be seen doing, each with its colours and its pictures. */
import {
  BookIcon,
  ChatIcon,
  CheckIcon,
  FlaskIcon,
  GlobeIcon,
  type Icon,
  LayersIcon,
  LightbulbIcon,
  PencilIcon,
  PeopleIcon,
  PointerIcon,
  SearchIcon,
  ToolIcon,
  WarningIcon,
} from '#renderer/kit/icons/icons.ts'
import type { VuzezColorFamily } from '#renderer/vuzez/look/ramp.ts'
import type { GlyphKind } from './glyphs.ts'
import type { CreatureSignal } from './signal.ts'

/**
 * Everything here may be left out, so whoever reads a look needs a fallback: rest has no entries
 * at all, needs_you has no icon and blocked has no glyph.
 */
interface Look {
  /** Without: the Vuzez's own colour. */
  family?: VuzezColorFamily
  /** What large creatures turn into. */
  glyph?: GlyphKind
  /** What small ones carry. Without one they carry a lantern, or nothing. */
  icon?: Icon
}

/**
 * The keys are the list of forms: ActivityForm is derived from them, so a new form begins with an
 * entry here. `as const` with `satisfies` checks the values against Look without losing the
 * literal keys.
 */
const looks = {
  rest: {},
  thinking: { family: 'gold', glyph: 'thinking', icon: LightbulbIcon },
  reading: { family: 'blue', glyph: 'reading', icon: BookIcon },
  searching: { family: 'blue', glyph: 'searching', icon: SearchIcon },
  editing: { family: 'seafoam', glyph: 'editing', icon: PencilIcon },
  working: { family: 'blue', glyph: 'executing', icon: ToolIcon },
  testing: { family: 'seafoam', glyph: 'testing', icon: FlaskIcon },
  browsing: { family: 'blue', glyph: 'browsing', icon: GlobeIcon },
  computer: { family: 'blue', glyph: 'computer', icon: PointerIcon },
  remembering: { family: 'violet', glyph: 'memory', icon: LayersIcon },
  replying: { family: 'seafoam', glyph: 'responding', icon: ChatIcon },
  delegating: { family: 'seafoam', glyph: 'delegating', icon: PeopleIcon },
  needs_you: { family: 'amber', glyph: 'waiting' },
  done: { family: 'seafoam', glyph: 'done', icon: CheckIcon },
  // Its picture is that of the work that failed.
  blocked: { family: 'rose', icon: WarningIcon },
} as const satisfies Record<string, Look>

export type ActivityForm = keyof typeof looks

export const lookOf = (form: ActivityForm): Look => looks[form]

/**
 * Words of a signal that have a form of their own. Several may share one, as memory and
 * remembering do. Any word that isn't here counts as working, so executing needs no entry.
 */
const kinds: Readonly<Record<string, ActivityForm>> = {
  ...{ thinking: 'thinking', reading: 'reading', searching: 'searching', editing: 'editing', testing: 'testing' },
  ...{ browsing: 'browsing', computer: 'computer', delegating: 'delegating' },
  ...{ memory: 'remembering', remembering: 'remembering', responding: 'replying', replying: 'replying' },
}

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from passing as a kind. Null,
 * undefined, an empty string and unknown words all end as working.
 */
const activityFormOfKind = (kind: string | null | undefined): ActivityForm =>
  (kind && Object.hasOwn(kinds, kind) && kinds[kind]) || 'working'

/** The person comes first, then what went wrong. */
export function vuzezActivityForm({
  act,
  kind,
  state,
  mark,
  agents = 0,
  runningJobs = 0,
}: CreatureSignal): ActivityForm {
  const isWaiting = kind === 'waiting' || kind === 'needs_you'
  // The order of these returns decides between signals that disagree: a running one whose act is
  // "needs" needs the person, and a running one whose act is "hmm" is blocked.
  if (state === 'needs_you' || act === 'needs' || mark === 'lantern' || isWaiting) return 'needs_you'
  if (state === 'blocked' || act === 'hmm' || mark === 'danger') return 'blocked'
  // Comes before the test for busy, so an act of "done" wins over a state that still says running.
  if (act === 'done' || state === 'ready' || kind === 'done') return 'done'
  const isBusy = state === 'running' || state === 'stopping' || act === 'busy' || act === 'group' || mark === 'live'
  if (!isBusy) return 'rest'
  // Two helpers or two jobs outweigh the kind: with kind "reading", one agent gives reading and
  // two give delegating.
  return act === 'group' || agents >= 2 || runningJobs >= 2 ? 'delegating' : activityFormOfKind(kind)
}

/**
 * Blocked has no glyph, so it borrows that of the failed kind: "testing" gives the testing glyph,
 * while null falls back to working and gives "executing". The result is null only for rest.
 */
export function glyphKindForForm(form: ActivityForm, failedKind: string | null): GlyphKind | null {
  return lookOf(form === 'blocked' ? activityFormOfKind(failedKind) : form).glyph ?? null
}
