/**
 * What the foundation calls of folders above it, which it may not import. A slot is called like any function; whoever has
 * the thing puts it in, once, in its `register.ts`. Until then the slot does and answers nothing, and whatever leads only
 * into it isn't offered: `isFilled` tells. Folders with slots of their own make them with `slot`, in their `slots.ts`.
 */
import { type ComponentType, createElement, type ReactNode } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import type { HostState } from '#core/records/hostState.ts'
import type { Off } from '#core/signal.ts'
import { type CrewRegistry, emptyCrew } from './notices/crewTypes.ts'
import type { ConversationPane, CustomizePage } from './routes/routes.ts'
import type { TurnSignal, VuzezAct } from './thread/types.ts'

const contents = new WeakMap<object, unknown>()

type Call = (...args: never[]) => unknown

/** A function that somebody else has. `empty` stands for it until then. */
export function slot<Run extends Call>(empty: Run): Run {
  const call = ((...args) => ((contents.get(call) ?? empty) as Run)(...args)) as Run
  return call
}

/** A component that somebody else has; nothing is drawn until then, or something plain. */
export function componentSlot<Props extends object>(
  empty: (props: Props) => ReactNode = () => null,
): ComponentType<Props> {
  const draw = (props: Props): ReactNode =>
    createElement((contents.get(draw) as ComponentType<Props> | undefined) ?? empty, props)
  return draw
}

export function fill<Thing extends object>(into: Thing, thing: Thing): void {
  contents.set(into, thing)
}

export const isFilled = (what: object): boolean => contents.has(what)

/** Fetches ahead of time what a slot was filled with, if that is a part that comes late. */
export const loadSlot = async (what: object): Promise<void> =>
  (contents.get(what) as { load?(): Promise<void> } | undefined)?.load?.()

// What lies over the conversation ----------------------------------------------------------------------------------------

interface Closing {
  /** Without: the focus goes back to where it was. */
  restoreFocus?: boolean
}

export const closePlace = slot(() => {})
export const closeRoutines = slot((_how?: Closing) => {})
export const closeCustomize = slot((_how?: Closing) => {})
export const openCustomize = slot((_page?: CustomizePage) => {})
export const closeVuzezFullView = slot(() => {})
export const closeVuzezSheet = slot(() => {})
export const closeVuzezAbout = slot(() => {})
/** A hook: whether any of these lies over the conversation that is open. */
export const useConversationCovered = slot(() => false)

// The conversation and its composer --------------------------------------------------------------------------------------

/** The composer takes the focus once it is there. */
export const requestComposerFocus = slot(() => {})
/** The conversation shows what it waits for as soon as it is open. */
export const revealNeed = slot((_need: { id: string; approvalId: string | null; questionId: string | null }) => {})
/** Some panes are details of another one. */
export const openWorkPane = slot((setPane: (pane: ConversationPane) => void, pane: ConversationPane) => setPane(pane))
/** Whether the right panel has that pane, or that detail of its overview. */
export const hasPane = slot((_pane: string): boolean => true)
/** Whether a place that can cover the conversation is there. */
export const hasPlace = slot((_place: string): boolean => true)
/** Whether Customize has that page. */
export const hasCustomizePage = slot((_page: CustomizePage): boolean => true)
/**
 * Shows a pane that nobody here has asked for. Whoever types in the panel isn't interrupted, and `mayOpen` tells whether the
 * panel itself may come for it.
 */
export const showUnasked = slot((show: (mayOpen: boolean) => void) => show(true))
/** With which rights and in which mode conversations begin, as far as that was read. */
export const newThreadDefaults = slot((): { permission_posture?: string; mode?: string } => ({}))
/** The files of a folder that the person has changed and not saved: git knows nothing of these. */
export const unsavedFiles = slot(async (_person: string | null, _folder: string | null): Promise<string[]> => [])
/** Why a mode wasn't taken, from the Engine's answer; null for other reasons. */
export const modeRefusalCodeText = slot((_body: unknown): string | null => null)

// The Vuzez --------------------------------------------------------------------------------------------------------------

/** What the creature shows. */
export interface VuzezSignal extends TurnSignal {
  act: VuzezAct
  agents: number
}

export const currentVuzezName = slot((): string | null => null)
export const loadLocalVuzezSettings = slot(() => {})
/** Its name and colour are the Engine's, where that keeps them. */
export const syncVuzezSettings = slot(async (_host: Pick<HostApi, 'request'>): Promise<void> => {})
export const subscribeVuzezSettings = slot(
  (_listener: () => void): Off =>
    () => {},
)
export const setVuzezSignal = slot((_signal: VuzezSignal | null) => {})

// Its crew ---------------------------------------------------------------------------------------------------------------

/** Reads what is kept of the crew. Throws at what is none. */
export const parseVuzezRegistry = slot((_text: string | null): CrewRegistry => emptyCrew)
/** Takes over what Engine and account know of the crew that a window shows, and tells them what they don't. */
export const syncCrew = slot(async (_host: { api: HostApi; state: HostState }): Promise<void> => {})
