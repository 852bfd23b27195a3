/*
 * Edits one connector: reads it from the Engine, holds the changes as a ConnectorEdit and sends
 * them on saving. A plan is derived from the edit on each render and decides whether saving is
 * possible and which issue is shown. A target changed but not saved is handed to useKeptTarget
 * when the dialog is left, and laid over the freshly read connector next time.
 */
import { type FormEvent, type ReactNode, useEffect, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { personWaits } from '#renderer/foundation/page/personWaits.ts'
import { readMcpServer } from '#renderer/apps/connectors/requests.ts'
import { connectorDisplayName } from '#renderer/apps/records/connectors.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { beginEdit, type ConnectorEdit, isNothing, isTargetFixed, planEdit } from './edit.ts'
import { PairRowsEditor } from './PairRowsEditor.tsx'
import { saveEdit } from './saveEdit.ts'
import styles from './settings.module.css'
import { TargetFields } from './TargetFields.tsx'
import { useKeptTarget } from './useKeptTarget.ts'

interface ConnectorEditDialogProps {
  api: HostApi
  name: string
  onClose(): void
  /** With what was sent, which no text may show. */
  onSaved(values: string[]): void
}

export function ConnectorEditDialog({ api, name, onClose, onSaved }: ConnectorEditDialogProps): ReactNode {
  useLocale()
  const form = useId()
  const first = useRef<HTMLInputElement>(null)
  const begun = useKeptTarget(`connector ${name}`)
  /** Null when it can't be read. */
  const [own, setEdit] = useState<ConnectorEdit | null>()
  // The kept target applies only until the person changes it here. From then on own is touched
  // itself and wins.
  const edit = own && !own.touched && begun.kept ? { ...own, ...begun.kept, touched: true } : own
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)

  // An answer that arrives after closing, or for an earlier name, is dropped. A connector that
  // can't be read sets null, which shows the alert, whereas undefined means still reading.
  useEffect(() => {
    let isOver = false
    readMcpServer(api, name).then((detail) => isOver || setEdit(detail && beginEdit(detail)))
    return () => {
      isOver = true
    }
  }, [api, name])
  const isRead = !!edit
  // Passing the function itself makes React call it once, on the first render. What it returns is
  // asked again when the form appears, so focus moves only if it still agrees.
  const [stillWaits] = useState(personWaits)
  useEffect(() => {
    if (isRead && stillWaits()) first.current?.focus()
  }, [isRead, stillWaits])

  const plan = edit && planEdit(edit)
  const canSave = !!plan && !plan.issue && !isNothing(plan) && !isBusy
  // Builds on edit and not on own, so a kept target becomes part of the state with the first
  // change.
  const change = (fields: Partial<ConnectorEdit>) => edit && setEdit({ ...edit, ...fields })

  // Closing without cancelling keeps the edit, but only if the target was touched; changes to the
  // env or header rows alone don't set that.
  function leave() {
    if (edit?.touched) begun.keep(edit)
    onClose()
  }
  function cancel() {
    begun.finish()
    onClose()
  }

  async function save(event: FormEvent) {
    event.preventDefault()
    // canSave is false while busy, so a second submit can't send the edit twice.
    if (!edit || !canSave) return
    setBusy(true)
    setProblem(null)
    const outcome = await saveEdit(api, name, edit)
    setBusy(false)
    begun.finish()
    if (outcome.ok) return onSaved(outcome.values)
    // After a failure the form continues from the edit that saveEdit returns, and the next plan is
    // made from that one.
    setEdit(outcome.edit)
    setProblem(outcome.problem)
  }

  const issue = plan?.issue
  // An issue with a row belongs to the pairs and marks that row. One without is about the target,
  // and TargetFields points to its text instead.
  const pairs = { invalid: issue?.row, describedBy: `${form}-issue` }
  return (
    <ModalDialog
      open
      wide
      // What is on its way to the Engine is still to be told.
      onOpenChange={(open) => open || isBusy || leave()}
      title={translate('connectors.edit.title', { name: edit ? connectorDisplayName(edit.detail) : name })}
      closeLabel={translate('action.close')}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button type="submit" form={form} variant="primary" loading={isBusy} disabled={!canSave}>
            {translate('connectors.edit.save')}
          </Button>
        </>
      }
    >
      {edit === null && <p role="alert">{translate('connectors.edit.unreadable')}</p>}
      {edit && (
        <form id={form} className={styles.form} onSubmit={(event) => void save(event)}>
          <TargetFields
            ref={first}
            kind={edit.kind}
            target={edit.target}
            fixed={isTargetFixed(edit) ? translate('connectors.from_file') : undefined}
            describedBy={issue && issue.row === undefined ? `${form}-issue` : undefined}
            onChange={(kind, target) => change({ kind, target, touched: true })}
          />
          {(edit.kind === 'command' || edit.env.length > 0) && (
            <PairRowsEditor {...pairs} kind="env" rows={edit.env} onChange={(env) => change({ env })} />
          )}
          {(edit.kind !== 'command' || edit.headers.length > 0) && (
            <PairRowsEditor {...pairs} kind="header" rows={edit.headers} onChange={(headers) => change({ headers })} />
          )}
          {problem && <Notice tone="error">{problem}</Notice>}
          <p role="status" id={`${form}-issue`} className={styles.issue}>
            {issue && translate(issue.key, issue.vars)}
          </p>
        </form>
      )}
    </ModalDialog>
  )
}
