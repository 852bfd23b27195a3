/** Who can do a part of a mission, as the form offers them. */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { FleetCapabilities } from '#renderer/foundation/fleet/capabilities.ts'
import {
  type FleetModelOption,
  fleetModelOptions,
  listSavedOssels,
  type SavedVuzezChoice,
} from '#renderer/foundation/fleet/missionChoices.ts'
import { fleetModelsChanged, loadFleetModelRoutes } from '#renderer/foundation/fleet/pools.ts'
import { latest } from '#renderer/foundation/latest.ts'
import type { RoutableModelSet } from '#renderer/foundation/models/routable.ts'
import { type AgentProfile, filterAgentProfiles } from '#renderer/foundation/profiles/profiles.ts'
import { useAgentProfiles } from '#renderer/foundation/profiles/useAgentProfiles.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { OptionGroup } from '#renderer/shell/pieces/OptionMenu.tsx'

/**
 * An id of "a1" gives "profile:a1". The part before the colon has to match the kind in `pending`
 * and the test in staleChoiceText.
 */
export const profileChoice = ({ id }: Pick<AgentProfile, 'id'>): string => `profile:${id}`

/**
 * An empty list alone doesn't tell "none" from "not read yet"; `pending` does.
 */
export interface MissionChoices {
  saved: readonly SavedVuzezChoice[]
  profiles: readonly AgentProfile[]
  models: readonly FleetModelOption[]
  /** The kinds of which it isn't known yet which there are. */
  pending: readonly string[]
}

/** Nobody can say yet whether it can still be had. */
export const isPending = (choice: string, { pending }: MissionChoices): boolean =>
  pending.some((kind) => choice.startsWith(`${kind}:`))

/** Read when the form opens. Models can change while it is open: then they are read again. */
export function useMissionChoices({ providerPins, sharedPool }: FleetCapabilities) {
  const api = useHost(({ api }) => api)
  const folder = useHost(({ state }) => state.workspace)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const isTrusted = useApp(({ workspace }) => workspace?.trusted === true)
  // Null until the first answer, for `routes` too; an empty list is an answer.
  const [saved, setSaved] = useState<readonly SavedVuzezChoice[] | null>(null)
  const [routes, setRoutes] = useState<readonly RoutableModelSet[] | null>(null)
  // Kept in state so that all reads of this form share one counter and the function stays the same
  // between renders.
  const [begin] = useState(() => latest())
  const listed = useAgentProfiles()

  const readModels = useCallback(async () => {
    const isLatest = begin()
    const options = { all: providerPins, isPooled: sharedPool }
    // A failed read counts as an empty list. Were `routes` left at null, the models would count as
    // loading and the form couldn't be queued with one of them.
    const found = await loadFleetModelRoutes(api, folder, options).catch(() => [])
    // Reads can overlap, as when a focus event follows a change of models; only the newest may set
    // the routes.
    if (isLatest()) setRoutes(found)
  }, [api, folder, providerPins, sharedPool, begin])

  useEffect(() => {
    let isOver = false
    void listSavedOssels(api, folder).then((found) => isOver || setSaved(found))
    return () => {
      isOver = true
    }
  }, [api, folder])
  // Reads at once, then whenever models change, the window gets the focus or storage changes in
  // another window. The cleanup calls `begin` as well, so a read still under way for the former
  // folder can't set its routes.
  useEffect(() => {
    const read = () => void readModels()
    read()
    const off = fleetModelsChanged.on(read)
    for (const moment of ['focus', 'storage']) addEventListener(moment, read)
    return () => {
      off()
      begin()
      for (const moment of ['focus', 'storage']) removeEventListener(moment, read)
    }
  }, [readModels, begin])

  // `pending` collects the kinds whose entry is falsy. With `saved` null, profiles loading and
  // `routes` null it is saved, profile and model; once `saved` is an empty array, which is truthy,
  // only the other two remain. Profiles in a state that is neither ready nor loading give an empty
  // list without being pending.
  const choices = useMemo(
    (): MissionChoices => ({
      saved: saved ?? [],
      profiles: listed.state === 'ready' ? filterAgentProfiles(listed.profiles, isTrusted) : [],
      models: folder === null ? [] : fleetModelOptions(routes ?? [], folder, person, sharedPool),
      pending: Object.entries({ saved, profile: listed.state !== 'loading', model: routes }).flatMap(([kind, found]) =>
        found ? [] : kind,
      ),
    }),
    [saved, listed, isTrusted, routes, folder, person, sharedPool],
  )
  // The form needs the last two after a refusal: to put in the list that came with it, and to read
  // the models again.
  return { choices, setSaved, readModels }
}

const modelName = ({ provider, model }: FleetModelOption, providerPins: boolean) =>
  providerPins ? `${provider} · ${model}` : model

/** What a choice is called; null for one that there isn't, or not any more. */
export function choiceName(choice: string, choices: MissionChoices, providerPins: boolean): string | null {
  const { saved, profiles, models } = choices
  if (choice === '') return translate('settings.default')
  // Must come before the lookups: a list that isn't read yet is empty, and a good choice would be
  // called stale while it loads.
  if (isPending(choice, choices)) return translate('ui.loading')
  const vuzez = saved.find(({ key }) => key === choice)
  if (vuzez) return vuzez.label
  const model = models.find(({ key }) => key === choice)
  if (model) return modelName(model, providerPins)
  return profiles.find((profile) => profileChoice(profile) === choice)?.name ?? null
}

/** Why it has to be chosen again. */
export function staleChoiceText(choice: string): string {
  if (choice.startsWith('saved:')) return translate('fleet.mission.vuzez_changed')
  if (choice.startsWith('profile:')) return translate('fleet.mission.profile_unavailable')
  // Takes in "model:" choices and 'unavailable' alike.
  return translate('fleet.pool.changed')
}

/**
 * The groups share one value and one `onChange`, so together they act as a single choice.
 */
export function choiceGroups(
  choice: string,
  choices: MissionChoices,
  { providerPins, onChange }: { providerPins: boolean; onChange(choice: string): void },
): OptionGroup[] {
  const { saved, profiles, models } = choices
  const isStale = choiceName(choice, choices, providerPins) === null
  // The stale choice is listed first but disabled: the person sees what was chosen and can't
  // choose it again.
  const stale = isStale ? [{ value: choice, label: staleChoiceText(choice), disabled: true }] : []
  // A group without options is left out, so no heading stands alone.
  const group = (options: OptionGroup['options'], label?: string) =>
    options.length ? [{ options, value: choice, onChange, ...(label && { label }) }] : []
  // The default is there in any case. Saved entries without a binding are listed but disabled, in
  // line with canKeep in the form, which won't keep a team that has one.
  return [
    ...group([...stale, { value: '', label: translate('settings.default') }]),
    ...group(
      saved.map(({ key, label, binding }) => ({ value: key, label, disabled: !binding })),
      translate('fleet.mission.saved'),
    ),
    ...group(
      profiles.map((profile) => ({ value: profileChoice(profile), label: profile.name })),
      translate('customize.profiles'),
    ),
    ...group(
      models.map((model) => ({ value: model.key, label: modelName(model, providerPins) })),
      translate('fleet.mission.models'),
    ),
  ]
}
