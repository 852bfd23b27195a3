/** What the open picker does. Everything in it begins anew each time it opens. */
import { useMemo, useRef, useState } from 'react'
import { createStore } from 'zustand/vanilla'
import type { AgentChoice } from '#core/engine/externalAgents.ts'
import {
  agentModelValue,
  agentValue,
  type ModelPickerRow,
  type PickerAgent,
} from '#renderer/composer/models/list/rows.ts'
import type { PickerScope } from '#renderer/composer/models/list/sections.ts'
import type { CatalogModel } from '#renderer/foundation/models/records.ts'
import { isModelUsable } from '#renderer/foundation/models/usable.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { ModelPickerProps } from './types.ts'
import { initialScope, type PickerWishes, viewPicker } from './view.ts'

/** What the person has just done, or why it didn't work. */
export interface PickerNews {
  text: string
  isProblem: boolean
}

/** Some providers have hundreds of models: further rows come when one gets near the last. */
const rowsAtOnce = 60

export type Picker = ReturnType<typeof usePicker>

export function usePicker(props: ModelPickerProps) {
  const { onOpenChange, onApply, onSetDefault, onTogglePin, onAgent, onAgentModel } = props
  const [wishes, setWishes] = useState<PickerWishes>(() => ({
    query: props.initialQuery ?? '',
    scope: initialScope(props),
    expanded: new Set(),
    includeHidden: false,
  }))
  const [usedFor, setUsedFor] = useState<'session' | 'new'>('session')
  const [news, setNews] = useState<PickerNews | null>(null)
  const [most, setMost] = useState(rowsAtOnce)
  const [hasAskedRefresh, setAskedRefresh] = useState(false)
  /** Only the foot follows it. Undefined: the list has chosen by itself. */
  const [highlight] = useState(() => createStore<{ key?: string | null }>(() => ({})))
  const field = useRef<HTMLInputElement>(null)
  const isBusy = useRef(false)
  const isHere = useIsHere()
  const view = useView(props, wishes)

  const wish = (change: Partial<PickerWishes>) => setWishes((before) => ({ ...before, ...change }))
  const fail = (text = translate('model.apply_failed')) => setNews({ text, isProblem: true })
  const say = (text: string) => setNews({ text, isProblem: false })

  const rows = useMemo(() => view.sections.flatMap(({ items }) => items), [view])
  const highlighted = (key = highlight.getState().key): ModelPickerRow | undefined =>
    key === undefined ? rows.find(isChoosable) : rows.find(({ value }) => value === key)

  function search(query: string) {
    wish({ query })
    setMost(rowsAtOnce)
    if (news?.isProblem) setNews(null)
  }

  /** One after the other: what comes meanwhile was meant for what one saw before. */
  async function inTurn(act: () => Promise<void>) {
    if (isBusy.current) return
    isBusy.current = true
    setNews(null)
    await act().catch(() => fail())
    isBusy.current = false
  }

  const apply = (model: CatalogModel) =>
    inTurn(async () => {
      // One that the model doesn't know would be taken for none, or refused.
      const effort = ['auto', ...model.levels].find((level) => level === props.currentEffort) ?? null
      const result = await onApply(model, effort)
      if (!isHere()) return
      if (result === true) onOpenChange(false)
      else fail(result || undefined)
    })

  function takeAgent(row: ModelPickerRow) {
    if (row.kind === 'agent-model' && onAgentModel) onAgentModel(row.agent, row.choice.value)
    else if (row.kind === 'agent' || row.kind === 'agent-model') onAgent?.(row.agent)
  }

  /** What new conversations begin with from now on. The picker stays open. */
  async function makeDefault(row: ModelPickerRow) {
    if (row.kind === 'model') {
      const { model } = row
      if (!onSetDefault || model.key === props.defaultKey || !isModelUsable(model)) return
      await inTurn(async () => {
        if (await onSetDefault(model)) say(translate('model.default_set', { name: model.name }))
        else fail()
      })
    } else if (row.kind !== 'more' && !isBusy.current) {
      takeAgent(row)
      say(translate('model.default_set', { name: row.kind === 'agent' ? row.agent.name : row.choice.name }))
    }
  }

  function togglePin(model: CatalogModel) {
    if (!onTogglePin) return
    onTogglePin(model)
    const isPinned = props.pinned.includes(model.key)
    say(translate(isPinned ? 'model.unpinned_said' : 'model.pinned_said', { name: model.name }))
  }

  /** A row was pressed, or Enter on it. */
  function pick(row: ModelPickerRow, event?: Event): Promise<void> | undefined {
    const isPin = event?.target instanceof Element && event.target.closest('[data-model-pin]') !== null
    if (row.kind === 'more') wish({ expanded: new Set([...wishes.expanded, row.provider]) })
    else if (row.kind === 'model' && isPin) togglePin(row.model)
    else if (usedFor === 'new' && (row.kind !== 'model' || onSetDefault)) return makeDefault(row)
    else if (row.kind === 'model') return apply(row.model)
    else if (!isBusy.current) {
      takeAgent(row)
      onOpenChange(false)
    }
    return undefined
  }

  return {
    ...{ view, wishes, usedFor, setUsedFor, news, hasAskedRefresh, highlight, highlighted },
    rowCount: rows.length,
    /** So many rows are drawn. */
    most,
    drawMore: () => setMost(most + rowsAtOnce),
    ...{ pick, makeDefault, togglePin },

    search,
    /** The search field. */
    field,
    clear() {
      search('')
      field.current?.focus()
    },
    /** `clears`: what was typed goes, or it would still decide. */
    goTo(scope: PickerScope, clears = false) {
      wish({ scope, ...(clears && { query: '' }) })
      setMost(rowsAtOnce)
      setAskedRefresh(false)
    },
    toggleHidden: () => wish({ includeHidden: !wishes.includeHidden }),
    refresh() {
      setAskedRefresh(true)
      props.onRefresh()
    },
    connect(provider?: string) {
      onOpenChange(false)
      props.onConnect?.(provider)
    },
  }
}

const isChoosable = (row: ModelPickerRow) => row.kind !== 'model' || isModelUsable(row.model)

const noAgents: readonly PickerAgent[] = []
const noModels: ReadonlyMap<string, readonly AgentChoice[]> = new Map()

/** Thousands of models may be looked at, so only when something about them is another. */
function useView(props: ModelPickerProps, wishes: PickerWishes) {
  const locale = useLocale()
  const { catalog, current, activeProvider, recents, pinned, hiddenModels, hiddenProviders } = props
  const { agents = noAgents, currentAgent = null, agentModels = noModels } = props
  const canConnect = props.onConnect !== undefined
  // biome-ignore lint/correctness/useExhaustiveDependencies: the view has words in it
  return useMemo(
    () =>
      viewPicker(
        {
          ...{ catalog, current, activeProvider, recents, pinned, hiddenModels, hiddenProviders },
          ...{ agents, currentAgent, agentModels, canConnect },
        },
        wishes,
      ),
    [
      ...[catalog, current, activeProvider, recents, pinned, hiddenModels, hiddenProviders],
      ...[agents, currentAgent, agentModels, canConnect, wishes, locale],
    ],
  )
}

/** The rows of what is in use: of an agent program's model, the agent too. */
export function usedRows({ currentAgent, currentAgentModel, current }: ModelPickerProps): string[] {
  if (!currentAgent) return current ? [current.key] : []
  const { id } = currentAgent
  return [agentValue(id), ...(currentAgentModel ? [agentModelValue(id, currentAgentModel)] : [])]
}
