/**
 * A composer at one draft, without what it looks like. Its parts share this one object, which stays the same while the
 * draft does: so each of them is drawn again only for what it shows itself.
 */
import type { RefObject } from 'react'
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { type Draft, isEmptyDraft } from '#renderer/foundation/kept/draft.ts'
import {
  composerStore,
  type DraftState,
  type DraftStore,
  rewritten,
  written,
} from '#renderer/foundation/kept/drafts.ts'
import type { CurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import type { AppActions } from '#renderer/foundation/state/window/types.ts'
import type { HistoryCursor } from './history.ts'
import type { ComposerProps } from './types.ts'

/** How things stand around the composer. */
export interface BoxFacts
  extends Pick<ComposerProps, 'send' | 'steer' | 'onEmptyEnter' | 'onStop' | 'onEscape' | 'objection'> {
  api: HostApi
  /** Of the window. */
  waiting: AppActions['waiting']
  person: string | null
  folder: string | null
  /** Where the agent works that gets the message; null while nobody knows. Files are named from there. */
  workFolder: string | null
  /** The message leaves this computer. */
  cloud: boolean
  attach: boolean
  disabled: boolean
  /** One can write all the same. */
  writable: boolean
  running: boolean
  stopping: boolean
  /** Why no new work begins: an update waits for the end of what runs. */
  held: string | null
  model: CurrentModel | null
}

/** What the menus of the field do for the other parts. */
export interface FieldMenus {
  /** True: the text was a command, and is no message. */
  claim(text: string): boolean
  syncCaret(): void
}

export interface Box {
  /** Without one the draft isn't kept. */
  scope: string | undefined
  draft: DraftStore
  /** The chip that makes the message a request for an automation. */
  automation: StoreApi<boolean>
  cursor: HistoryCursor | null
  field: RefObject<HTMLTextAreaElement | null>
  menus: RefObject<FieldMenus | null>
  /** As they were last drawn. A send that outlasts its view still reaches the conversation that it was meant for. */
  facts: BoxFacts
}

/** Leaving a draft and coming back makes another box, and the message is still the same. */
const automations = new WeakMap<DraftStore, StoreApi<boolean>>()

function automationOf(draft: DraftStore): StoreApi<boolean> {
  const known = automations.get(draft)
  if (known) return known
  const made = createStore(() => false)
  automations.set(draft, made)
  return made
}

export const createBox = (scope: string | undefined, facts: BoxFacts): Box => {
  const draft = composerStore(scope)
  return {
    ...{ scope, draft, facts },
    automation: automationOf(draft),
    cursor: null,
    field: { current: null },
    menus: { current: null },
  }
}

/** What one sees in the box and changes there. While a message is on its way, that is what was written since. */
export const wordsIn = ({ draft }: Box): Draft => written(draft.getState())

/** A message on its way stays in sight until something else is written. */
export const isLeaving = ({ sending, next }: DraftState): boolean => sending && isEmptyDraft(next)

export const inSight = (state: DraftState): Draft => (isLeaving(state) ? state : written(state))

/** `problem`: what is wrong with the change. */
export const editDraft = ({ draft }: Box, change: Partial<Draft>, problem: string | null = null): void =>
  draft.setState((state) => ({
    ...rewritten(state, change),
    ...(problem !== null && { problem: { kind: 'error', message: problem } }),
  }))

export const showProblem = ({ draft }: Box, message: string): void =>
  draft.setState({ problem: { kind: 'error', message } })

export const setAutomation = ({ automation }: Box, isOn: boolean): void => automation.setState(isOn, true)

/** The same words without the chip are another message: a retry would still ask for the automation. */
export function removeAutomation(box: Box): void {
  setAutomation(box, false)
  editDraft(box, {})
}

export const isSending = ({ draft }: Box): boolean => draft.getState().sending

export const isShown = ({ field }: Box): boolean => field.current !== null

/** Nothing can leave at this moment. Once nobody looks any more, whoever sends has to wait for a place that isn't ready. */
export function mustWait(box: Box): boolean {
  const { disabled, objection } = box.facts
  return isSending(box) || box.draft.getState().preparing !== null || (disabled && !objection && isShown(box))
}

/** Whether words and files can be added to the draft. */
export const isWritable = ({ facts }: Box): boolean => facts.writable || !facts.disabled
