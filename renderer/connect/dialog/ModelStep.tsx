/*
 * Shows a provider's models and lets the person choose one. What useModels reports decides the
 * view: null gives a loading placeholder, 'failed' a problem with a retry, anything else the
 * searchable list. A press on a row goes up through Models to choose, which hands the model to
 * onChoose and waits for its answer. Null leaves nothing more to do here; a refusal appears as an
 * alert above the list, and the list is read anew if the refusal brought its own text.
 */
import { type ReactNode, useRef, useState } from 'react'
import type { EngineModel } from '#core/engine/models.ts'
import type { EngineProvider } from '#core/engine/providers.ts'
import styles from '#renderer/connect/connect.module.css'
import { Row, useKeptHeight } from '#renderer/connect/rows.tsx'
import { FleetPoolPanel } from '#renderer/connect/slots.ts'
import type { EngineHost } from '#renderer/foundation/failure/ask.ts'
import { providerDisplayName } from '#renderer/foundation/engine/providerModels.ts'
import { modelDetailsFromFacts } from '#renderer/foundation/page/modelDetails.ts'
import type { ConnectRequest } from '#renderer/foundation/routes/connect.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { WarningIcon } from '#renderer/kit/icons/icons.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import type { ChoiceProblem } from './chooseModel.ts'
import { ConnectLoading, Problem } from './pieces.tsx'
import { Step } from './Step.tsx'
import { listedModels, type OwnModels, useModels } from './useModels.ts'

interface ModelStepProps {
  api: EngineHost
  provider: EngineProvider
  request: ConnectRequest
  /** The provider's key is forgotten when the Engine ends. */
  forNow: boolean
  /** Answers why the model can't be had. */
  onChoose(model: EngineModel): Promise<ChoiceProblem | null>
}

export function ModelStep({ api, provider, request, forNow, onChoose }: ModelStepProps): ReactNode {
  const { found, reload } = useModels(api, provider)
  const [problem, setProblem] = useState<string | null>(null)
  // A ref, not state, because it must change at once: a second press that comes before the next
  // render already finds it true and is dropped. Nothing on the page is drawn from it.
  const isChoosing = useRef(false)
  const name = providerDisplayName(provider)

  async function choose(model: EngineModel) {
    if (isChoosing.current) return
    isChoosing.current = true
    // The old alert goes before the new attempt, so a message on the page is never about an
    // earlier choice.
    setProblem(null)
    const refused = await onChoose(model)
    isChoosing.current = false
    if (!refused) return
    // A refusal without text gets the general sentence with the provider's name, and the list
    // stays as it is.
    setProblem(refused.text ?? translate('connect.error.other', { provider: name }))
    // What was chosen isn't there as it was listed.
    if (refused.text) reload()
  }

  return (
    <div className={styles.step}>
      <FleetPoolPanel provider={provider} open={request.fleetModels === true} />
      {forNow && (
        <p className={styles.line}>
          <WarningIcon size={16} />
          {translate('connect.key_for_now')}
        </p>
      )}
      {problem && (
        <p role="alert" className={styles.line}>
          <WarningIcon size={16} />
          {problem}
        </p>
      )}
      {found === null && <ConnectLoading word={translate('connect.loading_models')} />}
      {found === 'failed' && <Problem text={translate('connect.error.models', { provider: name })} onRetry={reload} />}
      {found !== null && found !== 'failed' && (
        <Models found={found} provider={provider} onChoose={(model) => void choose(model)} />
      )}
    </div>
  )
}

interface ModelsProps {
  found: OwnModels
  provider: EngineProvider
  onChoose(model: EngineModel): void
}

/**
 * The search text lives here and not in ModelStep. While a reload has `found` at null this
 * component is unmounted, so the list comes back with an empty search.
 */
function Models({ found, provider, onChoose }: ModelsProps) {
  const [search, setSearch] = useState('')
  const list = useKeptHeight(search !== '')
  const models = listedModels(found, provider, search)
  return (
    <Step>
      <SearchField
        marker="model-search"
        label={translate('connect.models_search')}
        placeholder={translate('connect.models_search')}
        value={search}
        onValueChange={setSearch}
      />
      <div ref={list} className={`scroll ${styles.list}`} data-long="">
        {models.map((model) => (
          <ModelRow
            key={model.id}
            model={model}
            isCurrent={model.id === found.current}
            isDefault={model.id === found.recommended}
            onChoose={onChoose}
          />
        ))}
        {models.length === 0 && <p className={styles.line}>{translate('connect.no_models')}</p>}
      </div>
    </Step>
  )
}

interface ModelRowProps {
  model: EngineModel
  /**
   * Both flags can be true for one model: the row is then marked as current and its line also
   * names it as the default.
   */
  isCurrent: boolean
  isDefault: boolean
  onChoose(model: EngineModel): void
}

function ModelRow({ model, isCurrent, isDefault, onChoose }: ModelRowProps) {
  // A model that isn't the default puts `false` first here. The filter in `line` drops it and
  // empty details, so no lone separator is left.
  const details = [isDefault && translate('model.provider_default'), modelDetailsFromFacts(model)]
  return (
    <Row
      data-model={model.id}
      aria-current={isCurrent || undefined}
      name={model.facts?.name?.trim() || model.id}
      line={details.filter(Boolean).join(' · ')}
      end={isCurrent && <StatusLine markOnly state="ready" word={translate('model.section_current')} />}
      onClick={() => onChoose(model)}
    />
  )
}
