/** Has the pull requests of a repository reviewed: writes the workflow for it, and what reviews should look at. */
import { type FormEvent, Fragment, type ReactNode, useCallback, useEffect, useId, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { latest } from '#renderer/foundation/latest.ts'
import { loadModelDefaults } from '#renderer/foundation/models/catalog.ts'
import { finishAll, useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { checkReviewWorkflow } from './contract.ts'
import {
  checkReviewGuidelines,
  GUIDELINES,
  type InstallResult,
  installReviewWorkflow,
  REVIEW_GUIDELINES_TEMPLATE,
  type ReviewSetup,
  readReviewSetup,
} from './install.ts'
import { exampleModel, REVIEW_PROVIDERS } from './providers.ts'
import styles from './reviews.module.css'
import { buildReviewWorkflow, type WorkflowProblem } from './workflow.ts'

export interface ReviewTarget {
  /** The window's folder. */
  folder: string
  /**
   * Goes into the description alone; where files are written is settled by `folder`.
   */
  name: string
  /** "owner/name" of the action that reviews. */
  action: string
}

interface ReviewSetupDialogProps {
  api: HostApi
  target: ReviewTarget
  onClose(): void
}

/**
 * Problems that belong to the field for the model. The trigger phrase has its own field and text,
 * and a problem without a key here shows no words at the model.
 */
const problemKeys: Partial<Record<WorkflowProblem, TextKey>> = {
  model_required: 'pulls.review_init.error_model',
  ridavuz_model_format: 'pulls.review_init.error_ridavuz_model',
  invalid_model: 'pulls.review_init.error_model',
}

/**
 * Missing and unreadable both come out as null, so whoever means to write has to look at
 * `isReadable` first.
 */
const guidelinesOf = ({ guidelines }: ReviewSetup) => (guidelines === 'unreadable' ? null : guidelines)

/**
 * Reads both files when the dialog appears and hands out `look` to read them again after a write.
 * `setup` is null until the first read is over.
 */
function useSetup(api: HostApi, folder: string) {
  const [setup, setSetup] = useState<ReviewSetup | null>(null)
  // React calls `latest` once as the initializer, so `begin` is the function it returned, and it
  // stays the same for the life of the dialog.
  const [begin] = useState(latest)
  const look = useCallback(async () => {
    // Each round makes the ones before it stale, so a slow first read can't replace what a later
    // one has found.
    const isLatest = begin()
    const found = await readReviewSetup(api, folder)
    if (isLatest()) setSetup(found)
    // Returned even when stale: `apply` needs what its own read saw, whatever became of the state.
    return found
  }, [api, folder, begin])
  useEffect(() => {
    void look()
    // Starts a round that nobody uses, which makes a running read stale and keeps it from setting
    // state after the dialog has gone.
    return () => void begin()
  }, [look, begin])
  return { setup, look }
}

export function ReviewSetupDialog({ api, target, onClose }: ReviewSetupDialogProps): ReactNode {
  useLocale()
  const { folder, name, action } = target
  const { setup, look } = useSetup(api, folder)
  // Stands in until the person's own defaults are loaded by the effect below.
  const [usual, setUsual] = useState({ providerId: REVIEW_PROVIDERS[0]!.id, model: '' })
  /** Once the person has changed one of them, both are theirs. */
  const [chosen, choose] = useState<typeof usual | null>(null)
  const { providerId, model } = chosen ?? usual
  const [phrase, setPhrase] = useState('@ridavuz')
  // Null until the checkbox is touched; until then the files decide, see `wantsGuidelines`.
  const [wants, setWants] = useState<boolean | null>(null)
  const [showsFile, setShowsFile] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // The secret is kept with the result because the provider can be changed after the workflow has
  // been written for another.
  const [result, setResult] = useState<(InstallResult & { secret: string }) | null>(null)
  // Ties the submit button, which stands among the dialog's actions outside the form, to the form.
  const formId = useId()

  // One file that can't be read holds up both: nobody could say what a write would go over.
  const isReadable = setup !== null && setup.workflow !== 'unreadable' && setup.guidelines !== 'unreadable'
  const workflow = setup && setup.workflow !== 'unreadable' ? setup.workflow : null
  const known = setup && guidelinesOf(setup)
  // Kept by folder. Closing the dialog leaves it for the next time; cancelling or saving ends it.
  const kept = useKeptText(`review guidelines ${folder}`)
  /** The revision that was there when the person began to write: they have seen no later one. */
  const begun = useKeptText(`review guidelines ${folder} begun on`)
  const [typed, setTyped] = useState<string | null>(null)
  const isWritten = typed !== null || kept.text !== ''
  // What was typed since opening comes first, then the kept text, the file, and last the template.
  // `??` lets a field that has been emptied stay empty, where `||` would bring the old text back.
  const text = typed ?? (kept.text || (known?.content ?? REVIEW_GUIDELINES_TEMPLATE))
  // Without a choice the box is ticked if guidelines exist or no workflow does. So it starts empty
  // only for a workflow that stands without guidelines.
  const wantsGuidelines = wants ?? (known !== null || workflow === null)
  // Null when the text is blank or too long; otherwise it ends in a line break, the form in which
  // it is written and compared with the file.
  const guidelines = checkReviewGuidelines(text)

  // The defaults may arrive after the person has begun to choose; `chosen` still wins then,
  // because this sets `usual` alone.
  useEffect(() => {
    let isOver = false
    void loadModelDefaults(api).then(({ providerKind, model }) => {
      const own = REVIEW_PROVIDERS.find(({ id }) => id === providerKind)
      // A default provider that can't review changes nothing. `isOver` drops an answer that comes
      // after the dialog has gone.
      if (!isOver && own) setUsual({ providerId: own.id, model: model ?? '' })
    })
    return () => {
      isOver = true
    }
  }, [api])

  // Ids come from this same list, through the defaults or the picker, so one is always found.
  const provider = REVIEW_PROVIDERS.find(({ id }) => id === providerId)!
  // Built anew on every render, so errors and preview follow the fields. The result has either
  // `error` or `yaml`.
  const built = buildReviewWorkflow({ action, provider, model, triggerPhrase: phrase })
  // A workflow that is there is judged by its content, and a single violation is enough to fail.
  // One yet to be written counts as fine once it can be built.
  const isSafe = workflow ? checkReviewWorkflow(workflow.content, action).length === 0 : !('error' in built)
  // Beside an existing workflow only guidelines can be saved, so with the box unticked there is
  // nothing to do and the button is off. Without one, the workflow has to be buildable, and
  // guidelines matter only if wanted.
  const isComplete = (!wantsGuidelines || guidelines !== null) && (workflow ? wantsGuidelines : !('error' in built))

  function write(next: string) {
    // Only the first change records the revision. If later ones did too, a version read in between
    // would pass for one the person had started from.
    if (!isWritten) begun.write(known?.revision ?? '')
    setTyped(next)
    kept.write(next)
  }
  /** The field says what the file does. */
  function drop() {
    // The field then falls back to the file or the template. Text and revision end together, since
    // the revision says nothing without the text it was begun for.
    setTyped(null)
    finishAll([kept, begun])
  }

  async function apply(event: FormEvent) {
    // Keeps the browser from sending the form and loading the page anew.
    event.preventDefault()
    if (!setup || !isReadable || !isComplete || isBusy) return
    setBusy(true)
    // Takes the old notice away during the write. `result` in this call still holds the earlier
    // value, which is needed at the end.
    setResult(null)
    // Null leaves a file alone: the workflow where one exists, the guidelines where the text
    // equals the file. The basis is the revision the writing began on, not the newest. Begun on
    // one and changed by someone else since, the write is refused instead of going over that
    // change.
    const wanted = {
      workflow: workflow || 'error' in built ? null : built.yaml,
      guidelines: wantsGuidelines && guidelines !== known?.content ? guidelines : null,
      basis: (isWritten ? begun.text : known?.revision) || null,
    }
    const done = await installReviewWorkflow(api, folder, wanted)
    // `setup` in this call is still that of before the write. Reading again matters after a
    // failure too, because the first file may have been written.
    const now = await look()
    // Once saved, the text is in the file and the draft can go; after a failure it stays. A
    // conflict moves the basis to the revision just read, so the next try is made against that
    // one.
    if (!done.problem) drop()
    // Now they have been told.
    else if (done.problem === 'conflict' && isWritten) begun.write(guidelinesOf(now)?.revision ?? '')
    setBusy(false)
    // What an earlier try has written needs its secret all the same.
    const before = result?.written.length && result.problem ? result : { written: [], secret: provider.secret }
    // If the first try wrote the workflow and failed on the guidelines, and the second wrote
    // those, the notice names both files and the secret of the first try. After a success nothing
    // is carried over.
    setResult({ ...done, written: [...before.written, ...done.written], secret: before.secret })
  }

  // Throws the draft away, unlike closing the dialog in another way.
  function cancel() {
    drop()
    onClose()
  }

  // The dialog can't be closed during a write, as `onOpenChange` does nothing while `isBusy`. The
  // fields for provider, model and phrase appear only where no workflow stands yet.
  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || isBusy || onClose()}
      title={translate('pulls.review_init.title')}
      description={translate('pulls.review_init.description', { repo: name })}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button
            type="submit"
            form={formId}
            variant="primary"
            loading={isBusy}
            disabled={!isReadable || !isComplete}
            data-review-setup-apply=""
          >
            {translate(workflow ? 'pulls.review_init.save_guidelines' : 'pulls.review_init.apply')}
          </Button>
        </>
      }
    >
      {!setup ? (
        <div role="status" aria-busy aria-label={translate('pulls.review_init.loading')} className={styles.form}>
          <Skeleton height={24} />
          <Skeleton height={88} />
        </div>
      ) : (
        <form id={formId} className={styles.form} onSubmit={apply} noValidate>
          <p className={styles.standing}>
            <Standing label="pulls.review_init.status_workflow" file={setup.workflow} />
            <Standing label="pulls.review_init.status_guidelines" file={setup.guidelines} />
          </p>
          {workflow && (
            <Notice announce={false}>
              <strong>{workflow.path}</strong> {translate('pulls.review_init.existing_notice')}
            </Notice>
          )}
          <Contract isSafe={isSafe} />
          {!workflow && isReadable && (
            <>
              <div className={fields.field}>
                <span className={fields.label} aria-hidden>
                  {translate('pulls.review_init.provider')}
                </span>
                <Select
                  label={translate('pulls.review_init.provider')}
                  value={providerId}
                  options={REVIEW_PROVIDERS.map(({ id, secret }) => ({ value: id, label: id, detail: secret }))}
                  onValueChange={(id) => choose({ providerId: id, model: '' })}
                />
              </div>
              <TextField
                mono
                label={translate('pulls.review_init.model')}
                description={translate('pulls.review_init.model_hint', { secret: provider.secret })}
                placeholder={exampleModel(provider)}
                value={model}
                onValueChange={(model) => choose({ providerId, model })}
                error={'error' in built && problemKeys[built.error] && translate(problemKeys[built.error]!)}
                spellCheck={false}
                autoComplete="off"
              />
              <TextField
                mono
                label={translate('pulls.review_init.trigger')}
                value={phrase}
                onValueChange={setPhrase}
                error={
                  'error' in built &&
                  built.error === 'invalid_trigger_phrase' &&
                  translate('pulls.review_init.error_trigger')
                }
                spellCheck={false}
                autoComplete="off"
              />
              {!('error' in built) && (
                <Button variant="ghost" aria-expanded={showsFile} onClick={() => setShowsFile(!showsFile)}>
                  {translate(showsFile ? 'pulls.review_init.preview_hide' : 'pulls.review_init.preview_show')}
                </Button>
              )}
              {showsFile && !('error' in built) && (
                <pre dir="ltr" className={`scroll ${styles.file}`}>
                  {built.yaml}
                </pre>
              )}
            </>
          )}
          <Checkbox
            label={translate('pulls.review_init.guidelines_toggle')}
            checked={wantsGuidelines}
            disabled={isBusy || !isReadable}
            onCheckedChange={setWants}
          />
          {wantsGuidelines && isReadable && (
            <TextArea
              mono
              label={translate('pulls.review_init.guidelines_label')}
              description={translate('pulls.review_init.guidelines_hint')}
              value={text}
              onValueChange={write}
              readOnly={isBusy}
              rows={7}
              maxRows={14}
              error={guidelines === null && translate('pulls.review_init.error_guidelines')}
            />
          )}
          {!isReadable && <Notice tone="error">{translate('pulls.review_init.error_failed')}</Notice>}
          {result && <Outcome {...result} />}
        </form>
      )}
    </ModalDialog>
  )
}

function Standing({ label, file }: { label: TextKey; file: ReviewSetup['workflow'] }) {
  // "unreadable" has to be asked for first: as a string it is truthy and would otherwise pass for
  // a file that is present.
  const word =
    file === 'unreadable'
      ? 'pulls.review_init.contract_warning'
      : file
        ? 'pulls.review_init.status_present'
        : 'pulls.review_init.status_missing'
  return <Chip tone="muted">{`${translate(label)}: ${translate(word)}`}</Chip>
}

/**
 * The details of both jobs are shown either way; the badges, which vouch for them, only when the
 * check holds.
 */
const Contract = ({ isSafe }: { isSafe: boolean }) => (
  <section className={styles.contract}>
    <h3>
      {translate('pulls.review_init.contract_heading')}
      <Chip tone="muted">
        {translate(isSafe ? 'pulls.review_init.contract_verified' : 'pulls.review_init.contract_warning')}
      </Chip>
    </h3>
    <dl>
      {([1, 2] as const).map((job) => (
        <Fragment key={job}>
          <dt>{translate(`pulls.review_init.job${job}_title`)}</dt>
          <dd>
            {isSafe && <strong>{translate(`pulls.review_init.job${job}_badge`)}</strong>}
            {translate(`pulls.review_init.job${job}_detail`)}
          </dd>
        </Fragment>
      ))}
    </dl>
  </section>
)

function Outcome({ written, problem, secret }: InstallResult & { secret: string }) {
  const files = written.join(', ')
  // Success with no file written is possible, when the guidelines were already the same; then the
  // notice says just that it is saved.
  if (!problem) {
    // Whatever isn't the guidelines is the workflow, and only a new workflow calls for naming the
    // secret.
    const isWorkflowNew = written.some((path) => path !== GUIDELINES)
    const saved = translate('editor.saved')
    return (
      <Notice>
        {isWorkflowNew
          ? translate('pulls.review_init.success', { files, secret })
          : files
            ? translate('common.pair', { a: saved, b: files })
            : saved}
      </Notice>
    )
  }
  // Files already written outweigh the kind of problem, because they are there although the try as
  // a whole failed.
  return (
    <Notice tone="error">
      {written.length > 0
        ? translate('pulls.review_init.error_partial_write', { files })
        : translate(problem === 'conflict' ? 'pulls.review_init.error_conflict' : 'pulls.review_init.error_failed')}
    </Notice>
  )
}
