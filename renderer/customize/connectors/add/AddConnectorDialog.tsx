/*
 * Asks for a new connector by hand: a name, and a command with its variables or an address with an
 * optional token. What is typed is checked in each render, and adding reads the list first, since
 * its revision goes along with the new connector. The caller hears of the connector before its
 * token is stored, which goes on after the dialog. Name and destination can outlast a dismissal;
 * variables and token live in plain state and don't.
 */
import { type FormEvent, type ReactNode, useId, useRef, useState } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { addMcpServer, listMcpServers } from '#renderer/apps/connectors/requests.ts'
import { responseProblemText } from '#renderer/apps/records/answers.ts'
import { destinationFromTarget, isTargetValid } from '#renderer/customize/connectors/settings/destination.ts'
import { PairRowsEditor } from '#renderer/customize/connectors/settings/PairRowsEditor.tsx'
import {
  type PairRow,
  pairRowsIssue,
  pendingPairValues,
  withholdEchoedValues,
} from '#renderer/customize/connectors/settings/pairs.ts'
import { SecretInput } from '#renderer/customize/connectors/settings/SecretInput.tsx'
import styles from '#renderer/customize/connectors/settings/settings.module.css'
import { TargetFields } from '#renderer/customize/connectors/settings/TargetFields.tsx'
import { storeConnectorToken } from '#renderer/customize/connectors/settings/token.ts'
import { type TypedTarget, useKeptTarget } from '#renderer/customize/connectors/settings/useKeptTarget.ts'
import { isDone } from '#renderer/foundation/failure/failure.ts'
import { useKeptText } from '#renderer/foundation/state/useKeptText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'

/**
 * Anchored at both ends, so one wrong character anywhere fails: “our shop” is refused and
 * “our-shop” fits. It lets “a..b” through, which is why isConnectorName looks for that as well.
 */
export const CONNECTOR_NAME_RULE = /^[A-Za-z0-9_.-]{1,64}$/

/** A path of the Engine can't hold two full stops in a row. */
export const isConnectorName = (name: string): boolean => CONNECTOR_NAME_RULE.test(name) && !name.includes('..')

export interface AddedConnector {
  /**
   * Trimmed, as it was sent to the Engine.
   */
  name: string
  /** Null for a command. */
  url: string | null
  /** The person has a token for it, so there is nothing to sign in to. */
  hasToken: boolean
}

interface AddConnectorDialogProps {
  api: HostApi
  /**
   * Called once the Engine has taken the connector, before its token is stored.
   */
  onAdded(added: AddedConnector): void
  /** It may connect now. */
  onChanged(name: string): void
  /**
   * Called on cancelling or dismissing; after adding, the closing is left to onAdded.
   */
  onClose(): void
}

export function AddConnectorDialog({ api, onAdded, onChanged, onClose }: AddConnectorDialogProps): ReactNode {
  useLocale()
  const toasts = useToastManager()
  const id = useId()
  const first = useRef<HTMLInputElement>(null)
  const { text: name, write: setName, finish: finishName } = useKeptText('new connector name')
  const begun = useKeptTarget('new connector')
  const [typed, setTarget] = useState<TypedTarget | null>(null)
  // What was typed in this dialog goes before what was kept from an earlier one; with neither, it
  // starts as an empty command.
  const { kind, target } = typed ?? begun.kept ?? { kind: 'command', target: '' }
  const [token, setToken] = useState('')
  const [rows, setRows] = useState<PairRow[]>([])
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)

  const isCommand = kind === 'command'
  // Rows stay in the state while an address is chosen, so a mistake in them must not keep that
  // from being added.
  const issue = isCommand ? pairRowsIssue(rows, 'env') : null
  const isNamed = isConnectorName(name.trim())
  const canAdd = isNamed && isTargetValid(kind, target) && !issue && !isBusy

  // Dismissing keeps the destination for the next time. The name needs nothing here, as each
  // change of it was written already.
  function leave() {
    begun.keep({ kind, target })
    onClose()
  }
  // Ends both drafts. Adding and cancelling come here, dismissing doesn't.
  function finish() {
    finishName(name)
    begun.finish()
  }
  function cancel() {
    finish()
    onClose()
  }

  async function add(event: FormEvent) {
    event.preventDefault()
    // Asked here too, so that nothing unready is sent, or sent twice, however the form comes to be
    // submitted.
    if (!canAdd) return
    const added = name.trim()
    const { command, args, url, transport } = destinationFromTarget(kind, target)
    // False without rows, and spreading false adds no key, so the variables are left out and not
    // sent empty.
    const env = isCommand && rows.length > 0 && { env: pendingPairValues(rows) }
    const where = isCommand ? { command, args, ...env } : { url, ...(transport && { transport }) }
    setBusy(true)
    setProblem(null)
    // Without a list there is no revision to send, so nothing is added and the general problem is
    // shown.
    const list = await listMcpServers(api)
    const answer = list && (await addMcpServer(api, list.revision, { name: added, enabled: true, ...where }))
    if (!answer || !isDone(answer)) {
      setBusy(false)
      // An answer may repeat the variables' values, so they are withheld before its text is shown.
      const text = withholdEchoedValues(answer && responseProblemText(answer), rows)
      // A 409 is told as a taken name, whatever text came with it. Otherwise the answer's own text
      // goes before the general one.
      return setProblem(
        answer?.status === 409 ? translate('connectors.add.taken') : (text ?? translate('connectors.not_saved')),
      )
    }
    // Not before the connector is added: after a failure the drafts are still needed.
    finish()
    // A token typed before switching to a command is still in the state, but is not used.
    const secret = isCommand ? '' : token.trim()
    onAdded({ name: added, url, hasToken: secret !== '' })
    // Not awaited, so that the caller can go on with the connector meanwhile.
    if (secret) void keepToken(added, secret)
  }

  /** Takes as long as the Engines need to start anew. This dialog is gone by then. */
  async function keepToken(added: string, secret: string) {
    // Anything falsy means that it wasn't stored; “later” is stored too, but gets a word of its
    // own. Toasts tell of both, as they don't need the dialog.
    const stored = await storeConnectorToken(api, added, secret, onChanged)
    if (!stored) toasts.add({ title: translateLive('connectors.token.failed') })
    if (stored === 'later') toasts.add({ title: translateLive('connectors.token.later') })
  }

  return (
    <ModalDialog
      open
      wide
      onOpenChange={(open) => open || isBusy || leave()}
      title={translate('connectors.add.hand_title')}
      closeLabel={translate('action.close')}
      initialFocus={first}
      actions={
        <>
          <Button variant="ghost" disabled={isBusy} onClick={cancel}>
            {translate('action.cancel')}
          </Button>
          <Button type="submit" form={id} variant="primary" loading={isBusy} disabled={!canAdd}>
            {translate('connectors.add.save')}
          </Button>
        </>
      }
    >
      <form id={id} className={styles.form} onSubmit={(event) => void add(event)}>
        <TextField
          ref={first}
          label={translate('connectors.add.name')}
          error={name.trim() !== '' && !isNamed && translate('connectors.add.name_rule')}
          autoComplete="off"
          autoCapitalize="off"
          spellCheck={false}
          value={name}
          onValueChange={setName}
        />
        <TargetFields {...{ kind, target }} onChange={(next, text) => setTarget({ kind: next, target: text })} />
        {isCommand ? (
          <PairRowsEditor kind="env" rows={rows} onChange={setRows} invalid={issue?.row} describedBy={`${id}-issue`} />
        ) : (
          <div className={fields.field}>
            <label htmlFor={`${id}-token`} className={fields.label}>
              {translate('connectors.add.token')}
            </label>
            <SecretInput id={`${id}-token`} value={token} onValueChange={setToken} />
          </div>
        )}
        {problem && <Notice tone="error">{problem}</Notice>}
        <p role="status" id={`${id}-issue`} className={styles.issue}>
          {issue && translate(issue.key, issue.vars)}
        </p>
      </form>
    </ModalDialog>
  )
}
