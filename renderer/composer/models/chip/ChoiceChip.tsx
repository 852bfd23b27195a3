/** The chip where a model answers, or where an agent program can still be chosen in place of one. */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { catalogScope, reloadModelCatalog, useModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import type { ThreadSettingsHandle } from '#renderer/composer/models/useThreadSettings.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import { isExternalAgentListed } from '#renderer/foundation/engine/externalAgents.ts'
import { type ChosenAgentName, modelChoice, useModelChoice } from '#renderer/foundation/engine/modelChoice.ts'
import type { CatalogModel, ModelCatalog } from '#renderer/foundation/models/records.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { googleRouteNote } from '#renderer/foundation/page/modelDetails.ts'
import { setCurrentModel } from '#renderer/foundation/permissions/currentModel.ts'
import { openConnect } from '#renderer/foundation/routes/connect.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  loadRunnableAgents,
  type RunnableAgent,
  useRunnableAgents,
} from '#renderer/foundation/state/summaries/runnableAgents.ts'
import type { EngineDefaults } from '#renderer/foundation/state/window/defaults.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ModelsIcon } from '#renderer/kit/icons/icons.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { brandKindOf } from '#renderer/kit/marks/brandGlyphs.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { useActionHandler } from '#renderer/shell/actions/handlers.ts'
import { ConnectHost } from '#renderer/shell/slots.ts'
import { useIsOnTop, useKeyNames } from './chipKeys.ts'
import styles from './chip.module.css'
import { useDefaultEffort } from './defaultEffort.ts'
import { ModelThinking } from './ModelThinking.tsx'
import { NewAgentDials } from './NewAgentDials.tsx'
import { defaultRoute, findModel, threadRoute } from './shownModel.ts'

/**
 * Loaded on demand: the chip renders this for the first time when the picker is first opened, so
 * the import waits until then.
 */
const ChipPicker = lazyPart(async () => (await import('./ChipPicker.tsx')).ChipPicker)

interface ChoiceChipProps {
  thread: ThreadSettingsHandle | null
  config: EngineDefaults | null
  hasAgents: boolean
}

/**
 * Works out who answers, in a fixed order: a chosen agent that still exists, then the model found
 * in the catalog, then the model kept from before while the catalog is away. The button, the dials
 * beside it and the picker all get the result of that one decision, so they can't disagree.
 */
export function ChoiceChip({ thread, config, hasAgents }: ChoiceChipProps): ReactNode {
  const api = useHost(({ api }) => api)
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const version = useHost(({ state }) => state.engine.version)
  const scope = useHost(({ state }) => catalogScope(state))
  /** Null until it was opened once. */
  const [isOpen, setOpen] = useState<boolean | null>(null)
  // The third argument is true just while the picker is open; both null and false count as closed.
  const listed = useModelCatalog(api, isReady, isOpen === true, scope)
  const { catalog } = listed
  const runnable = useRunnableAgents(api, isReady && hasAgents, version)
  const agent = useNewAgent(hasAgents, runnable)
  // An agent rules out the kept model too. Otherwise the last model would come back beside the
  // agent whenever the catalog is null.
  const model = useKeptModel(useShownModel(catalog, thread, agent !== null), catalog === null && !agent)
  const isOnTop = useIsOnTop()
  useDefaultEffort(config)
  useEffect(() => {
    // Nobody says of every model whether it reads images: then it is for its provider to refuse them.
    setCurrentModel(model && { name: model.name, images: model.id.toLowerCase() !== 'auto' && model.images !== false })
  }, [model])
  // Kept apart from the effect above so that it runs on unmount alone. As a cleanup of that effect
  // it would also report null between one model and the next.
  useEffect(() => () => setCurrentModel(null), [])

  // A new conversation has no settings to wait for; an existing one counts as read once its
  // settings are there.
  const isRead = !thread || thread.settings !== null
  // Waiting ends with a model, an agent, or settings that are read together with a catalog or a
  // failure. A thread with null settings therefore still waits although the catalog is loaded, and
  // a failed catalog leaves the plain title instead of an endless skeleton.
  const isWaiting = !model && !agent && !(isRead && (catalog || listed.failed))
  // Needs a loaded catalog with zero models: while it is null the comparison is undefined === 0,
  // which is false. One runnable agent is enough to open the picker instead, and so is an empty
  // ConnectHost slot.
  const isUnconnected =
    isFilled(ConnectHost) && !isWaiting && !model && !agent && runnable.length === 0 && catalog?.models.length === 0
  // Connecting from a new conversation forgets the pending choice once it is done; from an
  // existing one the thread id is passed instead. The provider keys are left out entirely when no
  // provider was named.
  const connect = (provider?: string) =>
    openConnect({
      ...(thread ? { threadId: thread.threadId } : { onConnected: modelChoice.forget }),
      ...(provider !== undefined && { provider, selectProvider: true }),
    })

  function open() {
    // The shortcut can fire while the picker is open, and then nothing is loaded again. Null and
    // false both go on.
    if (isOpen) return
    if (isUnconnected) return connect()
    // Opens first and loads after, without waiting, so the picker shows what is already known
    // while fresh lists arrive.
    setOpen(true)
    void reloadModelCatalog(api, true)
    if (hasAgents) void loadRunnableAgents(api, version)
  }
  // Several chips can be mounted at once and each registers this handler, so each asks first
  // whether it is the one on top.
  useActionHandler('app.choose_model', () => isOnTop() && open())

  // Keying the dials by agent id gives another agent a fresh start. The picker stays mounted after
  // it closes, because isOpen never returns to null.
  return (
    <span className={styles.group} data-model-chip-group="">
      <ChipButton {...{ model, agent, isWaiting, isUnconnected }} onClick={open} />
      {agent && <NewAgentDials key={agent.id} agent={agent} isOnTop={isOnTop} />}
      {model && model.levels.length > 0 && <ModelThinking {...{ model, thread, isOnTop }} />}
      {isOpen !== null && (
        <ChipPicker
          {...{ thread, listed, model, runnable, agent }}
          open={isOpen}
          onOpenChange={setOpen}
          onRefresh={() => {
            void reloadModelCatalog(api, true, true)
            if (hasAgents) void loadRunnableAgents(api, version)
          }}
          onConnect={isFilled(ConnectHost) ? connect : undefined}
        />
      )}
    </span>
  )
}

/** Null while a model answers. */
function useNewAgent(isOffered: boolean, runnable: readonly RunnableAgent[]): ChosenAgentName | null {
  const version = useHost(({ state }) => state.engine.version)
  const chosen = useModelChoice((choice) => choice.agent())
  const agent = isOffered ? chosen : null
  const isCustom = runnable.some(({ id, custom }) => id === agent?.id && custom)
  // An empty list proves nothing, as it may not have loaded yet, so the chosen agent is then kept.
  // Once it has entries, an agent is gone if it is neither a custom one among them nor listed for
  // this Engine version.
  const isKnown = isCustom || runnable.length === 0
  const isGone = agent !== null && !isKnown && !isExternalAgentListed(agent.id, version)
  // The store is corrected after the render, while the return below already answers null, so a
  // gone agent isn't shown in the meantime.
  useEffect(() => {
    if (isGone) modelChoice.setAgent(null)
  }, [isGone])
  return isGone ? null : agent
}

/** Null while it isn't known, and where there is none. */
function useShownModel(catalog: ModelCatalog | null, thread: ThreadSettingsHandle | null, hasAgent: boolean) {
  const pending = useModelChoice((choice) => choice.pending())
  const isNew = thread === null
  // Taken apart into plain values so that the memo below depends on them and not on the identity
  // of the settings object.
  const { model, provider, providerId } = thread?.settings ?? {}
  return useMemo((): CatalogModel | null => {
    if (!catalog || hasAgent) return null
    // A pending choice counts for a new conversation only and wins over the catalog's default. An
    // existing thread goes by its own settings, and an undefined model there means that nothing
    // can be told yet.
    if (isNew && pending) return findModel(catalog, pending, pending.selection)
    if (!isNew && model === undefined) return null
    const route = isNew ? defaultRoute(catalog) : threadRoute(catalog, { model, provider, providerId })
    return route && findModel(catalog, route)
  }, [catalog, hasAgent, isNew, pending, model, provider, providerId])
}

/** An Engine that is away for a moment takes no name off the screen. */
function useKeptModel(found: CatalogModel | null, isAway: boolean): CatalogModel | null {
  // A kept model holds for one workspace and one person; after a switch of either it must not be
  // shown.
  const place = useHost(({ state }) => `${state.workspace} ${state.account.person?.id}`)
  const [kept, setKept] = useState<{ place: string; model: CatalogModel } | null>(null)
  // Set during render, which makes React render again at once. The comparison ends that loop, and
  // it relies on the memo in useShownModel handing back the same object while nothing has changed.
  if (found && (found !== kept?.model || place !== kept.place)) setKept({ place, model: found })
  // With a catalog present, a model that isn't found gives null: the kept one bridges an absence
  // and doesn't hide a missing model.
  return found ?? (isAway && kept?.place === place ? kept.model : null)
}

export interface ChipButtonProps {
  model: CatalogModel | null
  agent: ChosenAgentName | null
  isWaiting: boolean
  isUnconnected: boolean
  onClick(): void
}

export function ChipButton({ model, agent, isWaiting, isUnconnected, onClick }: ChipButtonProps) {
  const keys = useKeyNames('app.choose_model')
  const title = translate(isUnconnected ? 'action.connect_model' : 'model.title')
  const name = agent?.name ?? model?.name
  // The agent goes before the model, as in the name above. With neither, both are empty and the
  // title stands in, as the visible text and as the label.
  const label = agent ? translate('model.chip_agent', { name: agent.name }) : nameOf(model)
  return (
    <Tooltip label={(model && googleRouteNote(model)) || title} {...(keys.shown && { shortcut: keys.shown })}>
      <button
        type="button"
        className={pill.pill}
        aria-label={label ?? title}
        aria-haspopup="dialog"
        aria-busy={isWaiting || undefined}
        aria-keyshortcuts={keys.all}
        data-model-chip={isUnconnected ? 'connect' : ''}
        data-agent-id={agent?.id}
        onClick={onClick}
      >
        <ChipMark agent={agent} model={model} />
        <span className={joinClasses('cut', name && pill.spare)} data-model-name="">
          {isWaiting ? <Skeleton width={72} height={12} /> : (name ?? title)}
        </span>
      </button>
    </Tooltip>
  )
}

const nameOf = (model: CatalogModel | null) => model && translate('model.chip_label', { name: model.name })

function ChipMark({ agent, model }: Pick<ChipButtonProps, 'agent' | 'model'>) {
  if (agent) return <BrandMark kind="agent" name={agent.name} service={brandKeyFor(agent.id, agent.name)} size={16} />
  // A provider of unknown kind has no brand to draw, so it gets the same general icon as no model
  // at all.
  if (!model || model.provider.kind === 'unknown') return <ModelsIcon size={14} />
  const { kind, routeId, name } = model.provider
  return (
    <BrandMark kind={brandKindOf(kind, routeId)} name={name} service={brandKeyFor(kind, routeId, name)} size={16} />
  )
}
