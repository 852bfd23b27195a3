/** One form for what a cloud computer is made of. */
import { type ReactNode, useContext, useEffect, useId, useMemo, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { systemClock } from '#core/clock.ts'
import { asAccount } from '#renderer/foundation/cloud/call.ts'
import type { CloudEnvironment } from '#renderer/foundation/cloud/environmentRecords.ts'
import { ensureGitHubBindings } from '#renderer/foundation/cloud/repositories.ts'
import { refreshPlaces, saveEnvironment, usePlaces } from '#renderer/foundation/cloud/stores.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { HostContext, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { withTooltip } from '#renderer/kit/button/withTooltip.tsx'
import { Input } from '#renderer/kit/field/Input.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { withBlock } from '#renderer/places/environments/guide/proposal.ts'
import { SetupGuide } from '#renderer/places/environments/guide/SetupGuide.tsx'
import { setupTestBody } from '#renderer/places/environments/setupTests/client.ts'
import { SetupTests } from '#renderer/places/environments/setupTests/SetupTests.tsx'
import { createSetupTests } from '#renderer/places/environments/setupTests/setupTests.ts'
import { FormBlock, Says } from '#renderer/places/environments/sheet/FormBlock.tsx'
import { requestMove, setSheetEditor } from '#renderer/places/environments/sheet/moves.ts'
import styles from '#renderer/places/environments/sheet/sheet.module.css'
import { useFolderRepository } from '#renderer/places/environments/useFolderRepository.ts'
import {
  selectInEnvironmentsSheet,
  takeEnvironmentsSheetTest,
  useEnvironmentsSheet,
} from '#renderer/shell/stores/environmentsSheet.ts'
import { NetworkBlock, SizeBlock } from './ComputerBlocks.tsx'
import { withGuided } from './form.ts'
import { ReadinessBlock } from './ReadinessBlock.tsx'
import { RepositoriesBlock } from './RepositoriesBlock.tsx'
import { useEnvironmentForm } from './useEnvironmentForm.ts'
import { VariablesBlock } from './VariablesBlock.tsx'

/**
 * One shared array, so that the selector's fallback is identical from call to call. A fresh `[]`
 * each time would count as a change wherever results are compared by reference.
 */
const noSizes: CloudEnvironment['sizes'] = []

/** What a new one begins with: the repository of the folder that one works in, and a size that there is. */
function useFirst(isNew: boolean) {
  const repo = useFolderRepository()
  // A new environment has no sizes of its own to offer, so the first loaded environment with a
  // list that isn't empty lends its sizes.
  const offered = usePlaces(({ cloud }) => cloud?.find(({ sizes }) => sizes.length > 0)?.sizes ?? noSizes)
  // The first available size wins: with 'small' unavailable and 'large' available, the form begins
  // with 'large'. With none available, or nothing loaded yet, it is null.
  const first = {
    repositories: isNew && repo ? [{ repo, branch: null }] : [],
    size: offered.find(({ available }) => available)?.id ?? null,
  }
  return { offered, first }
}

interface Problem {
  words: string
  /**
   * Set when a save was refused, and unset for a missing name. The value 'changed' is what brings
   * up the reload action.
   */
  gate?: string
}

/** A new one without an environment. */
export function EnvironmentEditor({ environment }: { environment: CloudEnvironment | null }): ReactNode {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? '')
  const toasts = useToastManager()
  const isHere = useIsHere()
  const host = useContext(HostContext)
  const { guided, test: isTestWanted } = useEnvironmentsSheet()
  const { offered, first } = useFirst(environment === null)
  // The form lives in this hook. The blocks send partial changes to `edit`, and `save` and `test`
  // read the whole form as it stands in the current render.
  const state = useEnvironmentForm(environment, first)
  const { form, isChanged, isContested, change, forget, giveWay } = state
  const [isSaving, setSaving] = useState(false)
  const [problem, setProblem] = useState<Problem | null>(null)
  const name = useRef<HTMLInputElement>(null)

  // Any edit by hand clears the last problem, because its words were about the form before the
  // edit. The guided effect below calls `change` directly and leaves a problem standing.
  function edit(more: Parameters<typeof change>[0]) {
    setProblem(null)
    change(more)
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: each list is taken in once
  useEffect(() => {
    // Guided repositories go only into a new environment. The effect depends on the guided list
    // alone: with `form` among its dependencies, it would apply that list again after every edit.
    if (!environment && guided) change(withGuided(form, guided))
  }, [guided])

  const id = environment?.id
  // One set of tests for each combination of api, person and environment id. A new environment has
  // no id before it is saved, so neither the tests nor their button are shown for it.
  const tests = useMemo(() => (id ? createSetupTests(api, person, id, systemClock) : null), [api, person, id])
  // The arrow passes on what `open` returns, so a function from it runs as the cleanup when the
  // tests are replaced or the editor unmounts.
  useEffect(() => tests?.open(), [tests])
  // Built anew on each render, so a test runs with the form as it is on screen, unsaved edits
  // included. When it is null, the footer has no test button.
  const test = environment?.canTest && tests ? () => void tests.start(setupTestBody(form)) : null
  // What is being saved is not given up by leaving.
  useEffect(() => setSheetEditor({ isChanged: isChanged && !isSaving, forget, test }))
  // The effect above runs after every render to keep the sheet's view of the editor current.
  // Clearing is left to this one, whose empty dependency list confines it to unmounting.
  useEffect(() => () => setSheetEditor(null), [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever has opened it asks once
  useEffect(() => {
    // Looks for a request when the editor mounts, when the tests are replaced and when the sheet's
    // wish for a test changes. Renders caused by typing don't come here.
    if (takeEnvironmentsSheetTest()) test?.()
  }, [tests, isTestWanted])

  // A blank name stops here, before any request, and puts the focus into the name field. Otherwise
  // the form goes out with the environment's id and revision, both null for a new one.
  async function save() {
    if (!form.name.trim()) {
      setProblem({ words: translate('environments.name_needed') })
      return name.current?.focus()
    }
    setSaving(true)
    setProblem(null)
    const saved = await saveEnvironment(id ?? null, form, environment?.revision ?? null, state.requestKey())
    // The account can change while the request is under way. `person` is still the one who pressed
    // save, so on a mismatch nothing after this, from the refresh to the toast, acts for somebody
    // else.
    if (host?.getState().state.account.person?.id !== person) return
    // The gate 'not_available' gets words of its own. For any other refusal this is empty, and
    // `words || saved.words` below falls back on the words that came with the answer.
    const words = saved.ok || saved.gate !== 'not_available' ? '' : translate('environments.not_saved')
    if (saved.ok) {
      // What was typed stands there until it comes back as what is saved.
      await refreshPlaces()
      state.finish()
      // Not awaited: the toast and the selection don't depend on the bindings.
      void ensureGitHubBindings(
        asAccount(api, person),
        form.repositories.map(({ repo }) => repo),
      )
      toasts.add({ title: translateLive('environments.saved', { name: saved.value.name }) })
    }
    // The person may have gone elsewhere during the save. If still here, the outcome shows in the
    // editor: an id of 'e1' selects 'cloud:e1', and a refusal becomes the problem. If not, the
    // editor's state is left alone and only a refusal adds a toast, success having had its own
    // above.
    if (isHere()) {
      setSaving(false)
      if (saved.ok) selectInEnvironmentsSheet(`cloud:${saved.value.id}`)
      else setProblem({ words: words || saved.words, gate: saved.gate })
    } else if (!saved.ok) toasts.add({ title: words || saved.words, data: { tone: 'error' } })
  }

  // Compared as JSON, so equal content in the same order counts even when the arrays are different
  // objects. The guide is keyed by the same text: each change of repositories mounts it again and
  // `startsOpen` is read afresh.
  const isGuided = guided !== null && JSON.stringify(guided) === JSON.stringify(form.repositories)
  // During a save only the scrolled form is inert. The footer stays usable, so the sheet can still
  // be left.
  return (
    <>
      <div className={`scroll ${styles.scroller}`} inert={isSaving}>
        <div className={styles.form} data-environment-pane={id ?? 'new'}>
          <FormBlock title={translate('environments.name')}>
            <Input
              ref={name}
              autoFocus={!environment}
              className={fields.box}
              aria-label={translate('environments.name')}
              maxLength={200}
              spellCheck={false}
              autoComplete="off"
              value={form.name}
              onValueChange={(text) => edit({ name: text })}
              data-environment-name=""
            />
          </FormBlock>
          <FormBlock title={translate('environments.runs_on')}>
            <Says data-environment-runs-on="cloud">{translate('environments.kind.cloud_computer')}</Says>
          </FormBlock>
          <RepositoriesBlock repositories={form.repositories} onChange={(repositories) => edit({ repositories })} />
          <SetupGuide
            key={JSON.stringify(form.repositories)}
            repositories={form.repositories}
            startsOpen={isGuided}
            onAdd={(blocks) => edit({ script: blocks.reduce(withBlock, form.script) })}
          />
          <FormBlock title={translate('environments.setup')} line={translate('environments.setup.line')}>
            <TextArea
              mono
              labelHidden
              label={translate('environments.setup')}
              rows={4}
              maxRows={10}
              spellCheck={false}
              value={form.script}
              onValueChange={(script) => edit({ script })}
              data-environment-script=""
            />
          </FormBlock>
          <VariablesBlock saved={environment?.variables ?? []} form={form} onChange={edit} />
          <NetworkBlock form={form} onChange={edit} />
          <SizeBlock
            form={form}
            offered={environment ? environment.sizes : offered}
            isSaved={environment !== null}
            onChange={edit}
          />
          {environment && <ReadinessBlock environment={environment} />}
          {tests && <SetupTests tests={tests} />}
        </div>
      </div>
      {(problem || isContested) && (
        <div role="alert" className={styles.problem} data-environment-error={problem?.gate ?? ''}>
          <Notice
            tone={problem ? 'error' : 'warning'}
            announce={false}
            {...((problem?.gate === 'changed' || (!problem && isContested)) && {
              action: {
                label: translate('action.reload'),
                onPress() {
                  setProblem(null)
                  // `problem` is the value from the render that was pressed, so clearing it just
                  // before doesn't affect this check. Only the conflict notice makes the form give
                  // way; after a refusal with the gate 'changed', the places are fetched again and
                  // the form isn't touched here.
                  if (!problem) giveWay()
                  void refreshPlaces()
                },
              },
            })}
          >
            {problem?.words ?? translate('environments.conflict')}
          </Notice>
        </div>
      )}
      <footer className={styles.foot}>
        {tests && test && <TestButton tests={tests} onPress={test} />}
        <Button variant="ghost" className={styles.last} onClick={() => requestMove({ to: null })}>
          {translate('action.cancel')}
        </Button>
        <SaveButton environment={environment} isChanged={isChanged} isSaving={isSaving} onPress={() => void save()} />
      </footer>
    </>
  )
}

function TestButton({ tests, onPress }: { tests: ReturnType<typeof createSetupTests>; onPress(): void }) {
  // Subscribing here instead of in the editor means that the progress of a test doesn't by itself
  // render the whole form again.
  const { isStarting, isPending, log } = useStore(tests.store)
  // A log without a problem counts as running while it has no run yet, or while its run is in the
  // state 'running'. With no log at all, or once the run reaches another state, the button is free
  // again.
  const isRunning = log !== null && !log.problem && (!log.run || log.run.state === 'running')
  return (
    <>
      <Button loading={isStarting || isRunning} onClick={onPress} data-environment-test="">
        {translate(isPending && !isStarting ? 'setup.start.retry' : 'environments.test_setup')}
      </Button>
      <p className={styles.aside}>{translate('environments.test_setup.line')}</p>
    </>
  )
}

interface SaveButtonProps {
  environment: CloudEnvironment | null
  isChanged: boolean
  isSaving: boolean
  onPress(): void
}

function SaveButton({ environment, isChanged, isSaving, onPress }: SaveButtonProps) {
  const reasonId = useId()
  const label = translate('environments.save')
  // A new environment has no record that could forbid saving, so it takes the ordinary button.
  // That one is disabled until something has changed, yet can still be reached by keyboard.
  if (!environment || environment.canSave) {
    return (
      <Button
        variant="primary"
        loading={isSaving}
        disabled={!isChanged}
        focusableWhenDisabled
        onClick={onPress}
        data-environment-save=""
      >
        {label}
      </Button>
    )
  }
  // A pending deletion is named first. Whatever else keeps `canSave` false gets the words for an
  // archived environment.
  const reason = environment.lifecycle?.deletionPending
    ? translate('env.delete_stopped', { name: environment.name })
    : translate('environments.gate.archived')
  // The reason is given twice: in the tooltip, and as unseen text that `aria-describedby` ties to
  // the disabled button.
  return (
    <>
      {withTooltip(
        label,
        false,
        reason,
        undefined,
        undefined,
        <Button variant="primary" disabled focusableWhenDisabled aria-describedby={reasonId} data-environment-save="">
          {label}
        </Button>,
      )}
      <span id={reasonId} className="unseen">
        {reason}
      </span>
    </>
  )
}
