/**
 * A composer at one draft, without what it looks like. Its parts share this one object, which stays the same while the
 * draft does: so each of them is drawn again only for what it shows itself.
 */
import type { RefObject } from 'react'
import { createStore, type StoreApi } from 'zustand/vanilla'
import type { HostApi } from '#core/bridge/hostApi.ts'
import {
  composerStore,
  type Draft,
  type DraftState,
  type DraftStore,
  isEmptyDraft,
  rewritten,
  written,
} from '#renderer/foundation/kept/drafts.ts'
import type { CurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import type { HistoryCursor } from './history.ts'
import type { ComposerProps } from './types.ts'

/** How things stand around the composer. */
export interface BoxFacts
  extends Pick<ComposerProps, 'send' | 'steer' | 'onEmptyEnter' | 'onStop' | 'onEscape' | 'objection'> {
  api: HostApi
  person: string | null
  folder: string | null
  /** Where the agent works that gets the message; null while nobody knows. Files are named from there. */
  workFolder: string | null
  /** There is no conversation yet: the message begins one. */
  isHome: boolean
  /** Nothing was said here, as far as is known. */
  isBlank: boolean
  /** The message leaves this computer. */
  cloud: boolean
  attach: boolean
  disabled: boolean
  /** One can write all the same. */
  writable: boolean
  running: boolean
  stopping: boolean
  /** An update waits for the work to end, and no new work begins. */
  held: boolean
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
  /** The person has asked for the draft to leave as soon as it can. Whoever writes on takes that back. */
  leaves: StoreApi<'send' | 'steer' | null>
  cursor: HistoryCursor | null
  field: RefObject<HTMLTextAreaElement | null>
  menus: RefObject<FieldMenus | null>
  /** As they were last drawn. A send that outlasts its view still reaches the conversation that it was meant for. */
  facts: BoxFacts
}

export const createBox = (scope: string | undefined, facts: BoxFacts): Box => ({
  scope,
  draft: composerStore(scope),
  automation: createStore(() => false),
  leaves: createStore(() => null),
  cursor: null,
  field: { current: null },
  menus: { current: null },
  facts,
})

/** What one sees in the box and changes there. While a message is on its way, that is what was written since. */
export const wordsIn = ({ draft }: Box): Draft => written(draft.getState())

/** A message on its way stays in sight until something else is written. */
export const isLeaving = ({ sending, next }: DraftState): boolean => sending && isEmptyDraft(next)

export const inSight = (state: DraftState): Draft => (isLeaving(state) ? state : written(state))

/** `problem`: what is wrong with the change. */
export function editDraft({ draft, leaves }: Box, change: Partial<Draft>, problem: string | null = null): void {
  if (change.text !== undefined) leaves.setState(null, true)
  draft.setState((state) => ({
    ...rewritten(state, change),
    ...(problem !== null && { problem: { kind: 'error', message: problem } }),
  }))
}

export const showProblem = ({ draft }: Box, message: string): void =>
  draft.setState({ problem: { kind: 'error', message } })

export const setAutomation = ({ automation }: Box, isOn: boolean): void => automation.setState(isOn, true)

/** The same words without the chip are another message: a retry would still ask for the automation. */
export function removeAutomation(box: Box): void {
  setAutomation(box, false)
  editDraft(box, {})
}

/** The box whose message begins a conversation. That shows before the message has moved in, and nothing may leave before. */
export const beginner = createStore<Box | null>(() => null)

/** A message is leaving this box, or about to move into it. */
export const isSending = ({ draft, facts }: Box): boolean =>
  draft.getState().sending || (!facts.isHome && facts.isBlank && beginner.getState() !== null)

/** Nothing can leave at this moment. */
export const mustWait = (box: Box): boolean =>
  isSending(box) || box.draft.getState().preparing !== null || box.facts.disabled

/** Whether words and files can be added to the draft. */
export const isWritable = ({ facts }: Box): boolean => facts.writable || !facts.disabled
